import { z } from "zod";

/** The six places around a tooth where it is probed, in Open Dental's order. */
export const PROBE_SITES = ["MB", "B", "DB", "ML", "L", "DL"] as const;
export type ProbeSite = (typeof PROBE_SITES)[number];

const named = <T extends z.ZodType>(value: T) => z.record(z.string(), value).nullish();

/** What a site showed when it was probed, as Open Dental adds it up. */
export const SITE_SIGNS = { bleeding: 1, suppuration: 2, plaque: 4, calculus: 8 };

const sign = z.unknown().optional();
/** Millimetres, bare or among the site's signs. What is neither was not measured. */
const site = z
  .union([
    z.number().transform((mm) => ({ mm, signs: 0 })),
    z
      .object({ mm: z.number().nullable().catch(null), bop: sign, suppuration: sign, plaque: sign, calculus: sign })
      .transform(({ mm, bop, suppuration, plaque, calculus }) => ({
        mm,
        signs:
          (bop ? SITE_SIGNS.bleeding : 0) +
          (suppuration ? SITE_SIGNS.suppuration : 0) +
          (plaque ? SITE_SIGNS.plaque : 0) +
          (calculus ? SITE_SIGNS.calculus : 0),
      })),
  ])
  .catch({ mm: null, signs: 0 });
const grade = z.union([z.number(), z.string().transform((text) => Number.parseInt(text, 10))]).catch(0);

const toothSchema = z.object({
  flags: named(z.unknown()),
  flagSource: named(z.unknown()),
  flagStatus: named(z.unknown()),
  surfaces: named(z.array(z.string()).nullish()),
  surfaceSource: named(z.unknown()),
  surfaceStatus: named(z.unknown()),
  probing: named(site),
  gm: named(site),
  cal: named(site),
  mobility: z.number().catch(0),
  furcations: named(grade),
  notes: z.string().nullish(),
});
export type OdontogramTooth = z.output<typeof toothSchema>;

const odontogramSchema = z.object({
  teeth: named(toothSchema.nullish()),
  psr: named(z.object({ code: z.number(), star: z.unknown().optional() }).nullish().catch(null)),
  prosthesis: named(z.object({ type: z.string().nullish() }).nullish()),
});
export type OdontogramData = z.output<typeof odontogramSchema>;

/** The web app's chart. An empty text holds none; one that was cut off, or a chart of another make, is refused. */
export function readOdontogram(json: string): OdontogramData {
  const chart = odontogramSchema.safeParse(parse(json) ?? {});
  if (chart.success) return chart.data;
  throw new Error(z.prettifyError(chart.error));
}

function parse(json: string): unknown {
  if (!json.trim()) return {};
  try {
    return JSON.parse(json);
  } catch {
    // The parser's own message would quote the chart.
    throw new Error("the chart's text is cut off or is no JSON");
  }
}
