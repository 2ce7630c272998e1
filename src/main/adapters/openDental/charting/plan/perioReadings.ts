import { type OdontogramTooth, PROBE_SITES, type ProbeSite, SITE_SIGNS } from "./odontogram.ts";

/** One value for each of the `PROBE_SITES`, null where there is none. */
export type SiteValues = (number | null)[];

/** A tooth's part of a perio exam. */
export interface PerioToothPlan {
  intTooth: number;
  probing: SiteValues;
  /** 1 where the site bled. */
  bleeding: number[];
  /** Sums of `SITE_SIGNS`. */
  bleedingFlags: number[];
  gm?: SiteValues;
  mobility?: number;
  furcation?: SiteValues;
}

/** What an exam can hold of a tooth's readings, if any, and in words what it can't. */
export function readPerio(tooth: OdontogramTooth): { exam: Omit<PerioToothPlan, "intTooth"> | null; lines: string[] } {
  const sites = readSites(tooth);
  const { mobility } = tooth;
  const probing = sites.map(({ depth }) => depth);
  const bleedingFlags = sites.map(({ signs }) => signs);
  const gm = sites.map(({ margin }) => margin);
  const { cells, unmapped } = furcationCells(tooth);
  const exam = {
    probing,
    bleeding: bleedingFlags.map((signs) => signs & SITE_SIGNS.bleeding),
    bleedingFlags,
    ...(holdsAny(gm) && { gm }),
    ...(mobility > 0 && { mobility }),
    ...(holdsAny(cells) && { furcation: cells }),
  };
  const found = holdsAny([...probing, ...gm, ...cells]) || mobility > 0 || bleedingFlags.some((signs) => signs > 0);
  return {
    exam: found ? exam : null,
    lines: [...listed("CAL recorded", sites.flatMap(attachmentUntold)), ...unmapped.map(furcationInWords)],
  };
}

/** All of a tooth's readings, for a tooth that has no place in an exam. */
export function perioInWords(tooth: OdontogramTooth): string[] {
  const sites = readSites(tooth);
  const measured = (name: string, reading: "depth" | "margin" | "attachment") => {
    const values = sites.filter((site) => site[reading] !== null).map((site) => `${site.name}:${site[reading]}`);
    return values.length > 0 ? [`${name} ${values.join(" ")}`] : [];
  };
  const seen = Object.entries(SITE_SIGNS).flatMap(([name, sign]) =>
    listed(
      name,
      sites.flatMap((site) => (site.signs & sign ? [site.name] : [])),
    ),
  );
  return [
    ...measured("probing", "depth"),
    ...seen,
    ...measured("gingival margin", "margin"),
    ...measured("CAL", "attachment"),
    ...(tooth.mobility > 0 ? [`mobility ${tooth.mobility}`] : []),
    ...gradedFurcations(tooth).map(furcationInWords),
  ];
}

export function holdsAny(values: SiteValues): boolean {
  return values.some((value) => value !== null);
}

interface Site {
  name: ProbeSite;
  depth: number | null;
  margin: number | null;
  attachment: number | null;
  signs: number;
}

function readSites({ probing, gm, cal }: OdontogramTooth): Site[] {
  return PROBE_SITES.map((name) => {
    const depth = probing?.[name]?.mm ?? null;
    const attachment = cal?.[name]?.mm ?? null;
    const reckoned = attachment !== null && depth !== null ? attachment - depth : null;
    return { name, depth, attachment, margin: gm?.[name]?.mm ?? reckoned, signs: probing?.[name]?.signs ?? 0 };
  });
}

/** An exam has no place for the attachment: Open Dental adds it up from depth and margin. */
function attachmentUntold({ name, depth, margin, attachment }: Site): string[] {
  const isTold = attachment === null || (depth !== null && margin === attachment - depth);
  return isTold ? [] : [`${name}:${attachment}`];
}

function listed(name: string, sites: string[]): string[] {
  return sites.length > 0 ? [`${name} (${sites})`] : [];
}

/** Furcations by every name that their places go by. Open Dental keeps the mesial and distal ones with the lingual. */
const FURCATION_SITE_TO_CELL: Record<ProbeSite, string[]> = {
  MB: ["MB"],
  B: ["B", "BUCCAL", "FACIAL", "LABIAL"],
  DB: ["DB"],
  ML: ["ML", "M", "MESIAL"],
  L: ["L", "LINGUAL", "PALATAL"],
  DL: ["DL", "D", "DISTAL"],
};

type Furcation = [site: string, grade: number];

function furcationCells(tooth: OdontogramTooth): { cells: SiteValues; unmapped: Furcation[] } {
  const graded = gradedFurcations(tooth);
  const inCell = (cell: ProbeSite) => graded.filter(([site]) => cellOf(site) === cell).map(([, grade]) => grade);
  return {
    cells: PROBE_SITES.map((cell) => (inCell(cell).length > 0 ? Math.max(...inCell(cell)) : null)),
    unmapped: graded.filter(([site]) => !cellOf(site)),
  };
}

function cellOf(site: string): ProbeSite | undefined {
  return PROBE_SITES.find((cell) => FURCATION_SITE_TO_CELL[cell].includes(site.trim().toUpperCase()));
}

function gradedFurcations({ furcations }: OdontogramTooth): Furcation[] {
  return Object.entries(furcations ?? {}).filter(([, grade]) => grade > 0);
}

function furcationInWords([site, grade]: Furcation): string {
  return `Furcation ${site}${grade}`;
}
