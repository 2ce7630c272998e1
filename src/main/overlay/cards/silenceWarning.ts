// "No audio detected": the web app is about to end a visit in which it hears nothing, and asks first.

import type { WebContents } from "electron";
import type { SilenceWarningChoice } from "../../../shared/channels/clinic/automation.ts";
import { IPC } from "../../../shared/channels/index.ts";
import type { QuestionState } from "../../../shared/chrome/overlayState.ts";
import { type MicIssueKind, micIssueWords } from "../../../shared/micIssue.ts";
import { whenDocumentGoes } from "../../webApp/crashedPage.ts";
import { overlayHoldsScreen } from "../current.ts";
import { liveCallHoldsScreen } from "../side/liveCall.ts";
import { openQuestionCard, type QuestionCard, VISIT_CARD } from "./questionCard.ts";

const KEEP_LISTENING = "Keep transcribing";
const END_APPOINTMENT = "End appointment";
const END_AND_NEW = "End and start a new appointment";
const ANSWERS = [
  { label: KEEP_LISTENING, icon: "microphone", choice: "dismiss" },
  { label: END_APPOINTMENT, icon: "stop-circle", choice: "end" },
  { label: END_AND_NEW, icon: "calendar-plus", choice: "end_and_new" },
] as const;

const SILENCE_ISLAND_TEXT = "No audio detected";
const SILENCE_ISLAND_COUNTDOWN = "Auto-ending in";
const SILENCE_ALERT_EVERY_MS = 10_000;

type Choice = SilenceWarningChoice["choice"];

interface SilenceWarning {
  appointmentId: string;
  endsAtMs: number;
}

interface ShownWarning extends SilenceWarning {
  card: QuestionCard;
  /** The page that asked last hears the choice. */
  page: WebContents;
  stopWatchingPage(): void;
}

let current: ShownWarning | null = null;

/** Shows the warning, or moves the end of the one that is up. After false the page hears no choice. */
export function showSilenceWarning({ appointmentId, endsAtMs }: SilenceWarning, page: WebContents): boolean {
  if (page.isDestroyed()) return false;
  if (current?.appointmentId === appointmentId) {
    if (endsAtMs !== current.endsAtMs) current.card.update(silenceWarningState({ endsAtMs }), endsAtMs);
    current.stopWatchingPage();
    current = { ...current, endsAtMs, ...askedBy(page) };
    return true;
  }
  if ((!current && overlayHoldsScreen()) || liveCallHoldsScreen()) return false;
  if (endsAtMs <= Date.now()) {
    setTimeout(tell, 0, page, { appointmentId, choice: "timeout" });
    return true;
  }
  finish("superseded");
  const card = openQuestionCard({
    look: VISIT_CARD,
    question: silenceWarningState({ endsAtMs }),
    closesAtMs: endsAtMs,
    answerFor: silenceWarningChoiceFor,
    onEnd: finish,
  });
  current = card && { appointmentId, endsAtMs, card, ...askedBy(page) };
  return card !== null;
}

/** Takes that appointment's warning down; its page hears nothing. */
export function hideSilenceWarning(appointmentId: string): void {
  if (current?.appointmentId === appointmentId) finish(null);
}

export function silenceWarningOnScreen(): SilenceWarning | null {
  return current && { appointmentId: current.appointmentId, endsAtMs: current.endsAtMs };
}

export function silenceWarningState(warning: { endsAtMs: number; micIssue?: MicIssueKind | null }): QuestionState {
  const { endsAtMs, micIssue } = warning;
  return {
    kind: "question",
    headline: micIssue ? "Check mic input" : SILENCE_ISLAND_TEXT,
    question: "This appointment ends in",
    options: ANSWERS.map(({ label }) => label),
    icons: ANSWERS.map(({ icon }) => icon),
    countdownUntilMs: endsAtMs,
    alertEveryMs: SILENCE_ALERT_EVERY_MS,
    islandText: micIssue ? `Check mic input · ${micIssueWords(micIssue)}` : SILENCE_ISLAND_TEXT,
    islandCountdown: SILENCE_ISLAND_COUNTDOWN,
    hint: "",
    noCancel: true,
  };
}

export function silenceWarningChoiceFor(label: string): Choice | null {
  return ANSWERS.find((answer) => answer.label === label)?.choice ?? null;
}

function askedBy(page: WebContents) {
  return { page, stopWatchingPage: whenDocumentGoes(page, () => finish(null)) };
}

function finish(choice: Choice | null): void {
  if (!current) return;
  const { appointmentId, card, page, stopWatchingPage } = current;
  current = null;
  stopWatchingPage();
  card.close();
  if (choice) tell(page, { appointmentId, choice });
}

function tell(page: WebContents, choice: SilenceWarningChoice): void {
  if (!page.isDestroyed()) page.send(IPC.EVENT_SILENCE_WARNING_CHOICE.name, choice);
}
