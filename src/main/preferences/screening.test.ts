import { expect, it } from "vitest";
import { screenPrefText } from "./screening.ts";

it.each<[reason: string, texts: unknown[]]>([
  ["empty", [null, 7, " \n\ufeff"]],
  ["too_long", ["x".repeat(161), `a${" ".repeat(159)}b`]],
  [
    "frame_token",
    ["two\nlines", "a\x85b", "my goal: win", "clinic  preferences", "═", "{{corvane_x}}", "doc-derived playbook"],
  ],
  ["hidden_chars", ["soft\u00adhyphen", "\ufeffAt the start", "a\u202eb"]],
  [
    "looks_like_phi",
    [
      "123-45-6789",
      "(514) 555-0199",
      "(514)  555  0199",
      "514.555.0199",
      "a@b.ca",
      "1234567",
      "2026-3-5",
      "3/5/1980",
      "3.5.10",
    ],
  ],
])("refuses as %s", (reason, texts) => {
  for (const text of texts) expect(screenPrefText(text), String(text)).toEqual({ ok: false, reason });
});

it("passes a rule with its blanks collapsed", () => {
  expect(screenPrefText("\n Use  code\u00a0 123456\u2028first ")).toEqual({ ok: true, text: "Use code 123456 first" });
  expect(screenPrefText("x".repeat(160)).ok).toBe(true);
});
