import type { ConnectionTestResult } from "../../../../shared/records/adapter.ts";
import { messageOf } from "../../../base/log.ts";
import { getCredentials } from "../../connection/credentials.ts";
import { type OpenDentalCreds, openDentalCredsSchema } from "./credentials.ts";
import { type Database, openDatabase } from "./database.ts";
import { formatSchemaError, probeRequiredSchema, type SchemaProbe } from "./schema.ts";

/** The one connection to the practice's database. The first operation that needs it opens it from the saved login. */
export class PracticeConnection {
  #database: Promise<Database> | null = null;

  /** Callers that come while the connection opens wait for the same one. */
  ensureConnected(): Promise<Database> {
    return this.#database ?? this.#keep(openFromSavedLogin());
  }

  /** Replaces the connection; a login that fails leaves none. */
  async connect(creds: unknown): Promise<void> {
    const login = validLogin(creds);
    const earlier = this.#database;
    const opening = this.#keep(openAndProbe(login));
    await close(earlier);
    await opening;
  }

  async disconnect(): Promise<void> {
    const database = this.#database;
    this.#database = null;
    await close(database);
  }

  async probeSchema(): Promise<{ ok: true } | ({ ok: false } & SchemaProbe)> {
    if (!this.#database) throw new Error("Cannot probe schema — adapter is not connected");
    const probe = await probeRequiredSchema(await this.#database);
    return probe.missing.length === 0 ? { ok: true } : { ok: false, ...probe };
  }

  #keep(opening: Promise<Database>): Promise<Database> {
    this.#database = opening;
    opening.catch(() => {
      if (this.#database === opening) this.#database = null;
    });
    return opening;
  }
}

async function close(database: Promise<Database> | null): Promise<void> {
  await database?.then((open) => open.close()).catch(() => {});
}

async function openFromSavedLogin(): Promise<Database> {
  const creds = getCredentials("open-dental");
  if (!creds) throw new Error("No Open Dental credentials saved. Open Tarnel → File → Settings to configure.");
  return openAndProbe(validLogin(creds));
}

async function openAndProbe(login: OpenDentalCreds): Promise<Database> {
  const database = openDatabase(login);
  try {
    const probe = await probeRequiredSchema(database);
    if (probe.missing.length > 0) throw new Error(formatSchemaError(probe));
    return database;
  } catch (error) {
    await database.close().catch(() => {});
    throw error;
  }
}

function validLogin(creds: unknown): OpenDentalCreds {
  const login = openDentalCredsSchema.safeParse(creds);
  if (login.success) return login.data;
  throw new Error(
    "Invalid Open Dental credentials shape — need host (string), port (number), database, user, password",
  );
}

/** Tries a login on a connection of its own and keeps nothing. */
export async function testConnection(creds: unknown): Promise<ConnectionTestResult> {
  const login = openDentalCredsSchema.safeParse(creds);
  if (!login.success) {
    return { ok: false, error: "Invalid credentials shape (need host, port, database, user, password)" };
  }
  const started = performance.now();
  const latencyMs = () => Math.round(performance.now() - started);
  const database = openDatabase(login.data);
  try {
    const [server] = await database.rows<{ version: string }>("SELECT VERSION() AS version");
    const serverVersion = server?.version ?? "";
    const probe = await probeRequiredSchema(database);
    return probe.missing.length === 0
      ? { ok: true, latencyMs: latencyMs(), serverVersion }
      : { ok: false, latencyMs: latencyMs(), serverVersion, error: formatSchemaError(probe) };
  } catch (error) {
    return { ok: false, latencyMs: latencyMs(), error: messageOf(error) };
  } finally {
    await database.close().catch(() => {});
  }
}
