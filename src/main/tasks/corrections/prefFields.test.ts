import { describe, expect, it } from "vitest";
import type { FieldObserved } from "../../engine/output/stepLines.ts";
import {
  buildPickRows,
  buildValueOptions,
  composePrefSentence,
  composePrefSentenceForLabel,
  type PickRow,
} from "./prefFields.ts";

const noteType = (...observed: FieldObserved[]) => buildPickRows("opendental", "write_note", observed)[0] as PickRow;

describe("the fields that a person can pick", () => {
  it("belong to one job of one practice software", () => {
    expect(buildPickRows("dentrix", "write_note", [])).toEqual([]);
    expect(buildPickRows("opendental", "read_record", [])).toEqual([]);
  });

  it("offer their own values when the run didn't meet them", () => {
    const row = noteType({ key: "provider", options: ["Dr. Roy"], chosen: "Dr. Roy" });
    expect(row.label).toBe("Note type");
    expect(buildValueOptions(row)).toContain("Appointment linked");
  });

  it("offer what the screen offered, but not the wrong choice, nor what could not be saved", () => {
    const options = ["Recall", "Financial", "Recall", " ", "x".repeat(100), "Call 418-555-0112", "Insurance"];
    const row = noteType(
      { key: "note_type", options, chosen: "Misc" },
      { key: "note_type", options, chosen: "Financial" },
    );
    expect(row.label).toBe("Note type — I chose Financial");
    expect(buildValueOptions(row)).toEqual(["Recall", "Insurance"]);
  });

  it("name a value by its label, and none that they don't have", () => {
    expect(composePrefSentence(noteType().field, "Misc", "Recall")).toMatch(/to Miscellaneous\. Do not use Recall\.$/);
    expect(composePrefSentence(noteType().field, "Miscellaneous")).toBeNull();
  });

  it("put a value into the sentence as it is written", () => {
    expect(composePrefSentenceForLabel(noteType().field, "$& $1", "$& $1")).toMatch(/note type to \$& \$1\.$/);
  });
});
