import { randomBytes } from "node:crypto";
import { Signer, signableSha256 } from "../../../engine/library/signing.ts";
import type { Practice, ServerArea } from "../route.ts";
import { type FeedTrouble, PagedFeed } from "./PagedFeed.ts";

export interface SampleSkill {
  pmsId: string;
  taskId: string;
  skillJson: string;
  signableSha256: string;
}

/** What the other clinics have learned, and the rules of this clinic's other workstations. */
export class FleetService implements ServerArea {
  readonly skills = new PagedFeed<{ pms_id: string; promoted_at: string; skill_json: string }>();
  /** Of every clinic, since the practice's token names none. */
  readonly rules = new PagedFeed<object>();
  /** Every page repeats them all. */
  readonly recalled: unknown[] = [];
  readonly #practice: Pick<Practice, "engineHome">;
  readonly #signer = new Signer();

  constructor(practice: Pick<Practice, "engineHome">) {
    this.#practice = practice;
  }

  /** Signed with the fleet's key, which the engine is told to trust, or with a stranger's. */
  sampleSkill(pmsId = "opendental", taskId = "print_route_slip", { foreign = false } = {}): SampleSkill {
    this.#signer.pinIn(this.#practice.engineHome);
    const names = { task_signature: `${pmsId}::${taskId}`, pms_id: pmsId, task_id: taskId };
    const skill = { schema: "skill/v1", ...names, trust: "trusted", risk_class: "read" };
    const skillJson = JSON.stringify((foreign ? new Signer() : this.#signer).signed(skill));
    return { pmsId, taskId, skillJson, signableSha256: signableSha256(skill) };
  }

  /** Answers when. */
  promote({ pmsId, skillJson }: SampleSkill, at?: string): string {
    return this.skills.add((promoted_at) => ({ pms_id: pmsId, promoted_at, skill_json: skillJson }), at);
  }

  recall({ pmsId, taskId, signableSha256: hash }: SampleSkill): void {
    this.recalled.push({ task_signature: `${pmsId}::${taskId}`, signable_sha256: hash });
  }

  /** As another workstation of that clinic would. Answers when. */
  saveRule(clinicId: string, text: string): string {
    const pref_id = `ap_${clinicId.slice(0, 8)}_${randomBytes(12).toString("hex")}`;
    const scope = { pms_id: "opendental", task_id: "read_record" };
    return this.rules.add((at) => ({ pref_id, scope, text, rev: 1, created_at: at, updated_at: at }));
  }

  routes = {
    "GET /api/fleet/skills": (request: Request) => {
      const families = new URL(request.url).searchParams.get("pms")?.split(",");
      return this.skills.answer(
        request,
        ({ pms_id }) => families?.includes(pms_id) ?? true,
        ({ items, cursor, hasMore }) => ({ skills: items, recalled: this.recalled, feedCursor: cursor, hasMore }),
      );
    },
    "GET /api/agent/preferences": (request: Request) =>
      this.rules.answer(
        request,
        () => true,
        ({ items, ...paging }) => ({ preferences: items, ...paging }),
      ),

    "POST /practice/fleet/sample-skill": async (request: Request) => {
      const { taskId, foreign } = (await request.json()) as { taskId?: string; foreign?: boolean };
      return Response.json(this.sampleSkill("opendental", taskId, { foreign }));
    },
    "POST /practice/fleet/news": async (request: Request) => {
      const { clinicId } = (await request.json()) as { clinicId: string };
      this.promote(this.sampleSkill("opendental", "print_day_sheet"));
      this.saveRule(clinicId, "Read the allergies before the medications.");
      return Response.json(null);
    },
    "POST /practice/fleet/trouble": async (request: Request) => {
      const trouble = (await request.json()) as FeedTrouble;
      for (const feed of [this.skills, this.rules]) feed.troubles.push(trouble);
      return Response.json(null);
    },
  };
}
