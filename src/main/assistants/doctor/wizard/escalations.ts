// What the wizard tells the technician when it can't go on.
import type { ConnectionOutcome, DoctorState, SmokeTestResult } from "../../../../shared/channels/upkeep/doctor.ts";

export type Escalation = Extract<DoctorState, { kind: "escalated" }>;

const NO_DETAIL = "No additional detail.";

/** The first that matches holds. */
const CONNECTION_FAILURES: [inDetail: RegExp, ...nextSteps: string[]][] = [
  [
    /econnrefused|connection refused|3306|1433/i,
    "Confirm the PMS's database service is running on this machine",
    "Check Windows Firewall isn't blocking the database port",
    "Verify the host/port in Tarnel Settings → PMS credentials",
  ],
  [
    /access denied|er_access|authentication/i,
    "Double-check the username + password in Tarnel Settings",
    "Confirm the user has SELECT permission on the PMS database",
    "If using Windows authentication, run Tarnel as the same user",
  ],
  [
    /missing driver|im002|odbc/i,
    "Install the PMS vendor's ODBC driver (Sybase / SQL Server Native Client)",
    "Restart Tarnel after the driver install completes",
  ],
  [
    /not running|isn'?t running/i,
    "Open the PMS application and log in to the clinic database",
    "Re-run the wizard from detection",
  ],
  [
    /python|cua/i,
    "Confirm the corvane-cua Python install is present alongside Tarnel",
    "On dev installs, check the CORVANE_CUA_HOME environment variable",
  ],
];

export function nothingDetected(unsupported: string[]): Escalation {
  if (unsupported.length === 0) {
    return {
      kind: "escalated",
      lastStep: "detecting",
      headline: "No PMS detected on this machine",
      detail:
        "We probed for Open Dental, Dentrix, and other supported PMSs but couldn't find any running. Make sure the PMS is open and logged in to a clinic database, then start the wizard again.",
      nextSteps: [
        "Launch the PMS (Open Dental / Dentrix / …)",
        "Log in to the clinic's database in the PMS",
        "Click 'Re-run detection' below",
      ],
    };
  }
  const list = unsupported.join(", ");
  return {
    kind: "escalated",
    lastStep: "detecting",
    headline: "No supported PMS detected on this machine",
    detail: `We found ${list} running, but Corvane doesn't support ${unsupported.length > 1 ? "them" : "it"} yet. Corvane's charting and note-taking still work on their own — PMS import lights up once support is added.`,
    nextSteps: [
      "If this clinic ALSO runs a supported PMS (Open Dental / Dentrix / …), open it and re-run detection",
      `Otherwise report "${list}" to Corvane so it can be prioritized`,
    ],
  };
}

export function connectionFailed({ headline, detail }: ConnectionOutcome): Escalation {
  const nextSteps = nextStepsForConnectionFailure(detail ?? "");
  return { kind: "escalated", lastStep: "connecting", headline, detail: detail || NO_DETAIL, nextSteps };
}

export function smokeTestFailed({ headline, detail }: SmokeTestResult): Escalation {
  return {
    kind: "escalated",
    lastStep: "smokeTesting",
    headline,
    detail: detail || NO_DETAIL,
    nextSteps: [
      "Confirm the PMS is open and on a clinic database (not the login screen)",
      "Re-run the wizard from detection",
      "If the same error recurs, capture a screenshot and send to support",
    ],
  };
}

export function nextStepsForConnectionFailure(detail: string): string[] {
  for (const [inDetail, ...nextSteps] of CONNECTION_FAILURES) if (inDetail.test(detail)) return nextSteps;
  return [
    "Re-run the connection test in a moment — transient errors sometimes resolve themselves",
    "If the error persists, capture the detail text and send to Corvane support",
  ];
}
