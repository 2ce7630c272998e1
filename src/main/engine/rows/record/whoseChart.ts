// Whose chart the engine has read. Every road to a chart is answered here, by number, by name or by its windows' titles.
import { chartOwnersIn } from "../dentalChart/dentalChartRows.ts";
import { paneText, partitionRecordIdentityRows, provenanceVerdict } from "./paneRows.ts";
import { isAnothersName } from "./personNames.ts";

export const PERHAPS_ANOTHERS =
  "This may be another patient's record: the name on screen is not the one that was asked for.";

/** A number is certain. Of a name that differs only a person can tell. */
export function whoseChart(
  rows: unknown[],
  asked: { patNum: string; name: string },
): "theirs" | "perhaps another's" | "another's" {
  const owners = chartOwnersIn(rows);
  const numbers = owners.map(({ patNum }) => Number(patNum)).filter((patNum) => patNum > 0);
  const wanted = Number(asked.patNum);
  if (wanted > 0 && numbers.length > 0) return numbers.includes(wanted) ? "theirs" : "another's";

  const { identityRow, provenanceRow } = partitionRecordIdentityRows(rows);
  const shown = [...owners.map(({ name }) => name), paneText(identityRow?.pane_name)];
  const isAnothers = shown.some((name) => isAnothersName(asked.name, name));
  return isAnothers || provenanceVerdict(provenanceRow) === "mismatch" ? "perhaps another's" : "theirs";
}
