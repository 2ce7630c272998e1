import { describe, expect, it } from "vitest";
import { coerceRecordRunStats, parseRecordRunOutput } from "./recordVerdict.ts";
import { ladderProgressCopy } from "./trustLadder.ts";

const lineFor = (stdout: string, context?: Parameters<typeof ladderProgressCopy>[1]) =>
  ladderProgressCopy(coerceRecordRunStats(parseRecordRunOutput(stdout)), context);

describe("what an approval has done, from the engine's reply", () => {
  const reply = { recorded: true, trust: "live-verified", clean_runs: 7, confirmed_clean_runs: 2, n: 5 };

  it.each<[Record<string, unknown>, Parameters<typeof ladderProgressCopy>[1], string | null]>([
    [{ trust: "trusted" }, { trustBefore: "live-verified" }, "Moved up — now Trusted"],
    [{ trust: "trusted" }, { trustBefore: "trusted" }, "Trusted — thanks for checking"],
    [{ risk_class: "read" }, { riskClassHint: "high_risk_write" }, "5 of 5 toward Trusted"],
    [{}, { riskClassHint: "low_risk_write", trustBefore: "trusted" }, "2 of 5 toward Trusted"],
    [{ risk_class: "high_risk_write" }, {}, "Always supervised — it still learns from every confirmed run"],
    [{ trust: "doc-draft", risk_class: "low_risk_write" }, {}, "One confirmed clean run moves it up"],
    [{ trust: "doc-draft", risk_class: "read" }, {}, null],
    [{ risk_class: "read", n: 0 }, {}, null],
    [{ risk_class: "low_risk_write", confirmed_clean_runs: "2" }, {}, null],
    [{ risk_class: "harmless" }, {}, null],
    [{ trust: "trusted", recorded: "true" }, {}, null],
  ])("%j, %j: %s", (differs, context, line) => {
    expect(lineFor(JSON.stringify({ ...reply, ...differs }), context)).toBe(line);
  });

  it("goes by the last line that begins an object, also when that one is broken", () => {
    const trusted = JSON.stringify({ ...reply, trust: "trusted" });
    expect(lineFor(`loading\r\n  ${trusted}\r\ndone\r\n`)).not.toBeNull();
    expect(lineFor(`${trusted}\n{"recorded": tr`)).toBeNull();
  });
});
