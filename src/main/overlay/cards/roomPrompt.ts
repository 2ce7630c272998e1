// "Start this appointment?": asked when a conversation is heard in the room and nothing is being recorded.

import type { QuestionState } from "../../../shared/chrome/overlayState.ts";
import { despite } from "../../base/despite.ts";
import { overlayHoldsScreen } from "../current.ts";
import { liveCallHoldsScreen } from "../side/liveCall.ts";
import { openQuestionCard, type QuestionCard, VISIT_CARD } from "./questionCard.ts";

const START_APPOINTMENT = "Start appointment";
const NOT_AN_APPOINTMENT = "Not an appointment";
const ANSWERS = [
  { label: START_APPOINTMENT, icon: "play-circle", answer: "start" },
  { label: NOT_AN_APPOINTMENT, icon: "prohibit", answer: "not_a_visit" },
] as const;

const ROOM_PROMPT_ISLAND_TEXT = "Corvane hears a conversation";
const ROOM_PROMPT_CHECKING = "Checking if it's an appointment…";
const ROOM_PROMPT_CONFIRMED_TEXT = "Appointment detected";
const ROOM_PROMPT_ISLAND_COUNTDOWN = "Auto-starting in";
const REFUSALS = {
  not_clinical: "Not an appointment · Won't start",
  no_allowance: "Can't start · No transcription minutes left",
  mic_unavailable: "Can't start · Mic unavailable",
  signed_out: "Can't start · Sign in to Corvane",
};

const ROOM_PROMPT_ALERT_EVERY_MS = 20_000;
/** The listener moves on at its check's deadline; the card closes by itself only if it never does. */
const CHECK_BACKSTOP_MS = 5000;

export type RoomPromptPhase = "checking" | "confirmed" | keyof typeof REFUSALS;
export type RoomPromptAnswer = "start" | "not_a_visit" | "timeout" | "superseded";
type StartReason = "confirmed" | "auto";

export interface RoomPromptRequest {
  /** The end of the check, of the countdown, or of the moment for which a refusal is shown. */
  untilMs: number;
  /** Hears one answer at most. The same callback moves its prompt on to another phase. */
  onAnswer(answer: RoomPromptAnswer): void;
  phase?: RoomPromptPhase;
  /** "confirmed" when the web app has judged it a visit. */
  startReason?: StartReason;
}

type Prompt = Required<RoomPromptRequest>;

let current: (Prompt & { card: QuestionCard }) | null = null;

/** Shows the prompt, or moves the one that is up on. After false no answer comes. */
export function presentRoomPrompt(request: RoomPromptRequest): boolean {
  if (typeof request.onAnswer !== "function" || !Number.isFinite(request.untilMs)) return false;
  const prompt = withDefaults(request);
  if (!current && (overlayHoldsScreen() || liveCallHoldsScreen())) return false;

  const earlier = current?.onAnswer;
  if (prompt.untilMs <= Date.now()) {
    dismissRoomPrompt();
    setTimeout(tell, 0, prompt.onAnswer, "timeout");
  } else if (current) {
    const { card, untilMs, phase, startReason } = current;
    current = { ...prompt, card };
    const same = untilMs === prompt.untilMs && phase === prompt.phase && startReason === prompt.startReason;
    if (!same) card.update(questionOf(prompt), closingTime(prompt));
  } else return open(prompt);
  if (earlier && earlier !== prompt.onAnswer) tell(earlier, "superseded");
  return true;
}

/** Takes the prompt down without an answer. */
export function dismissRoomPrompt(): void {
  current?.card.close();
  current = null;
}

export function roomPromptOnScreen(): { untilMs: number; phase: RoomPromptPhase } | null {
  return current && { untilMs: current.untilMs, phase: current.phase };
}

export function roomPromptState(
  untilMs: number,
  phase: RoomPromptPhase = "confirmed",
  startReason: StartReason = "auto",
): QuestionState {
  const state: QuestionState = {
    kind: "question",
    headline: "Start this appointment?",
    options: ANSWERS.map(({ label }) => label),
    icons: ANSWERS.map(({ icon }) => icon),
    hint: "",
    noCancel: true,
  };
  if (phase === "checking") {
    const islandText = `${ROOM_PROMPT_ISLAND_TEXT} · ${ROOM_PROMPT_CHECKING}`;
    return { ...state, question: ROOM_PROMPT_CHECKING, islandText, islandShimmer: true, steady: true };
  }
  if (phase !== "confirmed") return { ...state, question: REFUSALS[phase], islandText: REFUSALS[phase], steady: true };
  return {
    ...state,
    question: "Starting automatically in",
    islandText: startReason === "confirmed" ? ROOM_PROMPT_CONFIRMED_TEXT : ROOM_PROMPT_ISLAND_TEXT,
    countdownUntilMs: untilMs,
    alertEveryMs: ROOM_PROMPT_ALERT_EVERY_MS,
    islandCountdown: ROOM_PROMPT_ISLAND_COUNTDOWN,
  };
}

export function roomPromptAnswerFor(label: string): "start" | "not_a_visit" | null {
  return ANSWERS.find((answer) => answer.label === label)?.answer ?? null;
}

function withDefaults({ untilMs, onAnswer, phase = "confirmed", startReason }: RoomPromptRequest): Prompt {
  return {
    untilMs,
    onAnswer,
    phase: phase === "checking" || Object.hasOwn(REFUSALS, phase) ? phase : "confirmed",
    startReason: startReason === "confirmed" ? "confirmed" : "auto",
  };
}

function open(prompt: Prompt): boolean {
  const card = openQuestionCard({
    look: VISIT_CARD,
    question: questionOf(prompt),
    closesAtMs: closingTime(prompt),
    answerFor: roomPromptAnswerFor,
    onEnd(answer) {
      const ended = current;
      current = null;
      if (ended) tell(ended.onAnswer, answer);
    },
  });
  current = card && { ...prompt, card };
  return card !== null;
}

function questionOf({ untilMs, phase, startReason }: Prompt): QuestionState {
  return roomPromptState(untilMs, phase, startReason);
}

function closingTime({ untilMs, phase }: Prompt): number {
  return phase === "checking" ? untilMs + CHECK_BACKSTOP_MS : untilMs;
}

function tell(onAnswer: Prompt["onAnswer"], answer: RoomPromptAnswer): void {
  despite("room-prompt", "the answer's handler threw", () => onAnswer(answer));
}
