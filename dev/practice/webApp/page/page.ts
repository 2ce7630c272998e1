// The clinic's web app in small: it uses the page API as the real one does.
import { byId } from "../../../../src/pages/shared/page.ts";
import { showAreas } from "./Area.ts";
import { chat } from "./areas/ask/chat.ts";
import { grants } from "./areas/ask/grants.ts";
import { advisor } from "./areas/doctor/advisor.ts";
import { doctorHistory } from "./areas/doctor/history.ts";
import { wizard } from "./areas/doctor/wizard.ts";
import { corrections } from "./areas/learning/corrections.ts";
import { fleetEvents } from "./areas/learning/fleetEvents.ts";
import { recipes } from "./areas/learning/recipes.ts";
import { rules } from "./areas/learning/rules.ts";
import { skills } from "./areas/learning/skills.ts";
import { teaching } from "./areas/learning/teaching.ts";
import { watching } from "./areas/learning/watching.ts";
import { phoneCall } from "./areas/phoneCall.ts";
import { recording } from "./areas/recording.ts";
import { records } from "./areas/records.ts";
import { roomListener } from "./areas/roomListener.ts";
import { bundles } from "./areas/support/bundles.ts";
import { failedRuns } from "./areas/support/failedRuns.ts";
import { operator } from "./areas/support/operator.ts";
import { lookUps } from "./areas/tasks/lookUps.ts";
import { popularTasks } from "./areas/tasks/popularTasks.ts";
import { receipts } from "./areas/tasks/receipts.ts";
import { routines } from "./areas/tasks/routines.ts";
import { today } from "./areas/today.ts";
import { deployment } from "./areas/updates/deployment.ts";
import { engineVersion } from "./areas/updates/engineVersion.ts";
import { programVersion } from "./areas/updates/programVersion.ts";
import { note, say, tarnel } from "./parts.ts";
import { offerSoftware } from "./software.ts";

if (tarnel) {
  void tarnel.getVersion().then((version) => say(byId("program"), `Inside Tarnel ${version}`));
  byId("settings").addEventListener("click", () => void tarnel.openSettings());
  tarnel.onTokenRequested(({ id }) => void tarnel.answerToken(id, practiceToken()));
  tarnel.onWatchtowerIncident((incident) => note(`Incident: ${String(incident.error_code)}`));
  void offerSoftware();

  showAreas({
    Today: {
      about: "The day's patients, from the practice software that is chosen above.",
      cards: [today],
    },
    Records: {
      about: "One patient's record, read on screen from whichever practice software is open.",
      cards: [records],
    },
    Tasks: {
      about: 'Jobs that the agent does while you watch; Esc stops it. Choose a software "on screen" above.',
      cards: [popularTasks, routines, lookUps, receipts],
    },
    Visit: {
      about: "What Tarnel hears in the room, and the cards that it lays over other programs.",
      cards: [roomListener, recording, phoneCall],
    },
    Ask: {
      about: "The clinician's assistant. Its model is scripted; its tools and changes are real.",
      cards: [chat, grants],
    },
    Doctor: {
      about: "The technician's help: it tests the way to the practice software, and repairs it.",
      cards: [wizard, advisor, doctorHistory],
    },
    Learning: {
      about: "What Tarnel learns from this clinic, and shares with others.",
      cards: [teaching, watching, rules, corrections, skills, recipes, fleetEvents],
    },
    Support: {
      about: "What Corvane's support can ask of this workstation, and what reaches it.",
      cards: [operator, failedRuns, bundles],
    },
    Updates: {
      about: "To try these, start with: npm start -- --installed",
      cards: [programVersion, engineVersion, deployment],
    },
  });

  // Asking for the label tells Tarnel that a page listens, so it comes after all that listen.
  void tarnel.getWatchtowerMachineLabel();
}

/** A token as the real web app's: good for an hour, and of no worth anywhere. */
function practiceToken(): string {
  const part = (value: object) => btoa(JSON.stringify(value)).replace(/=+$/, "");
  return `${part({ alg: "none" })}.${part({ sub: "practice", exp: Math.floor(Date.now() / 1000) + 3600 })}.practice`;
}
