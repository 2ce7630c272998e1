// What the other programs' windows look like. The practice software shows the day's schedule, or one patient's chart.
import type { ScreenRect } from "../../../src/main/platform/contract.ts";
import { OPERATORIES, PATIENTS, VISITS } from "../day.ts";
import { SOFTWARE } from "./software.ts";

/** Faces are drawn at this size, and stretched over their window. */
const [WIDTH, HEIGHT] = [1600, 866];
const GRID = { left: 70, top: 62, firstHour: 8, hour: 100, column: 505 };
const COLOURS = ["#bfe3f5", "#f9d9a0", "#d8efc2", "#f5c1c1", "#e2d4f7"];
const today = VISITS.filter(({ day }) => day === 0);

export function isPms(title: string): boolean {
  return Object.values(SOFTWARE).some((windows) => windows.some((window) => title.startsWith(window.title)));
}

export function faceOf(title: string, { width, height }: ScreenRect, chart: number | null): string {
  const content = !isPms(title) ? "" : chart === null ? schedule() : chartOf(chart);
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${WIDTH} ${HEIGHT}"
    preserveAspectRatio="none" font-family="sans-serif" font-size="14">
    ${box(0, 0, WIDTH, HEIGHT, "#fff")}${box(0, 0, WIDTH, 30, "#dfe6ee")}${text(12, 20, title)}${content}</svg>`;
}

/** Where on the screen a patient's visit stands; without one, the head of the first column. */
export function placeOnSchedule(window: ScreenRect, patient: number | null): { x: number; y: number } {
  const visit = today.find((one) => one.patient === patient);
  const { x, y } = visit ? cornerOf(visit) : { x: GRID.left, y: 32 };
  return {
    x: Math.round(window.x + ((x + 260) * window.width) / WIDTH),
    y: Math.round(window.y + ((y + 14) * window.height) / HEIGHT),
  };
}

function schedule(): string {
  const hours = Array.from({ length: 8 }, (_, row) => {
    const y = GRID.top + row * GRID.hour;
    return box(0, y, WIDTH, GRID.hour, row % 2 ? "#f6f8fa" : "#fff") + text(14, y + 18, `${GRID.firstHour + row}:00`);
  });
  const columns = OPERATORIES.map(({ name }, index) => text(GRID.left + index * GRID.column + 8, 52, name, "bold"));
  const visits = today.map((visit, index) => {
    const { x, y } = cornerOf(visit);
    const block = box(x, y, GRID.column - 10, (visit.minutes / 60) * GRID.hour, COLOURS[index % COLOURS.length]);
    return block + text(x + 8, y + 15, nameOf(visit.patient), "bold") + text(x + 8, y + 30, visit.procedure);
  });
  return [...hours, ...columns, ...visits].join("");
}

function chartOf(id: number): string {
  const { dateOfBirth = "", phone = "" } = PATIENTS.find((patient) => patient.id === id) ?? {};
  const teeth = Array.from({ length: 32 }, (_, tooth) => {
    const [x, y] = [170 + (tooth % 16) * 80, tooth < 16 ? 170 : 320];
    return (
      box(x, y, 60, 120, (tooth * 7 + id) % 9 === 0 ? "#e58a8a" : "#fbf6e8") + text(x + 22, y + 66, `${tooth + 1}`)
    );
  });
  const visits = VISITS.filter(({ patient }) => patient === id).map(({ time, procedure }, row) => {
    return box(170, 500 + row * 40, 1260, 40, COLOURS[row]) + text(182, 525 + row * 40, `${time} · ${procedure}`);
  });
  const head =
    box(0, 30, WIDTH, 80, "#bfe3f5") + text(24, 64, nameOf(id), "bold") + text(24, 88, `${dateOfBirth} ${phone}`);
  return [head, ...teeth, ...visits].join("");
}

function cornerOf({ time, operatory }: (typeof VISITS)[number]): { x: number; y: number } {
  const [hour = 0, minute = 0] = time.split(":").map(Number);
  return {
    x: GRID.left + (operatory - 1) * GRID.column,
    y: GRID.top + (hour - GRID.firstHour + minute / 60) * GRID.hour,
  };
}

function nameOf(id: number): string {
  const patient = PATIENTS.find((one) => one.id === id);
  return `${patient?.lastName}, ${patient?.firstName}`;
}

function box(x: number, y: number, width: number, height: number, fill = "#fff"): string {
  return `<rect x="${x}" y="${y}" width="${width}" height="${height}" fill="${fill}" stroke="#aab3bd"/>`;
}

function text(x: number, y: number, words: string, weight = "normal"): string {
  const shown = words.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  return `<text x="${x}" y="${y}" font-weight="${weight}" fill="#222">${shown}</text>`;
}
