import { expect, test } from "vitest";
import { clockText } from "../shared/clockText.ts";
import { clipText, countdownText, tidyEllipsis } from "./words.ts";

test("dots become one ellipsis, which never opens or ends a line", () => {
  expect(tidyEllipsis("...wait.. what....")).toBe("wait… what");
  expect(tidyEllipsis(" … for Tuesday")).toBe(" for Tuesday");
  expect(tidyEllipsis("for … … ")).toBe("for ");
  expect(tidyEllipsis("…")).toBe("");
  expect(clipText("  Or type\na length...  ", 64)).toBe("Or type a length");
  expect(clipText("a".repeat(80), 64)).toBe("a".repeat(64));
});

test("times are read at a glance", () => {
  expect(countdownText(118_000, 0)).toBe("1:58");
  expect(countdownText(0, 5000)).toBe("0:00");
  expect(countdownText(Number.NaN, 0)).toBe("0:00");
  expect(clockText(3723, true)).toBe("1:02:03");
  expect(clockText(3723)).toBe("62:03");
});
