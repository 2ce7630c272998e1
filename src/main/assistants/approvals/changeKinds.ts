// Which kind of change is asked for, by the tool that would make it and the person's own words.
import type { ChangeKind } from "../../../shared/channels/clinic/askAnything.ts";
import { oneLine } from "../../../shared/text.ts";
import { factsIn, procedureWordsIn } from "./workflowRows.ts";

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

/** "Schedule for today?" asks for no change. */
const VERB = "(?! (?:for|of|today|tomorrow)\\b|$)";

/** By what the request begins with: "clear his notes" adds none. */
const GRANTABLE = [
  rule(
    "reschedule",
    [
      "re-?schedule|re-?book|move|bump|shift|push|change (?:the )?(?:time|day)",
      // Only a message is read up to the "to". A task on screen could change what the visit is for.
      `(?:change|switch) (?:(?:the|his|her|\\S+'s) )?${VISIT} to`,
    ],
    "^",
  ),
  rule("booking", [`book|schedule${VERB}`], "^"),
  rule("note", ["note|(?:add|write|leave|make) (?:an? |the )?(?:\\w+ )?(?:notes?|comments?|remarks?)"], "^"),
  rule(
    "chart_entry",
    [`chart${VERB}`, "(?:add|attach|enter) (?:an? |the )?(?:code|procedure|condition|finding|d\\d{4})"],
    "^",
  ),
];

const POLITE = /^(?:(?:ok(?:ay)?|please|let's|(?:can|could|would) (?:you|we)|(?:I|we)(?:'d like| want| need) to) )+/i;
/** Where a request may begin anew. */
const NEXT_PART = /[,;.:!?&()\n–—]| - |\b(?:and|then|also|plus)\b/i;
/** Where it may go on to another change. */
const GOES_ON = RegExp(`${NEXT_PART.source}|\\b(?:with|after|before|(?:in|on)?to)\\b`, "i");
/** They ask for nothing by themselves. The letters are left of "p.m.", "D1110" and "Owen's". */
const SMALL_WORDS =
  "a at on in for from to an the of and with this next today tomorrow week noon time new current follow up appointment visit procedure patient provider dr chart number dob born am pm m p d s";
/** All these rules know English alone. A name begins with a capital, and is no French. */
const FRENCH =
  /(?<!\p{L})(?:(?:[cdjlmnst]|qu)['’]\p{L}|(?:les?|une?|des|et|aux?|à|en|que|qui|est|dans|pour|avec|puis|la(?= \p{Ll})|a \p{Ll}+é)(?!\p{L}))/u;
/** The web app may begin a message with the open patient, whose name anybody may have chosen: the last bracket ends it. */
const CONTEXT_LINE = /^\s*\[.*\]/s;

export interface Change {
  toolName?: string;
  workflowName?: string;
  /** The whole request as it was made: read back out of the engine's goal, a quotation mark could end it early. */
  goal?: string;
  /** The engine acts on these facts too. */
  resolved?: string;
  /** The schedule's, as the software names them. */
  dentists?: string[];
}

/**
 * Only one change with nothing beside it may be granted: "book Owen, and give him the new address" is asked about each
 * time. The workflow's name is the model's own, and the engine may follow it: it can only make a change stricter.
 */
export function classifyChangeKind(change: Change): ChangeKind {
  const { toolName = "", workflowName = "", goal = "", resolved = "" } = change;
  const ofTool = KIND_OF_TOOL.get(toolName.trim());
  if (ofTool) return ofTool;
  const confirmed = [workflowName, goal, resolved].map((text) => kindOf(text, ALWAYS_CONFIRMED)).find(Boolean);
  if (confirmed) return confirmed;

  const [request = "", ...more] = goal.replace(POLITE, "").split(GOES_ON);
  const kind = kindOf(request, GRANTABLE);
  if (!kind || FRENCH.test(goal)) return "other";
  const isNamedSo = !workflowName || kindOf(workflowName, GRANTABLE) === kind;
  const isAlone = holdsOnly([...more, resolved, withoutOrder(workflowName)], [request, ...namesIn(change)]);
  return isNamedSo && isAlone ? kind : "other";
}

/**
 * Whether a lasting grant covers the change: one of the person's messages asks for such a change, in any of its parts,
 * and what the engine is told holds their words alone, but for names and times. What the model has read somewhere may
 * begin with "Book" too.
 */
export function isAskedFor(kind: ChangeKind, messages: string[], change: Change = {}): boolean {
  const said = messages.map((message) => message.replace(CONTEXT_LINE, "")).filter((words) => !FRENCH.test(words));
  const parts = said.flatMap((words) => words.split(NEXT_PART)).map((part) => part.trim().replace(POLITE, ""));
  return (
    parts.some((part) => kindOf(part, GRANTABLE) === kind) &&
    holdsOnly([withoutOrder(change.goal)], [...said, ...namesIn(change)])
  );
}

/** What may stand beside a change and asks for nothing: who comes, to whom, when and for which procedure. */
function namesIn({ workflowName, goal, resolved, dentists = [] }: Change): string[] {
  const facts = factsIn({ userRequest: goal, resolved }).map(({ value }) => value);
  return [SMALL_WORDS, ...dentists, ...facts, ...procedureWordsIn(`${workflowName} ${goal} ${resolved}`)];
}

function holdsOnly(texts: string[], known: string[]): boolean {
  const knownWords = wordsOf(known);
  return wordsOf(texts).every((word) => knownWords.includes(word));
}

function wordsOf(texts: string[]): string[] {
  const text = texts.join(" ").normalize().toLowerCase();
  return text.match(/\p{L}+/gu) ?? [];
}

/** "Book" and "Move" say no more than the kind does. */
function withoutOrder(text = ""): string {
  const request = oneLine(text).replace(POLITE, "");
  return GRANTABLE.reduce((rest, { words }) => rest.replace(words, ""), request);
}

function kindOf(text: string, rules: ReturnType<typeof rule>[]): ChangeKind | undefined {
  return rules.find(({ words }) => words.test(oneLine(text)))?.kind;
}

function rule(kind: ChangeKind, phrases: string[], start = "\\b") {
  return { kind, words: new RegExp(`${start}(?:${phrases.join("|")})\\b`, "i") };
}
