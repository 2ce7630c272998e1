import type { CorvaneTarnel } from "../../pageApi/corvaneTarnel.ts";

/** The program behind the page. What it does not offer, the page does not offer either. */
export const tarnel: Partial<CorvaneTarnel> = window.corvaneTarnel ?? {};

/** A report to the program. Whether it arrived changes nothing here: the next state says what holds. */
export function tell(report: Promise<unknown> | undefined): void {
  report?.catch(() => undefined);
}
