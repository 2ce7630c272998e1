import { getReceiptStore } from "../../tasks/receipts/ReceiptStore.ts";
import { handle } from "../handle.ts";

export function handleReceiptRequests(): void {
  handle({
    RECEIPTS_LIST: () => getReceiptStore().listSummaries(),
    RECEIPTS_GET: ({ id }) => getReceiptStore().get(id),
  });
}
