import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { DemoFeedEvent, DemoStateEvent } from "../../../../../../src/shared/channels/clinic/learning.ts";
import type { SpeechTrouble } from "../../../routes/SpeechService.ts";
import type { Area } from "../../Area.ts";
import { askPractice, element, note, onPress, onSubmit, say, sayingFailure, tarnel } from "../../parts.ts";
import { chosenSoftware } from "../../software.ts";

const SPEECH_TROUBLE: [string, SpeechTrouble | null][] = [
  ["refuses", "refuses"],
  ["drops the captions", "drops"],
  ["stalls", "stalls"],
  ["is well again", null],
];

let demoId = "";

/** A person shows Tarnel a job, and talks it through. */
export function teaching(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Teaching</h2>
      <label class="switch"><input id="teaching" type="checkbox" /> Allow teaching</label>
    </div>
    <form id="new-demo">
      <label class="wide">The job's name <input name="name" value="Recall letters" required autocomplete="off" /></label>
      <button type="submit" class="primary">Show Tarnel a job</button>
    </form>
    <div id="demo" hidden>
      <div class="bar">
        <button id="finish-demo" type="button" class="primary">Finish</button>
        <button id="discard-demo" type="button">Discard</button>
        <meter id="demo-level" aria-label="Microphone"></meter>
        <small id="demo-input"></small>
      </div>
      <p id="demo-caption"></p>
    </div>
    <p id="demo-status" role="status"></p>
    <ol id="demo-intents" hidden></ol>`);
  area.trouble("The demo's recorder dies", async () => {
    await askPractice("/practice/recorder", { recorder: "demo", order: "die" });
    return "It will at its next beat.";
  });
  for (const [words, trouble] of SPEECH_TROUBLE) {
    area.trouble(`The speech service ${words}`, async () => {
      await askPractice("/practice/speech-trouble", trouble);
      return `From now on the speech service ${words}.`;
    });
  }

  const allowed = byId<HTMLInputElement>("teaching");
  allowed.addEventListener("change", () => void tarnel.saveSettings({ teach: { enabled: allowed.checked } }));
  onSubmit(byId("new-demo"), status(), start);
  onPress(byId("finish-demo"), status(), () => stop("finish"));
  onPress(byId("discard-demo"), status(), () => stop("discard"));
  tarnel.onDemoState(showState);
  tarnel.onDemoFeed(showItem);
  area.whenOpened(() =>
    sayingFailure(status(), async () => {
      const [settings, demo] = await Promise.all([tarnel.getSettings(), tarnel.demoStatus()]);
      allowed.checked = settings.teach?.enabled === true;
      showDemo(demo.demoId);
      demo.recentFeed?.forEach(showItem);
    }),
  );
}

const status = () => byId("demo-status");

async function start({ name = "" }: Record<string, string>): Promise<void> {
  byId("demo-intents").hidden = true;
  for (const id of ["demo-input", "demo-caption"]) byId(id).textContent = "";
  say(status(), "Getting ready…");
  const started = await tarnel.demoStart({ adapterId: chosenSoftware(), task: { kind: "custom", displayName: name } });
  if (!started.ok) throw new Error(started.consentRequired ? "Allow teaching first." : started.error);
}

async function stop(decision: "finish" | "discard"): Promise<void> {
  const answer = await tarnel.demoStop({ demoId, decision });
  showDemo((await tarnel.demoStatus()).demoId);
  if (!answer.ok) throw new Error(answer.error);
  if (decision === "discard") say(status(), "Discarded.");
}

function showDemo(id: string | null): void {
  demoId = id ?? "";
  byId("demo").hidden = !id;
  byId("new-demo").hidden = Boolean(id);
}

function showState({ state, taskName, eventCount, micLevel, result, saved, error, ...demo }: DemoStateEvent): void {
  showDemo(state === "recording" || state === "processing" ? demo.demoId : null);
  byId<HTMLMeterElement>("demo-level").value = micLevel ?? 0;
  if (state === "recording") say(status(), `Recording ${taskName}. Steps so far: ${eventCount}.`);
  if (state === "processing") say(status(), "Learning from it…");
  if (error) say(status(), error, true);
  if (!result || !saved) return;
  say(status(), `Learned ${taskName} as ${saved.task_signature}, version ${saved.skill_version}.`);
  note(`Tarnel learned a job: ${taskName}`);
  byId("demo-intents").replaceChildren(...result.intents.map((intent) => element("li", intent)));
  byId("demo-intents").hidden = false;
}

function showItem({ input, transcript }: DemoFeedEvent): void {
  if (input) byId("demo-input").textContent = `Last seen: ${input.kind.replace("_", " ")}`;
  if (transcript) byId("demo-caption").textContent = `“${transcript.text}”`;
}
