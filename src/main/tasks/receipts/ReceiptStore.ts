/** The receipts of all runs, one file each, kept for good. */

import { readFile } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { ReceiptSummary, RunReceipt } from "../../../shared/channels/clinic/runs.ts";
import { parseJsonObject, textOr } from "../../../shared/json.ts";
import { coerceFailure } from "../../../shared/runs/failure.ts";
import { coerceLane } from "../../../shared/runs/lane.ts";
import { userDataPath } from "../../base/files/folders.ts";
import { writeWhole } from "../../base/files/wholeFile.ts";
import { compareTexts } from "../../base/texts/compareTexts.ts";
import { oneAtATime } from "../../base/time/oneAtATime.ts";
import { coerceSkillTaskSignature, isSafeScreenshot } from "./coerce.ts";

const RECEIPT_ID = /^[A-Za-z0-9_-]+$/;
/** A process may have only so many files open, and a receipt that can't be opened would be missing from the list. */
const FILES_AT_ONCE = 64;

type ReceiptFilter = Partial<Pick<RunReceipt, "job_id" | "pms_id" | "task_id" | "escalated">>;

export function getReceiptStore(): ReceiptStore {
  return new ReceiptStore(userDataPath("agenda", "receipts"));
}

/** Lists take turns, so that several at once open no more files than one. */
const inTurn = oneAtATime();

export class ReceiptStore {
  readonly #baseDir: string;

  constructor(baseDir: string) {
    this.#baseDir = baseDir;
  }

  /** Replaces a receipt of the same id. */
  async save(receipt: RunReceipt): Promise<void> {
    for (const screenshot of receipt.screenshots ?? []) {
      if (isSafeScreenshot(screenshot)) continue;
      throw new Error(
        `ReceiptStore.save: illegal screenshot path (must be relative + traversal-free; rejected absolute/UNC/drive/".."): ${screenshot}`,
      );
    }
    if (!RECEIPT_ID.test(textOr(receipt.id, ""))) throw new Error(`ReceiptStore.save: illegal id: ${receipt.id}`);
    writeWhole(join(this.#baseDir, `${receipt.id}.json`), JSON.stringify(receipt, null, 2));
  }

  async get(id: string): Promise<RunReceipt | null> {
    return RECEIPT_ID.test(id) ? this.#read(`${id}.json`) : null;
  }

  /** The newest first. */
  async list(filter: ReceiptFilter = {}): Promise<RunReceipt[]> {
    const all = await inTurn(() => this.#readAll());
    return all
      .filter((receipt) => passes(receipt, filter))
      .sort((a, b) => compareTexts(textOr(b.finished_at, ""), textOr(a.finished_at, "")));
  }

  async listSummaries(filter?: ReceiptFilter): Promise<ReceiptSummary[]> {
    return (await this.list(filter)).map(summaryOf);
  }

  async #readAll(): Promise<RunReceipt[]> {
    const names = await readdir(this.#baseDir).catch(() => []);
    const unread = names.filter((name) => name.endsWith(".json")).values();
    const receipts: RunReceipt[] = [];
    const readOn = async () => {
      for (const name of unread) {
        const receipt = await this.#read(name);
        if (receipt) receipts.push(receipt);
      }
    };
    await Promise.all(Array.from({ length: FILES_AT_ONCE }, readOn));
    return receipts;
  }

  /** The fields are as they were stored, whatever they hold. */
  #read(name: string): Promise<RunReceipt | null> {
    // For a small file the callback form is much the quicker one.
    return new Promise((resolve) => {
      readFile(join(this.#baseDir, name), "utf8", (error, text) => {
        resolve(error ? null : (parseJsonObject(text) as RunReceipt | null));
      });
    });
  }
}

function passes(receipt: RunReceipt, filter: ReceiptFilter): boolean {
  return (
    (["job_id", "pms_id", "task_id"] as const).every((field) => !filter[field] || filter[field] === receipt[field]) &&
    (filter.escalated === undefined || filter.escalated === receipt.escalated)
  );
}

function summaryOf(receipt: RunReceipt): ReceiptSummary {
  const failure = coerceFailure(receipt.failure);
  const lane = coerceLane(receipt.lane);
  return {
    id: textOr(receipt.id, ""),
    taskId: textOr(receipt.task_id, ""),
    pmsId: textOr(receipt.pms_id, ""),
    terminalOutcome: textOr(receipt.terminal_outcome, "unknown"),
    finishedAt: textOr(receipt.finished_at, ""),
    stepCount: Array.isArray(receipt.steps) ? receipt.steps.length : 0,
    escalated: receipt.escalated === true,
    ...(failure && { failure }),
    ...(lane && { lane }),
    ...("skill_task_signature" in receipt && {
      skillTaskSignature: coerceSkillTaskSignature(receipt.skill_task_signature),
    }),
  };
}
