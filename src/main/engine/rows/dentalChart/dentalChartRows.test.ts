import { describe, expect, it } from "vitest";
import { normalizeCuaChartRows, openedPatNum } from "./dentalChartRows.ts";

const chartOf = (...rows: unknown[]) => normalizeCuaChartRows("101", rows, false);
const exam = (PerioExamNum: number, ExamDate: string) => ({ tbl: "perioexam", PerioExamNum, ExamDate });
const measure = (PerioExamNum?: number) => ({ tbl: "periomeasure", PerioExamNum, IntTooth: 3 });

describe("a chart from the engine's rows", () => {
  it("takes columns by any of their names, and rows of any kind", () => {
    const chart = chartOf(
      ...[null, 7, [], "row", { tbl: "", table: "toothinitial" }, { tbl: "patient", Email: " " }],
      { table: " Patient ", fName: "Amélie", Birthdate: "0001-01-01T00:00:00", Gender: 1 },
      { tbl: "patient", FName: "Later" },
      { TBL: "procedurelog", procNum: 7, ProcStatus: "", ProcDate: "", toothNum: 14, treatArea: "2", ProvNum: "" },
      ...["first", "second", ""].map((Note) => ({ tbl: "procnote", ProcNum: "7", Note })),
      {
        tbl: "periomeasure",
        toothNum: "3",
        ToothValue: "deep",
        MBvalue: 5,
        Bvalue: "0",
        db: 6,
        ml: "",
        l: 4,
        DLvalue: 2,
      },
    );
    expect(chart.demographics).toEqual({ firstName: "Amélie", sex: "F" });
    expect(chart.procedures).toMatchObject([
      { procNum: "7", procStatus: 0, procDate: null, toothNum: "14", treatArea: 2, note: "second" },
    ]);
    expect(chart.perioExams).toMatchObject([
      { examDate: "", measures: [{ intTooth: 3, toothValue: null, mb: 5, b: 0, db: 6, ml: null, l: 4, dl: 2 }] },
    ]);
    expect(chart.available).toEqual({ procedures: true, toothInitials: false, perio: true, procNotes: true });
  });

  it("is known by its patient's number", () => {
    const patient = (PatNum: unknown, FName: string) => ({ tbl: "patient", PatNum, FName });
    const owen = patient(1010, "Owen");
    expect(chartOf(owen, patient(" 101 ", "Amélie")).demographics).toEqual({ firstName: "Amélie" });
    expect(chartOf(patient("N/A", "Amélie")).demographics).toEqual({ firstName: "Amélie" });
    const opened = [[null, owen], [patient("", "Owen"), owen], [patient(0, "Owen")], [patient("-", "Owen")], []];
    expect(opened.map(openedPatNum)).toEqual(["1010", "", "", "", ""]);
  });

  it("keeps the three latest perio exams, and those without a date only where there is room", () => {
    const dates = (...rows: unknown[]) =>
      chartOf(...rows).perioExams.map(({ examDate, measures }) => [examDate, measures.length]);
    const two = [measure(8), exam(1, "2021"), measure(), exam(2, "2020"), exam(2, "2024")];
    expect(dates(...two)).toEqual([
      ["2024", 0],
      ["2021", 1],
      ["", 1],
    ]);
    const shown = (...on: string[]) => dates(...on.map((date, at) => exam(at, date))).map(([date]) => date);
    expect(shown("9/15/2023", "10/2/2023", "3/5/2024", "4/15/2024")).toEqual(["4/15/2024", "3/5/2024", "10/2/2023"]);
    expect(shown("15/9/2023", "2/10/2023", "5/3/2024")).toEqual(["5/3/2024", "2/10/2023", "15/9/2023"]);
    expect(shown("9/15/2023", "2024-01-31", "3/5/2024")).toEqual(["3/5/2024", "2024-01-31", "9/15/2023"]);
    // The chart's other dates tell how these are written.
    const done = { tbl: "procedurelog", ProcDate: "20/5/2019" };
    expect(dates(done, exam(1, "10/1/2024"), exam(2, "9/2/2024"))).toEqual([
      ["9/2/2024", 0],
      ["10/1/2024", 0],
    ]);
    expect(dates(...two, exam(3, "2019"), exam(4, "2022"))).toEqual([
      ["2024", 0],
      ["2022", 0],
      ["2021", 1],
    ]);
  });

  it("says how far it goes by the last summary that makes sense", () => {
    const scope = { tbl: "chart_scope", odontograms: 1, perio_exams: 3, notes_years: 2, cutoff: "2024-01-31" };
    const broken = [{ odontograms: 0 }, { odontograms: 2.5 }, { notes_years: 21 }, { cutoff: "2024-01-31T00:00" }];
    const later = {
      ...scope,
      tbl: "procedurelog",
      section: "Scope",
      odontograms: "2",
      perioRead: 4,
      older_more: "TRUE",
    };
    const chart = chartOf(scope, later, ...broken.map((differs) => ({ ...scope, ...differs })));
    expect(chart.scope).toMatchObject({ odontograms: 2, notesYears: 2, perioRead: 4, entriesRead: 0, olderMore: true });
    expect(chart.procedures).toEqual([]);
  });
});
