import { randomBytes } from "node:crypto";
import { connect } from "node:net";
import { text } from "node:stream/consumers";
import { inject } from "vitest";
import type { Statements, Value } from "../../../src/main/adapters/openDental/connection/database.ts";
import { createPractice } from "./practice.ts";
import type { DatabaseLogin } from "./server.ts";

/** A fresh copy of the practice's database for one test file, on the server that the whole run shares. */
export async function testPractice(): Promise<DatabaseLogin> {
  const { login, error } = JSON.parse(await text(connect(inject("databaseDoor"), "127.0.0.1")));
  if (error) throw new Error(error);
  return createPractice(login, `practice_${randomBytes(4).toString("hex")}`);
}

/** Adds a row to the practice and answers its number. */
export function addRow(practice: Statements, table: string, row: Record<string, Value>): Promise<string> {
  const columns = Object.keys(row);
  const sql = `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => "?")})`;
  return practice.insert(sql, Object.values(row));
}
