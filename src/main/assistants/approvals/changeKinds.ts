// Which kind of change is asked for, by the tool that would make it and the person's own words.
import { isAlwaysAskKind } from "../../../shared/approvals.ts";
import type { ChangeKind } from "../../../shared/channels/clinic/askAnything.ts";
import { oneLine } from "../../../shared/text.ts";

const KIND_OF_TOOL = new Map<string, ChangeKind>([
  ["append_clinical_note", "note"],
  ["reschedule_appointment", "reschedule"],
  ["send_sms_now", "message_to_patient"],
]);

const VISIT = "(?:appointments?|appts?|visits?)";
/** "Please book Owen", but not "the schedule for Friday": nearly every request names a visit. */
const BOOK =
  "(?<=^|[,.;:!?] |\\b(?:please|and|then|to|you|we) )(?:book|schedule)(?= (?!(?:at|for|from|in|is|of|on|so|to|with)\\b))";

/** The first that matches holds, so what is always confirmed stands before what may be granted. */
const RULES = [
  rule("clinic_config", [
    "setup|preferences?|definitions?|security|fee schedules?|clinic settings?|configuration|configure|permissions?",
    "add (?:an? )?(?:new )?(?:provider|operatory|user|clinic)|user (?:account|login)s?",
  ]),
  rule("medical_alert", [
    "alerts?|allerg(?:y|ies|ic)|medications?|meds|(?:medical|med|health) history|problem list|premed(?:ication)?",
  ]),
  rule("message_to_patient", [
    "sms|texts?|e-?mail|message|messaging|reminders?|notify",
    "send (?:an? |the )?(?:confirmation|letter|form|statement)|send\\b.{0,30}\\bto (?:the )?patient",
  ]),
  rule("fee", [
    "fees?|payments?|pay|paid|charg(?:e|es|ed|ing)|adjustments?|refunds?|bill(?:ing)?|invoices?|claims?|write-?offs?",
    "balance|ledger|discounts?|co-?pay",
  ]),
  rule("break_or_delete", [
    "cancel(?:s|l?ed|l?ing)?|(?:delet|remov)(?:e|es|ed|ing)|break(?:ing)?|no-?shows?|missed",
    "unschedul(?:e|ed|ing)|cancell?ations?|deletions?",
    // A broken tooth is a reason to come.
    `brok(?:e|en) (?:[^ ,.;]+ ){0,2}${VISIT}|${VISIT}(?:(?:(?!tooth|teeth).)* (?:as|to)| is| was) broken`,
  ]),
  rule("reschedule", [
    // Who "has moved" has another address.
    "re-?schedule|re-?book|move|bump|shift|push (?:back|out|to)|change (?:the )?(?:time|date|day)",
  ]),
  rule("booking", [BOOK]),
  rule("note", ["notes?|comments?|remarks?"]),
  rule("chart_entry", [
    "chart(?:ing|ed)?|procedures?|(?:treatment|tx) plans?|conditions?|restorations?|perio(?:dontal)?",
    "attach (?:a |the )?code|d\\d{4}|odontogram|findings?",
  ]),
];

/** What no grant may carry along, as in "book Owen, and set Priya to Inactive". */
const SOMETHING_ELSE =
  /\b(?:set|mark|update|edit|merge|archived?|inactive|deceased|change (?!(?:the )?(?:time|date|day)\b(?! of birth)))/i;

interface Change {
  toolName?: string;
  workflowName?: string;
  /** The whole request as it was made: read back out of the engine's goal, a quotation mark could end it early. */
  goal?: string;
  /** The engine acts on these facts too, so no grant may cover what is always confirmed and stands only there. */
  resolved?: string;
}

/** The name is the model's own: it can make a change stricter, but never one that was granted. */
export function classifyChangeKind({ toolName = "", workflowName = "", goal = "", resolved = "" }: Change): ChangeKind {
  const ofTool = KIND_OF_TOOL.get(toolName.trim());
  if (ofTool) return ofTool;
  const ofGoal = kindOf(goal);
  const alwaysAsked = [kindOf(workflowName), ofGoal, kindOf(resolved)].find(isAlwaysAskKind);
  return alwaysAsked ?? (SOMETHING_ELSE.test(`${goal} ${resolved}`) ? "other" : ofGoal);
}

function kindOf(text: string): ChangeKind {
  const line = oneLine(text);
  return RULES.find(({ words }) => words.test(line))?.kind ?? "other";
}

function rule(kind: ChangeKind, phrases: string[]) {
  return { kind, words: new RegExp(`\\b(?:${phrases.join("|")})\\b`, "i") };
}
