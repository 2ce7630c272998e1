// Every room at once, in a packaged Tarnel. The scenes stand in `Clinic.ts`, what is looked for afterwards in `traces.ts`.
import { test, vi } from "vitest";
import { PATIENCE_MS } from "../patience.ts";
import { Clinic } from "./Clinic.ts";

// The visit is heard in real time, and every wait on the way has a limit of its own.
vi.setConfig({ testTimeout: 20 * PATIENCE_MS });

async function morning(clinic: Clinic): Promise<void> {
  await clinic.opens();
  await clinic.theScheduleIsSynced();
  await clinic.aLongVisitIsHeardAndRecorded();
  await clinic.anUpdateIsStagedAndWaitsForItsEnd();
  await clinic.theAssistantAnswersAndMovesAnAppointment();
  await clinic.aNoteFailsIsCorrectedAndIsWritten();
}

test.concurrent("a day in the clinic", async ({ onTestFailed }) => {
  await using clinic = new Clinic();
  onTestFailed(() => void process.stderr.write(clinic.said));
  await morning(clinic);
  await clinic.aCallComesInDuringARun();
  await clinic.theRunAndTheCallEnd();
  await clinic.anOperatorPingsAndPullsTheFailedRun();
  await clinic.theVisitEnds();
  await clinic.nothingIsLeftOver();
  await clinic.theUpdateIsInstalled();
  await clinic.nothingIsLeftOver();
  await clinic.closes();
  clinic.noPatientIsNamed();
});

test.concurrent("the same day, with a kill in its middle", async ({ onTestFailed }) => {
  await using clinic = new Clinic();
  onTestFailed(() => void process.stderr.write(clinic.said));
  await morning(clinic);
  await clinic.aCallComesInDuringARun();
  await clinic.tarnelIsKilledAndStartedAgain();
  await clinic.nothingIsLeftOver();
  await clinic.anOperatorPingsAndPullsTheFailedRun();
  await clinic.theUpdateIsAskedForAgain();
  await clinic.theUpdateIsInstalled();
  await clinic.nothingIsLeftOver();
  await clinic.closes();
  clinic.noPatientIsNamed();
});
