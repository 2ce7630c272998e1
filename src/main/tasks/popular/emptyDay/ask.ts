// "Import another day?": the question that takes the place of a last pane when the schedule was empty.
import type { KeyboardPms, QuestionState } from "../../../../shared/chrome/overlayState.ts";
import type { EmptyDayChoice } from "../../../../shared/runs/popularTasks.ts";
import { messageOf } from "../../../base/log.ts";
import type { OverlayHandle } from "../../../overlay/ownerHandle.ts";
import type { EmptyDayAskKind } from "./claim.ts";
import { addDays, isImportable, longDayLabel, nextWeekday, shortDayLabel } from "./days.ts";
import { parseTypedDay, TRY_AGAIN } from "./typedDay.ts";

const EMPTY_DAY_DECISION_MS = 180_000;
const MAX_EMPTY_DAY_ASKS = 8;

interface EmptyDay {
  overlay: Pick<OverlayHandle, "setState" | "waitForAnswer">;
  readDate: string;
  today: string;
  pmsName: string;
  askKind: EmptyDayAskKind;
  pmsWindow: KeyboardPms;
  log(line: string): void;
}

export interface EmptyDayOutcome {
  choice?: EmptyDayChoice;
  /** "gone" when the overlay was taken or closed, "exhausted" when nothing that was typed could be read. */
  ended: "answer" | "timeout" | "gone" | "exhausted" | "failed";
}

export async function askEmptyDayOnScreen(day: EmptyDay): Promise<EmptyDayOutcome> {
  const say = (what: string) => day.log(`[empty-day] ${what}`);
  try {
    return await askUntilAnswered(day, say);
  } catch (error) {
    say(`decision failed: ${messageOf(error)} — no answer`);
    return { ended: "failed" };
  }
}

/** The days that follow, as far as they can be imported, and the two ways out. */
export function emptyDayAnswers(readDate: string, today: string): { label: string; choice: EmptyDayChoice }[] {
  const first = nextWeekday(readDate);
  const second = nextWeekday(first);
  const tomorrow = addDays(today, 1);
  const offered = new Set([first, ...(tomorrow > readDate ? [tomorrow] : []), second]);
  return [
    ...[...offered]
      .filter((date) => isImportable(date, today))
      .map((date) => ({
        label: date === tomorrow && date !== first ? "Tomorrow" : shortDayLabel(date),
        choice: { kind: "day" as const, date },
      })),
    { label: TRY_AGAIN, choice: { kind: "retry" } },
    { label: "No thanks", choice: { kind: "dismiss" } },
  ];
}

async function askUntilAnswered(day: EmptyDay, say: (what: string) => void): Promise<EmptyDayOutcome> {
  const { overlay, readDate, today } = day;
  const deadline = Date.now() + EMPTY_DAY_DECISION_MS;
  const offers = emptyDayAnswers(readDate, today);
  const options = offers.map(({ label }) => label);
  let reask: string | null = null;
  let gone = false;
  const onSuperseded = () => {
    gone = true;
  };

  for (let asks = 1; Date.now() < deadline; asks += 1) {
    overlay.setState(emptyDayHudState(day, options, reask));
    const answer = await overlay.waitForAnswer(deadline - Date.now(), { holdUntilMs: deadline, onSuperseded });
    if (gone) {
      say("the window was taken before an answer — no answer");
      return { ended: "gone" };
    }
    if (answer === null) break;
    const pressed = offers.find(({ label }) => label === answer);
    const read = pressed ? { ok: true as const, choice: pressed.choice } : parseTypedDay(answer, today, readDate);
    if (read.ok) {
      const { choice } = read;
      const named = choice.kind === "day" ? `day ${choice.date}` : choice.kind;
      say(pressed ? `answered on screen: ${named}` : `typed answer read as ${named}`);
      return { choice, ended: "answer" };
    }
    if (asks === MAX_EMPTY_DAY_ASKS) {
      say(`${asks} typed answers not read as a day — no answer`);
      return { ended: "exhausted" };
    }
    say(`typed answer not read as a day (ask ${asks}) — asking again`);
    reask = read.message;
  }
  say(`no answer within ${EMPTY_DAY_DECISION_MS / 1000} s — the card will ask`);
  return { ended: "timeout" };
}

function emptyDayHudState(day: EmptyDay, options: string[], reask: string | null): QuestionState {
  return {
    kind: "question",
    headline: "Import another day?",
    question: emptyDayQuestion(day),
    options,
    allowCustom: true,
    customPlaceholder: "Type a day",
    hint: reask ?? "Or type a day, like “Tuesday” or “Oct 14”.",
    hintStays: true,
    ...(reask && { reask: true }),
    takeKeyboard: true,
    keyboardHint: "Click here to type a day",
    keyboardPms: day.pmsWindow,
    noCancel: true,
  };
}

function emptyDayQuestion({ readDate, pmsName, askKind }: EmptyDay): string {
  const where = `for ${longDayLabel(readDate)} in ${pmsName.trim() || "your practice software"}`;
  return askKind === "empty"
    ? `Nothing is on the schedule ${where}. The office may be closed. Would you like to import another day?`
    : `Corvane didn't see any appointments ${where}. If the office is closed, you can import another day.`;
}
