// Others read these files: the engine, the maker's support, or the Tarnel that the next update brings. Whoever changes the
// form of one has to go on reading the old one, or to agree the new one with them.
import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join, relative } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { builtWith } from "../../test/support/builtWith.ts";
import { freshHome } from "../../test/support/freshHome.ts";
import { parseJson } from "../shared/json.ts";
import { installId } from "./base/installId.ts";
import { saveSettings } from "./base/settings.ts";
import { beginAgentActivity, endAgentActivity } from "./engine/gates/agentActivity.ts";
import { provisionSkillTrustRoot } from "./engine/home/trustRoot.ts";
import { writeCuaLastSeen } from "./engine/version/lastSeen.ts";
import { noteTrial } from "./fleet/recipes/trial.ts";
import { syncTeachConsentWithSettings } from "./learning/teachConsent.ts";
import { writeAcknowledgement } from "./overlay/shield/acknowledgement.ts";
import { noteSaved } from "./preferences/ledgers/adjustments.ts";
import { bumpApplied } from "./preferences/ledgers/applied.ts";
import { savePref } from "./preferences/store.ts";
import { ingestCuaReceipt } from "./tasks/receipts/ingest.ts";
import { getReceiptStore } from "./tasks/receipts/ReceiptStore.ts";
import { noteRelaunchBeforeInstall } from "./updates/installer/relaunchState.ts";
import { activate, cuaPath } from "./updates/overTheAir/activeEngine.ts";
import { writeCuaWhatsNew } from "./updates/overTheAir/whatsNew.ts";
import { writeWhatsNew } from "./updates/program/whatsNew.ts";
import { recordAttempt } from "./updates/repair/latch.ts";
import { fileLatchStore } from "./updates/repair/latchStore.ts";
import { beginSessionMarker } from "./watchtower/crashes/sessionMarker.ts";
import { beginRunJournal } from "./watchtower/journal/runJournal.ts";

/**
 * `home()` is the folder itself and `home("ack.json")` a path inside it. Everything below it is
 * compared, so a writer that leaves an additional file there fails the test too.
 */
const home = freshHome();
/**
 * The one moment at which everything is written. It appears in the files as this text, as
 * 1796133600000 where a file counts milliseconds, and as 1796133600 where it counts seconds.
 */
const NOW = "2026-12-01T14:00:00.000Z";

/** Each file with its JSON closed up. What is drawn by lot, or differs between computers, is named. */
const FILES = `
Corvane Tarnel/agenda/receipts/rcpt_ID.json {"id":"rcpt_ID","job_id":"j1","pms_id":"dentrix","task_id":"read_chart","started_at":"2026-12-01T14:00:00.000Z","finished_at":"2026-12-01T14:00:00.000Z","steps":[],"terminal_outcome":"success","escalated":false,"redacted":true,"redaction":"buckets","meta":{"started_at_source":"tarnel_fallback","finished_at_source":"tarnel_fallback"}}
Corvane Tarnel/app-update/relaunch.json {"v":1,"lane":"night","atMs":1796133600000,"window":"none","shortcuts":[]}
Corvane Tarnel/app-update/whats-new.json {"fromVersion":"1.0.0","toVersion":"1.1.0","releaseNotes":["Faster"],"downloadedAt":"2026-12-01T14:00:00.000Z","installedAt":null,"dismissed":false}
Corvane Tarnel/cua/active.json {"version":"0.3.94","engineApi":1,"sourceDir":"HOME/Corvane Tarnel/cua/versions/0.3.94","installedAt":"2026-12-01T14:00:00.000Z","sha256":"ab"}
Corvane Tarnel/cua/cua-last-seen.json {"version":"0.3.94","minTarnelVersion":"1.0.0","engineApi":1,"compatible":true,"seenAt":"2026-12-01T14:00:00.000Z"}
Corvane Tarnel/cua/cua-whats-new.json {"fromVersion":null,"toVersion":"0.3.94","notes":["Faster"],"appliedAt":"2026-12-01T14:00:00.000Z","dismissed":false}
Corvane Tarnel/fleet/override-on-trial.json {"pmsId":"dentrix","patch":{"nav_back_button_hint":"Back"},"before":null}
Corvane Tarnel/install-id.json {"installId":"ID"}
Corvane Tarnel/settings.json {"teach":{"enabled":true},"roomListener":{"enabled":false},"micGuard":{"enabled":false},"watchtower":{"telemetry":false,"diagnosticRecordings":false},"directDb":{"writesAllowed":false},"fleetSync":{"shareSkills":false},"preferredAdapter":"dentrix-cua","launchAtLogin":true,"shadowLearning":{"enabled":false},"shadowPurgeOwed":true}
Corvane Tarnel/shadow/suspend.signal 1796133600000
Corvane Tarnel/watchtower/journal-index.jsonl {"kind":"run","runId":"RUN","ts":"2026-12-01T14:00:00.000Z","adapter":"dentrix-cua","task":"read-chart","pmsId":"dentrix","lane":"cli","exitCode":1,"signal":null,"timedOut":false,"durationMs":0,"errorCode":"focus_lost","staged":true}
Corvane Tarnel/watchtower/staging/RUN/journal.json {"runId":"RUN","adapter":"dentrix-cua","task":"read-chart","pmsId":"dentrix","lane":"cli","argv":["run"],"startedAt":"2026-12-01T14:00:00.000Z","endedAt":"2026-12-01T14:00:00.000Z","durationMs":0,"exitCode":1,"signal":null,"timedOut":false,"spawnError":null,"agenticLogPath":null,"errorCode":"focus_lost","stderrBytes":0,"stderrTruncated":false,"tarnelPid":PID}
ack.json {"v":1,"nonce":"n1","protected":true,"verified":"no-shielded-window","rects":[],"rectsKind":"window","holdUntilMs":0,"at":1796133600000}
agent-adjustments.json {"r1":{"state":"unchecked","baseline":"0.3.93","checked_at":null,"consecutive_fallbacks":0,"total_fallbacks":0,"last_fallback_at":null}}
agent-preferences-applied.json {"r1":{"count":1,"last_at":"2026-12-01T14:00:00.000Z","last_receipt_id":"rcpt_1"}}
agent-preferences.json {"schema":"agent-preferences/v1","clinic_id":"c1","preferences":[{"schema":"agent-preference/v1","pref_id":"ap_c1_ID","scope":{"pms_id":"opendental","task_id":"write_note"},"text":"Be brief","source":"typed","field_key":null,"status":"active","rev":1,"created_at":"2026-12-01T14:00:00.000Z","updated_at":"2026-12-01T14:00:00.000Z","created_by":"u1","updated_by":"u1","origin_receipt_id":null}],"dirty":["ap_c1_ID"],"synced_at":null}
logs/session.json {"v":1,"pid":PID,"version":"1.0.0","startedAt":"2026-12-01T14:00:00.000Z","aliveAt":"2026-12-01T14:00:00.000Z"}
repair.json {"version":"1.0.0","attempts":1,"successes":0,"lastAttemptAt":"2026-12-01T14:00:00.000Z","awaitingVerdict":true,"gaveUp":false,"commandIds":[],"pendingCommandId":"c1"}
teach-consent.json {"version":1,"enabled":true,"granted_by":"2026-12","granted_at":"2026-12-01T14:00:00.000Z"}
trusted-signers.json {"schema":"trusted-signers/v1","signers":[{"added_at":1796133600,"key_id":"9a2db2e23f1504cd","label":"founder-omberly","public_key":"abababababababababababababababababababababababababababababababab"}]}
`;

/**
 * Calls the program's own writers, grouped by who reads their files, so that the expected text is
 * held against what they really put on disk. A new file for others needs a call here and a line in
 * `FILES`.
 */
async function writeAll(): Promise<void> {
  // The engine's.
  savePref({
    clinicId: "c1",
    pmsId: "opendental",
    taskId: "write_note",
    text: "Be brief",
    source: "typed",
    userId: "u1",
  });
  noteSaved("r1", "0.3.93");
  bumpApplied(["r1"], "rcpt_1");
  // The keys stand in the order in which the expected settings file has them. The files are
  // compared as text, so a changed order of keys would show as a difference.
  saveSettings({
    teach: { enabled: true },
    roomListener: { enabled: false },
    micGuard: { enabled: false },
    watchtower: { telemetry: false, diagnosticRecordings: false },
    directDb: { writesAllowed: false },
    fleetSync: { shareSkills: false },
    preferredAdapter: "dentrix-cua",
    launchAtLogin: true,
    shadowLearning: { enabled: false },
    shadowPurgeOwed: true,
  });
  // Has to follow `saveSettings`, because the consent file is brought in line with the teach
  // setting saved there.
  syncTeachConsentWithSettings();
  // Sets the build's trust anchors before the trust root is written from them. Two hex digits
  // repeated 32 times make the 64 digits of a 32-byte key, which the expected file shows as
  // `public_key`.
  builtWith({ skillTrustAnchors: { "founder-omberly": "ab".repeat(32), "fleet-registry": "" } });
  await provisionSkillTrustRoot();
  writeAcknowledgement(home("ack.json"), "n1");
  // Not ended here: the test does that when it is over, so the activity is still going on while
  // the files are read.
  beginAgentActivity();

  // Support's.
  const journal = beginRunJournal({
    adapter: "dentrix-cua",
    task: "read-chart",
    pmsId: "dentrix",
    lane: "cli",
    argv: ["run"],
  });
  // The clock stands still between begin and finish, which is why the expected duration is 0. The
  // run shows up twice, as a line in the index and as a journal in its own staging folder.
  journal.finish({ exitCode: 1, signal: null, errorCode: "focus_lost" });
  // The receipt comes in without a start or an end. The expected file therefore has the current
  // time for both, and its `meta` says that they are fallbacks.
  await getReceiptStore().save(
    ingestCuaReceipt({ job_id: "j1", pms_id: "dentrix", task_id: "read_chart", terminal_outcome: "success" }),
  );

  // The next Tarnel's, as are the settings above.
  installId();
  // Start and last sign of life are the same moment, as the clock doesn't move. The process id
  // differs at each run and is replaced before the comparison.
  beginSessionMarker(home("logs"), "1.0.0");
  noteRelaunchBeforeInstall("night");
  writeWhatsNew({
    fromVersion: "1.0.0",
    toVersion: "1.1.0",
    releaseNotes: ["Faster"],
    downloadedAt: NOW,
    installedAt: null,
    dismissed: false,
  });
  writeCuaWhatsNew({ fromVersion: null, toVersion: "0.3.94", notes: ["Faster"], appliedAt: NOW, dismissed: false });
  // `getCuaVersionInfo` draws on this record for the latest version and for the reason why an
  // update is held back, so its fields matter beyond this test.
  writeCuaLastSeen({ version: "0.3.94", minTarnelVersion: "1.0.0", engineApi: 1, compatible: true, seenAt: NOW });
  // Null stands for no earlier record, so counting begins with this attempt: one attempt, no
  // success, and a verdict still awaited for command "c1".
  fileLatchStore(() => home("repair.json")).write(recordAttempt(null, "1.0.0", Date.parse(NOW), "c1"));
  noteTrial({ pmsId: "dentrix", patch: { nav_back_button_hint: "Back" }, before: null });
  // `activate` is handed this folder as the staged engine, so it has to exist first. It stays
  // empty, and as only files are listed, the engine's folder adds no line of its own to the
  // result.
  mkdirSync(cuaPath("staged"), { recursive: true });
  // Of these fields the expected `active.json` has the version, the engine API and the checksum.
  // The others are there to make the manifest complete.
  const manifest = {
    schema: 1,
    version: "0.3.94",
    engineApi: 1,
    minTarnelVersion: "1.0.0",
    sha256: "ab",
    bundleUrl: "",
    signature: "",
    releasedAt: NOW,
    notes: "",
  } as const;
  // The signal belongs to a controller that nobody keeps, so this activation can't be aborted. The
  // null goes where a caller could pass something more.
  await activate(cuaPath("staged"), manifest, null, new AbortController().signal);
}

it("every file keeps the form that others know", async () => {
  // Only `Date` is faked. Timers stay real, so awaited work that depends on them can still finish.
  vi.useFakeTimers({ now: Date.parse(NOW), toFake: ["Date"] });
  // Registered before anything is written, so the activity is ended even if a writer throws or the
  // comparison fails.
  onTestFinished(endAgentActivity);
  await writeAll();
  // Compares one joined text, so a missing file, an additional one, a renamed key or another order
  // of keys all show up as a difference in lines.
  expect(filesBelow(home()).join("\n")).toBe(FILES.trim());
});

/**
 * Gives one line for each file: its path, a space and its closed-up content. Sorting comes after
 * the replacements, so neither the order of the folder listing nor an id drawn by lot can change
 * the order of the lines.
 */
function filesBelow(folder: string): string[] {
  // The recursive listing has folders in it as well, which can't be read as text and are left out.
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files
    .map(({ parentPath, name }) => {
      const path = join(parentPath, name);
      const text = readFileSync(path, "utf8");
      // Content for which `parseJson` gives undefined is kept as it is. The replacements also
      // reach into the path, so a run's folder and its `runId` both become RUN. The pid pattern
      // ignores case and so covers `tarnelPid` too: `"pid":4242` becomes `"pid":PID`. An ID is 24
      // to 36 hex digits or dashes between an underscore or quote and a quote or dot, so the 16
      // digits of `key_id` and the 64 of `public_key` stay readable and are compared.
      return `${relative(folder, path)} ${JSON.stringify(parseJson(text)) ?? text}`
        .replaceAll(folder, "HOME")
        .replace(/(?<=pid":)\d+/gi, "PID")
        .replace(/run_\w+/g, "RUN")
        .replace(/(?<=_|")[0-9a-f-]{24,36}(?=[".])/g, "ID");
    })
    .sort();
}
