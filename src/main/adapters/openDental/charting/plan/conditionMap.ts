import { clamp } from "../../../../../shared/clamp.ts";

/** A procedure as the practice has it in its own list. */
export interface ProcedureCodeInfo {
  codeNum: number;
  procCode: string;
  descript: string;
  abbrDesc: string;
  procCat: number;
  treatArea: number;
  /** How Open Dental draws it on the chart. 0: not at all. */
  paintType: number;
}

export type Condition =
  | "crown"
  | "rct"
  | "amalgam"
  | "composite"
  | "sealant"
  | "watch-tooth"
  | "watch-surface"
  | "bridge-retainer"
  | "bridge-pontic"
  | "prosthesis-upper"
  | "prosthesis-lower"
  | "implant"
  | "veneer"
  | "inlay"
  | "onlay"
  | "caries";

export interface ConditionResolution {
  codeNum: number;
  procCode: string;
  descript: string;
  paintType: number;
  treatArea: number;
  /** Found by how it is drawn, or only by its words. */
  confidence: "paint-type" | "keyword";
}

/** What is known of the tooth. Without it the tooth counts as a molar. */
export interface ResolveContext {
  isAnterior?: boolean;
  isPremolar?: boolean;
  surfaceCount?: number;
  /** What a denture was called when it was charted. */
  denture?: string;
}

export interface ConditionMap {
  codes: ProcedureCodeInfo[];
  resolve(condition: Condition, context?: ResolveContext): ConditionResolution | null;
}

const PAINT = {
  rootCanal: 3,
  /** Watched teeth too, in some practices. */
  amalgam: 5,
  composite: 6,
  crown: 8,
  bridge: 10,
  denture: 12,
  sealant: 13,
  watch: 15,
};

/** Picks the practice's own code for what was charted. */
export function buildConditionMap(codes: ProcedureCodeInfo[]): ConditionMap {
  type Found = ConditionResolution | null;
  const drawnAs = (paintType: number, words = /(?:)/) =>
    codes.filter((code) => code.paintType === paintType && words.test(wordsOf(code)));
  const byPaint = (code?: ProcedureCodeInfo): Found => resolution("paint-type", code);
  const byWords = (words: RegExp): Found =>
    resolution(
      "keyword",
      codes.find((code) => code.paintType !== 0 && words.test(wordsOf(code))),
    );
  /** One of a kind that is drawn alike: by its word if it has it, else the first, which may be wrong. */
  const ofKind = (paintType: number, word: RegExp): Found =>
    byPaint(drawnAs(paintType, word)[0]) ?? resolution("keyword", drawnAs(paintType)[0]);
  const ofJaw = (jaw: RegExp, words: RegExp, charted: string): Found => {
    const fitting = codes.filter((code) => code.paintType !== 0 && !saysOtherwise(charted, wordsOf(code)));
    const drawn = fitting.filter((code) => code.paintType === PAINT.denture);
    return (
      byPaint(drawn.find((code) => jaw.test(wordsOf(code)))) ??
      resolution("keyword", drawn[0] ?? fitting.find((code) => words.test(wordsOf(code))))
    );
  };
  const watchedSurface = () => byPaint(drawnAs(PAINT.amalgam, /watch/i)[0]);
  const watchedTooth = () => byPaint(drawnAs(PAINT.watch)[0]) ?? watchedSurface() ?? byWords(/watch|monitor/i);

  const rules: Record<Condition, (context: ResolveContext) => Found> = {
    crown: () => byPaint(drawnAs(PAINT.crown)[0]) ?? byWords(/crown|pfm/i),
    rct: (context) => {
      const forTooth = drawnAs(PAINT.rootCanal, toothClass(context));
      const firstTime = forTooth.find((code) => !/retreat/i.test(wordsOf(code)));
      return byPaint(firstTime ?? forTooth[0] ?? drawnAs(PAINT.rootCanal)[0]) ?? byWords(/root canal|rct|endo/i);
    },
    amalgam: ({ surfaceCount }) =>
      byPaint(bySurfaceCount(drawnAs(PAINT.amalgam, /amalgam/i), surfaceCount)) ?? byWords(/amalgam/i),
    composite: ({ isAnterior, surfaceCount }) => {
      const forTooth = drawnAs(PAINT.composite, isAnterior ? /anterior/i : /posterior/i);
      const candidates = forTooth.length > 0 ? forTooth : drawnAs(PAINT.composite);
      return byPaint(bySurfaceCount(candidates, surfaceCount)) ?? byWords(/composite|resin/i);
    },
    sealant: () => byPaint(drawnAs(PAINT.sealant)[0]) ?? byWords(/sealant/i),
    "watch-tooth": watchedTooth,
    "watch-surface": () => watchedSurface() ?? watchedTooth(),
    "bridge-retainer": () => ofKind(PAINT.bridge, /retainer/i) ?? byWords(/bridge|retainer/i),
    "bridge-pontic": () => ofKind(PAINT.bridge, /pontic/i) ?? byWords(/pontic|bridge/i),
    "prosthesis-upper": ({ denture = "" }) => ofJaw(/maxill|upper/i, /denture|maxill/i, `upper ${denture}`),
    "prosthesis-lower": ({ denture = "" }) => ofJaw(/mandib|lower/i, /denture|mandib/i, `lower ${denture}`),
    implant: () => byWords(/\bimplant\b/i),
    veneer: () => byWords(/veneer/i),
    inlay: () => byWords(/\binlay\b/i),
    onlay: () => byWords(/\bonlay\b/i),
    caries: () => byWords(/caries|decay|cavity/i),
  };
  return { codes, resolve: (condition, context = {}) => rules[condition](context) };
}

function resolution(
  confidence: ConditionResolution["confidence"],
  code: ProcedureCodeInfo | undefined,
): ConditionResolution | null {
  if (!code) return null;
  const { codeNum, procCode, descript, paintType, treatArea } = code;
  return { codeNum, procCode, descript, paintType, treatArea, confidence };
}

function wordsOf({ descript, abbrDesc }: ProcedureCodeInfo): string {
  return `${descript} ${abbrDesc}`;
}

/** Two kinds of denture each. Practices in Quebec name their codes in French. */
const DENTURE_PAIRS = [
  [/maxill|upper|sup[ée]rieur/i, /mandib|lower|inf[ée]rieur/i],
  [/compl[eè]t|full/i, /partial|partiel/i],
] as const;

/** Whether a code names the other jaw, or a complete denture for a partial one. It may well leave both open. */
function saysOtherwise(charted: string, code: string): boolean {
  return DENTURE_PAIRS.some(([one, other]) => {
    const named = (text: string) => Number(one.test(text)) - Number(other.test(text));
    return named(charted) * named(code) === -1;
  });
}

function toothClass({ isAnterior, isPremolar }: ResolveContext): RegExp {
  if (isAnterior) return /\banterior\b/i;
  return isPremolar ? /\b(bicuspid|premolar)\b/i : /\bmolar\b/i;
}

/** The code for as many surfaces as were charted; else the nearest, rather for too few than for too many. */
function bySurfaceCount(candidates: ProcedureCodeInfo[], charted = 1): ProcedureCodeInfo | undefined {
  const wanted = clamp(charted, 1, 4);
  const distance = (code: ProcedureCodeInfo) => Math.abs(surfacesOf(code) - wanted);
  return candidates.toSorted((a, b) => distance(a) - distance(b) || surfacesOf(a) - surfacesOf(b))[0];
}

const COUNT_WORDS = ["one", "two", "three", "four"];

/** "2 surf", "three surfaces", "four or more surfaces". A code that names no count is for one. */
function surfacesOf({ descript }: ProcedureCodeInfo): number {
  const [, digit, word = "one"] =
    /(?:(\d)|\b(one|two|three|four))[\s-]*(?:or\s+more\s*)?surf/.exec(descript.toLowerCase()) ?? [];
  return digit ? Number(digit) : COUNT_WORDS.indexOf(word) + 1;
}
