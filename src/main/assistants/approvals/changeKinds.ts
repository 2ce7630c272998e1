// Which kind of change is asked for, by the tool that would make it and the person's own words.
import type { ChangeKind } from "../../../shared/channels/clinic/askAnything.ts";
import { oneLine } from "../../../shared/text.ts";
import { factsIn } from "./workflowRows.ts";

const KIND_OF_TOOL = new Map<string, ChangeKind>([
  ["append_clinical_note", "note"],
  ["reschedule_appointment", "reschedule"],
  ["send_sms_now", "message_to_patient"],
  // Its summary is the model's own.
  ["execute_pms_write", "other"],
]);

const VISIT = "(?:appointments?|appts?|visits?)";

/** By any mention of them. The first that matches holds. */
const ALWAYS_CONFIRMED = [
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
    `${VISIT}(?: \\w+){0,3} (?:as|to) broken|broken ${VISIT}`,
  ]),
];

/** By what the request begins with: "clear his notes" adds none. */
const GRANTABLE = [
  rule("reschedule", ["re-?schedule|re-?book|move|bump|shift|push|change (?:the )?(?:time|day)"], "^"),
  rule("booking", ["book|schedule"], "^"),
  rule("note", ["note|(?:add|write|leave|make) (?:an? |the )?(?:\\w+ )?(?:notes?|comments?|remarks?)"], "^"),
  rule("chart_entry", ["chart|(?:add|attach|enter) (?:an? |the )?(?:code|procedure|condition|finding|d\\d{4})"], "^"),
];

const POLITE = /^(?:(?:please|(?:can|could|would) you|(?:I|we)(?:'d like| want| need) to) )+/i;
/** Where a request may go on to another change. */
const GOES_ON = /[,;.:!?&()\n–—]| - |\b(?:and|then|also|plus|with|after|before|(?:in|on)?to)\b/i;
/** They ask for nothing by themselves. */
const SMALL_WORDS =
  "at on in for from to an the of this next today tomorrow week noon time new current appointment visit procedure patient provider chart number dob born";

interface Change {
  toolName?: string;
  workflowName?: string;
  /** The whole request as it was made: read back out of the engine's goal, a quotation mark could end it early. */
  goal?: string;
  /** The engine acts on these facts too. */
  resolved?: string;
}

/**
 * Only one change with nothing beside it may be granted: "book Owen, and give him the new address" is asked about each
 * time. The workflow's name is the model's own, and the engine may follow it: it can only make a change stricter.
 */
export function classifyChangeKind({ toolName = "", workflowName = "", goal = "", resolved = "" }: Change): ChangeKind {
  const ofTool = KIND_OF_TOOL.get(toolName.trim());
  if (ofTool) return ofTool;
  const confirmed = [workflowName, goal, resolved].map((text) => kindOf(text, ALWAYS_CONFIRMED)).find(Boolean);
  if (confirmed) return confirmed;

  const [request = "", ...more] = goal.replace(POLITE, "").split(GOES_ON);
  const facts = factsIn({ userRequest: goal, resolved }).map(({ value }) => value);
  const known = wordsOf(SMALL_WORDS, request, ...facts);
  const isAlone = wordsOf(...more, resolved).every((word) => known.includes(word));
  const kind = kindOf(request, GRANTABLE);
  const isNamedSo = !workflowName || (kindOf(workflowName, GRANTABLE) === kind && !GOES_ON.test(workflowName));
  return (isAlone && isNamedSo && kind) || "other";
}

function wordsOf(...texts: string[]): string[] {
  const text = texts.join(" ").toLowerCase();
  return text.match(/\p{L}{2,}/gu) ?? [];
}

function kindOf(text: string, rules: ReturnType<typeof rule>[]): ChangeKind | undefined {
  return rules.find(({ words }) => words.test(oneLine(text)))?.kind;
}

function rule(kind: ChangeKind, phrases: string[], start = "\\b") {
  return { kind, words: new RegExp(`${start}(?:${phrases.join("|")})\\b`, "i") };
}
