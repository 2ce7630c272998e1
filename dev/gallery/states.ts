import { approvalRowsForWorkflow } from "../../src/main/assistants/approvals/workflowRows.ts";
import type { OverlayState, OverlayStep } from "../../src/shared/chrome/overlayState.ts";
import { initialProgressHud, progressHudView, reduceProgressHud } from "../../src/shared/progressHud/progressHud.ts";

/** What the program really sends, one of each kind and what is hard to lay out; the times count from now. */
export function recordedStates(now = Date.now()): Record<string, OverlayState> {
  const ago = (seconds: number) => now - seconds * 1000;

  const walked: OverlayStep[] = [
    {
      id: "turn-1",
      title: "Open the schedule for Tuesday",
      startedAtMs: ago(64),
      endedAtMs: ago(52),
      summary: "The day view shows Tuesday, 12 March.",
    },
    {
      id: "question-1",
      title: "Which provider?",
      kind: "question",
      startedAtMs: ago(52),
      endedAtMs: ago(38),
      summary: "You answered: Dr. Okafor",
    },
    { id: "turn-2", title: "Skip cancelled visits", kind: "rule", startedAtMs: ago(38), endedAtMs: ago(30) },
  ];
  const reading: OverlayStep = {
    id: "turn-3",
    title: "Read each patient's insurance",
    startedAtMs: ago(17),
    thoughts:
      "The list has nine patients.\nTwo of them share a last name, so I go by their numbers.\nHelena Brandt has a plan on file.",
    streamingThought: "Now the next one, Marcus Webb, whose card expired in",
  };
  const lane = {
    mode: "replay",
    skillTask: "insurance_eligibility",
    skillTrust: "live-verified",
    skillVersion: 4,
    skillProvenance: "demo",
    custom: false,
    label: "Following your taught steps · Proven live",
  } as const;

  const longWords =
    "Rescheduling the hygiene recall for Alexandrina Wilhelmina Featherstonehaugh-Cholmondeley to the first free morning after her orthodontic consultation";
  const longFrench =
    "Vérifier l'admissibilité à l'assurance dentaire de Marie-Ève Desrosiers-Bélanger avant son rendez-vous d'orthodontie";

  // As many letters as the engine is told.
  const userRequest =
    "Book Alexandrina Wilhelmina Featherstonehaugh-Cholmondeley with the hygienist in chair 2b on the first free morning after her orthodontic consultation, for an exam, a cleaning, bitewings and fluoride, and leave half an hour before it free, because her daughter drives her here from the other side of the river at nine am";
  const resolved =
    "Alexandrina Wilhelmina Featherstonehaugh-Cholmondeley, DOB 1948-01-19, #1048576; 2030-03-14; 9:30 am; Dr Marie-Ève Desrosiers-Bélanger";

  return {
    "running, first step": {
      kind: "running",
      steps: [{ id: "start", title: "Getting started", startedAtMs: ago(2) }],
      escToStop: true,
    },
    running: { kind: "running", steps: [...walked, reading], taskName: "Insurance eligibility", lane, escToStop: true },
    "running, may be taught": { kind: "running", steps: [...walked, reading], lane, teachLive: true, escToStop: true },
    paused: { kind: "running", steps: [...walked, reading], pausedAtMs: now, resumeAfterMs: 3000 },
    "running, long words": {
      kind: "running",
      steps: [{ ...reading, title: longWords, streamingThought: `${longWords}. ${longWords}` }],
      taskName: longWords,
      lane,
    },
    "teaching, nothing said": {
      kind: "running",
      steps: [],
      teach: {
        stage: "listening",
        title: "Teaching: Book a visit",
        startedAtMs: ago(4),
        captions: { finals: [], interim: "" },
        inputs: [],
        steps: 0,
      },
      finish: { label: "Finish teaching" },
    },
    teaching: {
      kind: "running",
      steps: [],
      teach: {
        stage: "listening",
        title: "Teaching: Book a visit",
        startedAtMs: ago(83),
        captions: {
          finals: [
            "First I look the patient up by birthday, since there are two of that name, and the other one is her daughter.",
            "Then I pick the chair.",
          ],
          interim: "and now I set the length to",
        },
        inputs: [
          { icon: "mouse", label: "Clicked Appointments" },
          { icon: "keyboard", label: "Typed a date" },
          { icon: "window", label: "Edit Appointment" },
          { icon: "mouse", label: "Clicked Operatory 2" },
          { icon: "mouse", label: "Clicked Length" },
        ],
        steps: 5,
      },
      finish: { label: "Finish teaching" },
    },
    "teaching, learned": {
      kind: "success",
      headline: "I've learned it",
      teach: {
        stage: "learned",
        title: "Teaching: Book a visit",
        startedAtMs: ago(190),
        captions: { finals: [], interim: "" },
        inputs: [],
        steps: 9,
        note: "I'll ask you to check the first run.",
      },
    },
    question: {
      kind: "question",
      headline: "Corvane needs your input",
      question: "Two patients are called Maria Santos. Which one is in the chair at 10:30?",
      options: ["Maria Santos, born 4 May 1981", "Maria Santos, born 19 November 1996"],
    },
    "question, typed answer": {
      kind: "question",
      question: "What length should the visit have?",
      options: ["30 minutes", "60 minutes"],
      allowCustom: true,
      customPlaceholder: "Or type a length...",
    },
    "question, asked again": {
      kind: "question",
      question: "Which day should I read?",
      options: ["Today", "Tomorrow", "Next working day"],
      allowCustom: true,
      hint: "I couldn't read that as a day. Try “12 March” or “next Tuesday”.",
      reask: true,
      hintStays: true,
      cancelLabel: "Leave it",
    },
    approval: {
      kind: "question",
      headline: "Approve this change?",
      question: "",
      options: ["Approve", "Approve for this task", "Always for moving visits on this computer", "Decline"],
      rows: [
        { label: "What", value: "Move a visit" },
        { label: "Patient", value: "Helena Brandt · #204" },
        { label: "Appointment", value: "Tuesday 12 March 2030, 10:30 am · #1851" },
        { label: "New time", value: "Thursday 14 March 2030, 9:00 am" },
      ],
      consequence: "Nothing has been changed yet. Moving a visit changes the schedule.",
      hint: "",
      noCancel: true,
    },
    "approval, as long as can be": {
      kind: "question",
      headline: "Approve this change?",
      question: "",
      options: ["Approve", "Approve for this task", "Always for booking visits on this computer", "Decline"],
      rows: [
        { label: "What", value: "Book a visit" },
        ...approvalRowsForWorkflow({ userRequest, resolved }, "Book appointment"),
      ],
      consequence: "Nothing has been changed yet. Booking a visit changes the schedule.",
      hint: "",
      noCancel: true,
    },
    "room prompt": {
      kind: "question",
      headline: "Start this appointment?",
      question: "Corvane hears a conversation",
      options: ["Start appointment", "Not an appointment"],
      icons: ["play-circle", "prohibit"],
      islandText: "Appointment detected",
      islandCountdown: "Auto-starting in",
      countdownUntilMs: now + 30_000,
      hint: "",
      noCancel: true,
    },
    "room prompt, checking": {
      kind: "question",
      headline: "Start this appointment?",
      question: "Checking if it's an appointment…",
      options: ["Start appointment", "Not an appointment"],
      icons: ["play-circle", "prohibit"],
      islandText: "Corvane hears a conversation · Checking if it's an appointment…",
      islandShimmer: true,
      steady: true,
      hint: "",
      noCancel: true,
    },
    "silence warning": {
      kind: "question",
      headline: "Still in the appointment?",
      question: "It has been quiet for a while.",
      options: ["Keep recording", "End appointment", "End and book the next visit"],
      icons: ["microphone", "stop-circle", "calendar-plus"],
      islandText: "No speech for 4 minutes",
      islandCountdown: "Ending in",
      countdownUntilMs: now + 118_000,
      hint: "",
      noCancel: true,
    },
    "question, long words": {
      kind: "question",
      headline: longWords,
      question: `${longWords}. ${longFrench}?`,
      options: [longFrench, "Yes", "No"],
      rows: [{ label: "Patient", value: longWords }],
      consequence: longFrench,
    },
    "failure, teachable": {
      kind: "error",
      detail:
        "I couldn't find the button that opens the claim.\nThe claims window was open, but the toolbar looked different from what I know.",
      canRetry: true,
      failureClass: "teachable",
      reported: true,
      bundleFiled: true,
    },
    "failure, ours": { kind: "error", canRetry: true, failureClass: "infra", reported: true },
    "failure, long": {
      kind: "error",
      detail: Array.from({ length: 12 }, (_, line) => `${line + 1}. ${longWords}`).join("\n"),
      canRetry: false,
      noFixReason: "unknown-job",
    },
    stopped: {
      kind: "error",
      detail: "You pressed Esc, so I stopped. What I had entered so far is still in the practice software.",
      stopped: true,
    },
    success: { kind: "success", headline: "Read 9 patients' insurance", lane },
    "success, incomplete": {
      kind: "success",
      headline: "Patients imported — today's schedule was not",
      detail:
        "9 patients imported into Corvane. Today's appointments were NOT imported: the Open Dental window is too wide to read at this size, so the agent could not vouch for a single row. Make the Open Dental window narrower (or move it to one screen) and run the import again.",
      incomplete: true,
    },
    settle: {
      kind: "settle",
      headline: "Read 9 patients' insurance",
      detail: "Did that come out right?",
      settledAtMs: now,
      lane,
    },
    "settle, must answer": {
      kind: "settle",
      headline: "Moved Helena Brandt to Thursday, 09:00",
      detail: "Did that come out right?",
      mandatory: true,
    },
    recording: { kind: "recording", patientName: "Helena Brandt", recordedMs: 754_000, runningSinceMs: now },
    "recording, no sound": {
      kind: "recording",
      patientName: "Helena Brandt",
      recordedMs: 754_000,
      micIssue: "no-input",
    },
  };
}

/** The progress line as the program words it for a running state. */
export function progressFor(state: OverlayState, now = Date.now()) {
  if (state.kind !== "running") return null;
  return progressHudView(reduceProgressHud(initialProgressHud(now), { type: "state", nowMs: now, ...state }));
}
