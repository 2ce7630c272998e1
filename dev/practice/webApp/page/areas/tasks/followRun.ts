// A run as it goes: its status, its steps, and its question with a button for each answer.
import type { PopularTaskDelta } from "../../../../../../src/shared/runs/popularTasks.ts";
import { button, element, say, tarnel } from "../../parts.ts";

const MARKS = { ok: "✓", failed: "✗", skipped: "–", held: "‖" };

/** Shows the run that `start` makes under the id it is given, above the card's `status` line. */
export async function followRun<T>(status: HTMLElement, start: (runId: string) => Promise<T>): Promise<T> {
  const runId = crypto.randomUUID();
  const steps = element("ol");
  const question = element("div");
  question.className = "bar";
  question.hidden = true;
  status.parentElement?.querySelector("ol")?.remove();
  status.before(steps, question);
  say(status, "Waiting for the screen…");

  function show(delta: PopularTaskDelta): void {
    if (delta.kind === "status" || delta.kind === "thought") say(status, delta.text);
    if (delta.kind === "paused") say(status, "Paused while you use the mouse.");
    if (delta.kind === "resumed") say(status, "Going on…");
    if (delta.kind === "question_resolved") question.hidden = true;
    if (delta.kind === "question") {
      const answers = delta.options.map((option) =>
        button(option, status, () => tarnel.answerPopularTask(runId, option)),
      );
      question.replaceChildren(element("strong", delta.question), ...answers);
      question.hidden = false;
    }
    if (delta.kind !== "step") return;
    if (delta.phase === "start") steps.append(element("li", `Step ${delta.n}`));
    if (delta.title) steps.lastElementChild?.replaceChildren(delta.title);
    if (delta.phase === "end") steps.lastElementChild?.append(` ${MARKS[delta.outcome ?? "ok"]}`);
  }

  const stopHearing = tarnel.onPopularTaskDelta((delta) => delta.runId === runId && show(delta));
  try {
    return await start(runId);
  } finally {
    stopHearing();
    question.remove();
  }
}
