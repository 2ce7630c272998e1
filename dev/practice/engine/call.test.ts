import { expect, it } from "vitest";
import { readFlags } from "./call.ts";

const call = { needs: ["time"], takes: ["day"], switches: ["real"] };

it.each([
  ["--time 9:00 --real", { flags: { time: "9:00", real: "true" }, words: [] }],
  ["--time 9:00 --date today", { error: "unrecognized arguments: --date" }],
  ["--time 9:00 today", { error: "unrecognized arguments: today" }],
  ["--day today", { error: "the following arguments are required: --time" }],
  ["--time", { error: "argument --time: expected one argument" }],
  ["--time -late", { error: "argument --time: expected one argument" }],
  ["--time=-late --day -5", { flags: { time: "-late", day: "-5" }, words: [] }],
])("the engine is called with %s", (line, answer) => {
  expect(readFlags(call, line.split(" "))).toEqual(answer);
});

it("takes a value with a blank though it begins with a dash, but not one that asks for help", () => {
  expect(readFlags(call, ["--time", "- late"])).toMatchObject({ flags: { time: "- late" } });
  expect(readFlags(call, ["--time", "-hx of pain"])).toHaveProperty("error");
});
