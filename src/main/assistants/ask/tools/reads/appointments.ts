import { messageOf } from "../../../../base/log.ts";
import { localDay } from "../../../../base/time/localDay.ts";
import { pastRangeNote } from "../../grounding.ts";
import { resolveReaders } from "../adapters.ts";
import { inLocalTime } from "../localTime.ts";
import { answered, optionalText, requiredDate, type Tool } from "../tool.ts";
import { SUGGEST_DATABASE, unavailable } from "./unavailable.ts";

const READ_ON_SCREEN = "run_pms_task with task find-appointments reads the whole range in one on-screen run";

export const runListAppointments: Tool = async (input, { adapterId }) => {
  const [from, to] = [requiredDate(input, "from_date"), requiredDate(input, "to_date")];
  const range = { fromDate: from, toDate: to, providerExternalId: optionalText(input, "provider_external_id") };
  const [reader] = resolveReaders(adapterId, "listAppointmentsRange");
  if (!reader) {
    return unavailable(
      { count: 0, from, to, results: [] },
      `This adapter cannot read appointment ranges. Do not tell the user that they have no appointments: the tool did not see the schedule. ${READ_ON_SCREEN}, through the software's own query or report screen (slow but real; never go day by day). Offer that, or ${SUGGEST_DATABASE} for instant answers.`,
    );
  }
  const found = await reader.adapter.listAppointmentsRange(range).catch((error) => {
    throw new Error(
      `appointment range read failed via ${reader.id}: ${messageOf(error)} — ${READ_ON_SCREEN}; offer that rather than giving up.`,
    );
  });
  const results = inLocalTime(found, "startsAt", "endsAt");
  return answered({
    count: found.length,
    from,
    to,
    source: reader.source,
    note: pastRangeNote(to, localDay()),
    results,
  });
};
