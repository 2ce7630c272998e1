// Nothing changes without a person's yes: given now, for this chat, or for good on this computer.
import { randomInt } from "node:crypto";
import {
  APPROVAL_STATE_LINE,
  allowScopesFor,
  CHANGE_KIND_WHY,
  isAlwaysAskKind,
  isChangeKind,
} from "../../../shared/approvals.ts";
import type {
  ApprovalAsk,
  ApprovalDecision,
  ApprovedKind,
  ChangeKind,
} from "../../../shared/channels/clinic/askAnything.ts";
import { isJsonObject, textOr } from "../../../shared/json.ts";
import { log, messageOf } from "../../base/log.ts";

export type ApprovalDraft = Pick<ApprovalAsk, "toolName" | "input" | "reason" | "summary" | "kind" | "runId"> & {
  rows?: ApprovalAsk["rows"];
};

export type ApprovalGrant = Omit<ApprovedKind, "kind">;
export type ApprovalGate = ReturnType<typeof createApprovalGate>;

interface Services {
  store: { load(): Record<string, unknown>; save(grants: Record<string, ApprovalGrant>): void };
  publish(ask: ApprovalAsk): void;
  now?: () => number;
  makeId?: () => string;
}

export function createApprovalGate(services: Services) {
  const { store, publish, now = Date.now, makeId = () => `ask-appr-${now()}-${randomInt(1_000_000)}` } = services;
  const pending = new Map<string, { ask: ApprovalAsk; settle(approved: boolean): void }>();
  const forThisTask = new Set<ChangeKind>();

  function loadGrants(): Map<ChangeKind, ApprovalGrant> {
    try {
      return readGrants(store.load());
    } catch {
      return new Map();
    }
  }

  function remember({ kind, allowScopes }: ApprovalAsk, { scope = "once", grantedBy }: ApprovalDecision): void {
    if (!allowScopes.includes(scope)) return;
    if (scope === "task") forThisTask.add(kind);
    if (scope !== "computer") return;
    try {
      store.save(Object.fromEntries(loadGrants().set(kind, grantOf(new Date(now()).toISOString(), grantedBy))));
    } catch (error) {
      log("approvals", `the grant for ${kind} could not be saved, so it holds this once: ${messageOf(error)}`);
    }
  }

  return {
    /**
     * Whether the change may be made. Without a grant, only `decide` and `clear` end the wait. A lasting grant covers
     * only what the person has asked for.
     */
    async require(draft: ApprovalDraft, isAskedFor: boolean): Promise<boolean> {
      const ask = askFor(makeId(), draft);
      if (forThisTask.has(ask.kind) || (isAskedFor && loadGrants().has(ask.kind))) return true;
      return new Promise<boolean>((settle) => {
        pending.set(ask.id, { ask, settle });
        publish(ask);
      }).finally(() => pending.delete(ask.id));
    },

    /** Shows a change that staff make themselves. Nothing waits for it. */
    announceHandoff(draft: ApprovalDraft): ApprovalAsk {
      const ask: ApprovalAsk = { ...askFor(makeId(), draft), allowScopes: [], handoff: true };
      publish(ask);
      return ask;
    },

    /** False when nothing waits under that id: the first decision holds. */
    decide(id: string, decision: ApprovalDecision): boolean {
      const waiting = pending.get(id);
      if (!waiting) return false;
      pending.delete(id);
      const approved = decision.approved === true;
      if (approved) remember(waiting.ask, decision);
      waiting.settle(approved);
      return true;
    },

    /** Declines all that waits, and forgets what was granted for this task. */
    clear(): void {
      for (const { settle } of pending.values()) settle(false);
      pending.clear();
      forThisTask.clear();
    },

    grantedKinds(): ApprovedKind[] {
      const grants = [...loadGrants()].map(([kind, grant]) => ({ kind, ...grant }));
      return grants.sort((a, b) => a.grantedAt.localeCompare(b.grantedAt));
    },

    revoke(kind: string): boolean {
      const grants = loadGrants();
      if (!isChangeKind(kind) || !grants.delete(kind)) return false;
      store.save(Object.fromEntries(grants));
      return true;
    },

    pendingCount: () => pending.size,
    taskKinds: () => [...forThisTask],
  };
}

function askFor(id: string, { rows = [], ...draft }: ApprovalDraft): ApprovalAsk {
  return {
    id,
    ...draft,
    rows,
    stateLine: APPROVAL_STATE_LINE,
    whyLine: CHANGE_KIND_WHY[draft.kind],
    allowScopes: allowScopesFor(draft.kind),
    alwaysAsk: isAlwaysAskKind(draft.kind),
  };
}

/** Whatever the file says, a kind has no grant that no card offers. */
function readGrants(stored: Record<string, unknown>): Map<ChangeKind, ApprovalGrant> {
  const grants = new Map<ChangeKind, ApprovalGrant>();
  for (const [kind, grant] of Object.entries(stored)) {
    if (!isChangeKind(kind) || !allowScopesFor(kind).includes("computer") || !isJsonObject(grant)) continue;
    const grantedAt = textOr(grant.grantedAt, "");
    if (grantedAt) grants.set(kind, grantOf(grantedAt, grant.grantedBy));
  }
  return grants;
}

function grantOf(grantedAt: string, by: unknown): ApprovalGrant {
  const grantedBy = textOr(by, "").trim().slice(0, 120);
  return { grantedAt, ...(grantedBy && { grantedBy }) };
}
