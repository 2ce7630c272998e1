import type { AskReply, AskStats, UiTurn } from "../../../../shared/channels/chat.ts";
import { Chat } from "../../chat/Chat.ts";
import type { FailureContext } from "../wizard/IntegrationOrchestrator.ts";

/** The technician's assistant: one conversation, about the wizard's last failure. */
class AIAdvisor {
  readonly #chat = new Chat();
  #context: FailureContext | null = null;

  /** A new failure begins a new conversation, except under a running question: its own retry may be what failed. */
  primeWithContext(context: FailureContext): void {
    this.#context = context;
    if (!this.#chat.isAnswering) this.#chat.reset();
  }

  ask(message: string): Promise<AskReply> {
    return this.#chat.ask(message, async (question) => {
      const { Investigation } = await import("./Investigation.ts");
      return new Investigation(question, () => this.#context).answer();
    });
  }

  /** The failure stays. */
  resetConversation(): void {
    this.#chat.reset();
  }

  getConversation(): UiTurn[] {
    return this.#chat.getConversation();
  }

  getStats(): AskStats {
    return this.#chat.getStats();
  }
}

const advisor = new AIAdvisor();

export function getAdvisor(): AIAdvisor {
  return advisor;
}
