import type { AskReply, AskStats, UiTurn } from "../../../shared/channels/chat.ts";
import { clearAskAnythingApprovals } from "../approvals/gate.ts";
import { Chat } from "../chat/Chat.ts";
import type { AskOptions } from "./Answer.ts";
import { dismissAskUserQuestion } from "./askUser.ts";
import { forgetDetectedAdapter, resolveAdapterId } from "./chatAdapter.ts";

const NO_ADAPTER = "No PMS adapter is configured. Open Tarnel → Settings to pick an adapter, then try again.";

/** The clinician's assistant: one conversation, answered from the practice's records. */
class AskAnythingAdvisor {
  readonly #chat = new Chat();

  ask(message: string, options: AskOptions = {}): Promise<AskReply> {
    return this.#chat.ask(message, async (question) => {
      const [adapterId, { Answer }] = await Promise.all([resolveAdapterId(), import("./Answer.ts")]);
      return adapterId ? new Answer(question, adapterId, options).give() : { error: NO_ADAPTER };
    });
  }

  resetConversation(): void {
    this.#chat.reset();
    forgetDetectedAdapter();
    endWaits();
  }

  loadConversation(turns: Pick<UiTurn, "role" | "content">[]): void {
    this.#chat.load(turns);
    endWaits();
  }

  getConversation(): UiTurn[] {
    return this.#chat.getConversation();
  }

  getStats(): AskStats {
    return this.#chat.getStats();
  }
}

const advisor = new AskAnythingAdvisor();

export function getAskAnythingAdvisor(): AskAnythingAdvisor {
  return advisor;
}

function endWaits(): void {
  clearAskAnythingApprovals();
  dismissAskUserQuestion();
}
