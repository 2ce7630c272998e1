import type { Page } from "playwright-core";
import { expect } from "vitest";
import { tarnelMachineLabel } from "../../src/main/watchtower/incidents/incident.ts";
import type { WatchtowerCommandResult, WatchtowerCommandVerb } from "../../src/shared/channels/upkeep/watchtower.ts";
import type { Program } from "../program.ts";

let commands = 0;

/** The maker's operator, who reaches one program through the web app's page. */
export class Operator {
  readonly #program: Program;
  readonly #page: Page;

  constructor(program: Program, page: Page) {
    this.#program = program;
    this.#page = page;
  }

  /** `more` is laid over the command itself. */
  send(verb: WatchtowerCommandVerb, args: object = {}, more = {}): Promise<WatchtowerCommandResult> {
    commands += 1;
    const addressed = JSON.stringify({ target_machine: tarnelMachineLabel(), ...args });
    const command = { $id: `c${commands}`, verb, args: addressed, ...more };
    return this.#page.evaluate((sent) => window.corvaneTarnel.watchtowerCommand(sent), command);
  }

  /** What follows an "acked", as the operator's section shows it. */
  async laterResult({ commandId }: WatchtowerCommandResult) {
    const shown = () =>
      this.#page.evaluate((id) => {
        const rows = [...document.querySelectorAll<HTMLTableRowElement>("#command-results tbody tr")];
        const row = rows.find(({ cells }) => cells[0]?.textContent === id && cells[1]?.textContent !== "acked");
        return row?.cells[2]?.textContent;
      }, commandId);
    return JSON.parse(await this.#program.until(`the later result of ${commandId}`, shown));
  }

  /** Asks for a bundle, and opens the one that the page uploads then. */
  async fetchFiles(verb: "pull_bundle" | "collect_journal", args: object): Promise<Record<string, string>> {
    const { support } = this.#program.webApp;
    support.uploads.clear();
    const { state, result } = await this.send(verb, args);
    expect(state, JSON.stringify(result)).toBe("done");
    const sealed = await this.#program.until("the upload", async () => support.uploads.get(String(result.file_name)));
    expect(sealed).toHaveLength(Number(result.size));
    return Object.fromEntries(support.open(sealed).map(({ name, bytes }) => [name, String(bytes)]));
  }
}
