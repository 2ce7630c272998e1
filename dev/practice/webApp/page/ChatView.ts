/*
 * Draws one chat and keeps it in step with an assistant that is passed in as three functions: ask,
 * reset and getState. The assistant's own record is what counts: turns added during a question are
 * provisional, and refresh replaces them with the recorded conversation once no question is left
 * under way. Cards live in a separate element, so a refresh leaves them standing. A count of open
 * questions decides when redrawing is allowed.
 */
import type { AskReply, AskState, UiTurn } from "../../../../src/shared/channels/chat.ts";
import type { Area } from "./Area.ts";
import { askPractice, button, element, onSubmit, say, sayingFailure } from "./parts.ts";

interface Assistant {
  title: string;
  /** Whose sample questions the practice's model plays. */
  samplesOf: string;
  ask(message: string): Promise<AskReply>;
  reset(): Promise<unknown>;
  getState(): Promise<AskState>;
}

/** A chat with one of Tarnel's assistants: its turns, the cards that wait for an answer, and what it has cost. */
export class ChatView {
  readonly status = element("p");
  /** The title, the cost and the buttons beside them. */
  readonly head: HTMLElement;
  readonly #assistant: Assistant;
  readonly #turns = element("div");
  readonly #cards = element("div");
  readonly #cost = element("span");
  /**
   * Questions sent and not yet settled. While it is above 0, opening the area does not redraw,
   * since that would wipe an answer still being written.
   */
  #underWay = 0;

  constructor(area: Area, assistant: Assistant) {
    this.#assistant = assistant;
    const section = area.section(`
      <div class="bar"><h2></h2></div>
      <form><input name="message" class="wide" aria-label="Your question" autocomplete="off" required />
        <button class="primary">Ask</button></form>
      <div class="bar samples"></div>`);
    // Relies on the markup above having exactly this order, and must run before the turns, cards
    // and status are inserted ahead of the form.
    const [head, form, samples] = section.children as unknown as [HTMLElement, HTMLFormElement, HTMLElement];
    this.head = head;
    section.className = "chat";
    this.status.role = "status";
    this.#turns.role = "log";
    this.#cost.className = "soft";
    head.firstElementChild?.append(assistant.title);
    head.append(
      this.#cost,
      button("New chat", this.status, () => this.#reset()),
    );
    form.before(this.#turns, this.#cards, this.status);

    onSubmit(form, this.status, ({ message = "" }) => {
      form.reset();
      return this.#ask(message);
    });
    area.whenOpened(() => this.#underWay === 0 && sayingFailure(this.status, () => this.refresh()));
    void askPractice<string[]>(`/practice/sample-questions?of=${assistant.samplesOf}`).then((questions) =>
      samples.append(...questions.map((question) => button(question, this.status, () => this.#ask(question)))),
    );
  }

  /** Shows the conversation as Tarnel has it. */
  async refresh(): Promise<void> {
    const { conversation, stats } = await this.#assistant.getState();
    this.#turns.replaceChildren();
    for (const { role, content, toolName, toolResultPeek } of conversation) {
      // A peek at raw JSON says little without the tool's name.
      this.addTurn(role, toolResultPeek?.replace(/^(?=[{[]|ERROR)/, `${toolName}: `) ?? content);
    }
    this.#cost.textContent = stats.available
      ? `${stats.turnsUsed} answered, $${stats.costUsd.toFixed(2)}`
      : "Not signed in";
  }

  addTurn(role: UiTurn["role"], text: string): HTMLElement {
    const turn = element("p", text);
    turn.className = role;
    this.#turns.append(turn);
    this.#turns.scrollTop = this.#turns.scrollHeight;
    return turn;
  }

  /** A card that stands until one of its answers is pressed, or the question ends. */
  addCard(title: string, content: (string | Node)[], answers: Record<string, () => unknown>): HTMLElement {
    // The handlers refer to card before it is declared, which works because they run only on a
    // press. The card goes before the answer is sent, so it can't be answered twice.
    const buttons = Object.entries(answers).map(([label, answer]) =>
      button(label, this.status, () => {
        card.remove();
        return answer();
      }),
    );
    const bar = Object.assign(element("div", ...buttons), { className: "bar" });
    const card: HTMLElement = element("article", element("h2", title), ...content, bar);
    this.#cards.append(card);
    card.scrollIntoView({ block: "nearest" });
    return card;
  }

  async #ask(message: string): Promise<void> {
    // A message sent while another is under way gets no turn of its own here; the conversation is
    // redrawn from the record after the last reply.
    if (this.#underWay === 0) this.addTurn("user", message);
    say(this.status, "Thinking…");
    this.#underWay += 1;
    // The count drops even if the call fails; otherwise later openings of the area would never
    // refresh.
    const reply = await this.#assistant.ask(message).finally(() => {
      this.#underWay -= 1;
    });
    if (this.#underWay === 0) {
      // The last reply has come, so cards still standing have nothing left to wait for.
      this.#cards.replaceChildren();
      await this.refresh();
    }
    say(this.status, "error" in reply ? reply.error : "", "error" in reply);
  }

  async #reset(): Promise<void> {
    say(this.status, "");
    await this.#assistant.reset();
    this.#cards.replaceChildren();
    await this.refresh();
  }
}
