import { PROC_STATUS_CN } from "../../procStatus.ts";
import type { ConditionResolution } from "./conditionMap.ts";
import type { ChartedFinding } from "./fittingCodes.ts";
import type { PerioToothPlan } from "./perioReadings.ts";

export type WritePlanItem = ProcedureItem | MissingToothItem | PerioExamItem | SkippedItem | FallbackNoteItem;

interface Item {
  /** Two alike findings share one. */
  id: string;
  sourceLabel: string;
}

export interface ProcedureItem extends Item {
  kind: "procedurelog";
  toothUni?: number;
  surf?: string;
  codeNum: number;
  procCode: string;
  procStatus: number;
  /** The practice's number for the diagnosis. */
  dx?: number;
  mappingConfidence: ConditionResolution["confidence"];
  /** By which a code that staff chose can be judged. */
  finding: ChartedFinding;
}

export interface MissingToothItem extends Item {
  kind: "toothinitial-missing";
  toothUni: number;
  initialType: 0;
}

export interface PerioExamItem extends Item {
  kind: "perio-exam";
  perio: { examDate: string; teeth: PerioToothPlan[] };
}

interface SkippedItem extends Item {
  kind: "skipped";
  toothUni: number;
  skipReason: string;
}

interface FallbackNoteItem extends Item {
  kind: "fallback-note";
  toothUni?: number;
  noteText: string;
}

interface ProcedureToPlan {
  label: string;
  finding: ChartedFinding;
  code: ConditionResolution;
  procStatus: number;
  tooth?: number;
  /** In place of a tooth. */
  arch?: string;
  surf?: string;
  dx?: number;
}

/** Makes the items of one chart: the web app's id for it begins every item's. */
export function itemsOf(sessionId: string) {
  const mkId = (kind: WritePlanItem["kind"], tooth: number | string, key: string, surface = "") =>
    [sessionId, kind, tooth, key, surface].join(":");
  const slug = (label: string) => label.replace(/\s+/g, "-").slice(0, 24);

  return {
    procedure({ label, finding, code, procStatus, tooth, arch, surf, dx }: ProcedureToPlan): ProcedureItem {
      const key = procStatus === PROC_STATUS_CN ? `${code.procCode}:Cn` : code.procCode;
      return {
        id: mkId("procedurelog", tooth ?? "arch", key, arch ?? surf),
        kind: "procedurelog",
        ...(tooth && { toothUni: tooth }),
        ...(surf && { surf }),
        codeNum: code.codeNum,
        procCode: code.procCode,
        procStatus,
        ...(dx && { dx }),
        mappingConfidence: code.confidence,
        finding,
        sourceLabel: label,
      };
    },
    missing: (tooth: number): MissingToothItem => ({
      id: mkId("toothinitial-missing", tooth, "missing"),
      kind: "toothinitial-missing",
      toothUni: tooth,
      initialType: 0,
      sourceLabel: `Missing #${tooth}`,
    }),
    perioExam: (examDate: string, teeth: PerioToothPlan[]): PerioExamItem => ({
      id: mkId("perio-exam", "exam", sessionId),
      kind: "perio-exam",
      sourceLabel: `Perio exam — ${teeth.length} teeth`,
      perio: { examDate, teeth },
    }),
    skipped: (tooth: number, label: string): SkippedItem => ({
      id: mkId("skipped", tooth, slug(label)),
      kind: "skipped",
      toothUni: tooth,
      sourceLabel: label,
      skipReason: "already in Open Dental",
    }),
    fallback: (label: string, tooth?: number, noteText = label): FallbackNoteItem => ({
      id: mkId("fallback-note", tooth ?? "x", slug(label)),
      kind: "fallback-note",
      ...(tooth && { toothUni: tooth }),
      sourceLabel: label,
      noteText,
    }),
  };
}

export type ItemsOfChart = ReturnType<typeof itemsOf>;
