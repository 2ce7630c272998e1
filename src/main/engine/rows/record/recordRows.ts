// All rows of one record read, sorted: each kind takes its own out and hands the rest on.
import { partitionChartScopeRows } from "../dentalChart/chartScopeRows.ts";
import { partitionUniversalChartRows } from "./chartedTeeth.ts";
import { partitionRecordIdentityRows } from "./paneRows.ts";
import { partitionUniversalPerioRows } from "./perioRows.ts";
import { normalizeCuaRecordRows } from "./proseRows.ts";

/** Only some practice softwares have their charts read as rows of teeth; the others' chart rows are prose. */
interface Dialect {
  universalRows: boolean;
}

export function sortRecordRows(rows: unknown[], { universalRows }: Dialect) {
  const pane = partitionRecordIdentityRows(rows);
  const chart = partitionUniversalChartRows(universalRows ? pane.otherRows : []);
  const perio = partitionUniversalPerioRows(universalRows ? chart.otherRows : pane.otherRows);
  const { rows: prose, scope } = partitionChartScopeRows(perio.rest);
  return { pane, chart, perio, prose, scope };
}

export type RecordRowSummary = ReturnType<typeof summarizeRecordRows>;

/** Counts only. `rows` are all rows of data, readable or not. */
export function summarizeRecordRows(rows: unknown[], dialect: Dialect) {
  const { pane, chart, perio, prose, scope } = sortRecordRows(rows, dialect);
  const { sections, skippedRows } = normalizeCuaRecordRows(prose);
  const scopeRows = perio.rest.length - prose.length;
  return {
    rows: pane.otherRows.length - scopeRows,
    chart: chart.chartRows.length,
    chartSkipped: chart.skippedChartRows,
    perio: perio.perioRows.length,
    perioDropped: perio.dropped,
    encounters: sections.encounters?.length ?? 0,
    meds: sections.meds?.length ?? 0,
    labs: sections.labs?.length ?? 0,
    problems: sections.problems?.length ?? 0,
    proseSkipped: skippedRows,
    scope: scope !== null,
    identity: pane.identityRows,
  };
}

export const NO_ROWS = summarizeRecordRows([], { universalRows: false });
