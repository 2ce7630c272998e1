// What the channels of both assistants have in common.
import { z } from "zod";

export const message = z.object({ message: z.string().min(1).max(4000) });
export const approvalId = z.string().min(1).max(128);

/** One answer in a chat with either assistant. */
export type AskReply =
  | {
      reply: string;
      costUsdThisTurn: number;
      sessionCostUsd: number;
      turnsUsed: number;
      /** What the clinician's assistant did for it. */
      steps?: AskStep[];
    }
  | { error: string; disabled?: true };

export interface AskStep {
  toolName: string;
  toolResultPeek: string;
  runId?: string;
}

export type UiTurn = Partial<AskStep> & { role: "user" | "assistant" | "tool"; content: string };

export interface AskStats {
  costUsd: number;
  turnsUsed: number;
  available: boolean;
}

export interface AskState {
  conversation: UiTurn[];
  stats: AskStats;
}

/** What a tool of an assistant wants to do, and waits for a yes. */
export interface ToolApproval {
  id: string;
  toolName: string;
  input: Record<string, unknown>;
  reason: string;
}
