// Statements that somebody else wrote. The server itself is told what they may not do.
import mysql, {
  type ConnectionOptions,
  type PoolConnection,
  type ResultSetHeader,
  type RowDataPacket,
} from "mysql2/promise";
import { log, messageOf } from "../../../base/log.ts";
import { answered, BrokenOffError, TOO_SLOW } from "./exchange.ts";

export interface GivenChange {
  /** The rows that were added or that matched, changed or not. */
  affectedRows: number;
  /** What the server said of values that it didn't store as they were given. */
  warnings: string[];
}

/** A change failed at a point where it, or a part of it, may stand all the same. */
export class MaybeChangedError extends Error {
  override readonly name = "MaybeChangedError";
}

const AS_GIVEN_LIMIT_MS = 10_000;
const KILL_LIMIT_MS = 5000;
const COLUMN_LEFT_OUT = 1364;
const BE_STRICT = "SET SESSION sql_mode = 'STRICT_ALL_TABLES,NO_ZERO_IN_DATE'";
/** The server keeps 64, and in a wide table the columns left out use them all up. */
const KEEP_ALL_WARNINGS = "SET SESSION max_error_count = 1024";

export async function runAsGiven(connection: PoolConnection, login: ConnectionOptions, sql: string) {
  await answered(connection.query("START TRANSACTION READ ONLY"), AS_GIVEN_LIMIT_MS).catch((error) => {
    // MySQL before 5.6 doesn't know it.
    if (error.code !== "ER_PARSE_ERROR") throw error;
  });
  const read = connection.query<RowDataPacket[]>({ sql, bigNumberStrings: false });
  const [rows, columns] = await inTime(connection, login, read);
  await answered(connection.query("ROLLBACK"), AS_GIVEN_LIMIT_MS);
  const names = columns.map(({ name }) => name);
  const twice = names.find((name, at) => names.indexOf(name) < at);
  if (twice !== undefined) throw new Error(`two columns are named ${twice} — give each a name of its own with AS`);
  return rows;
}

/**
 * An UPDATE runs in strict mode. An INSERT can't: it would be refused for the columns that only Open Dental knows how to
 * fill. A failure ends the connection, so the mode never reaches its next user.
 */
export async function changeAsGiven(
  connection: PoolConnection,
  login: ConnectionOptions,
  sql: string,
): Promise<GivenChange> {
  const send = async <Result extends RowDataPacket[] | ResultSetHeader>(statement: string) =>
    (await answered(connection.query<Result>(statement), AS_GIVEN_LIMIT_MS))[0];
  await send(/^\s*INSERT\b/i.test(sql) ? KEEP_ALL_WARNINGS : BE_STRICT);
  await send("START TRANSACTION");
  try {
    const [result] = await inTime(connection, login, connection.query<ResultSetHeader | RowDataPacket[]>(sql));
    const warnings = await send<RowDataPacket[]>("SHOW WARNINGS");
    await send("COMMIT");
    await send("SET SESSION sql_mode = ''").catch(() => connection.destroy());
    return {
      // With RETURNING the rows themselves come back.
      affectedRows: Array.isArray(result) ? result.length : result.affectedRows,
      warnings: warnings.filter(({ Code }) => Code !== COLUMN_LEFT_OUT).map(({ Message }) => Message),
    };
  } catch (error) {
    // A table without transactions keeps the rows before the refused one, and the server warns of that.
    const undone = error instanceof BrokenOffError ? null : await send<ResultSetHeader>("ROLLBACK").catch(() => null);
    throw undone?.warningStatus === 0 ? error : new MaybeChangedError(messageOf(error), { cause: error });
  }
}

/** Hanging up doesn't end a statement: it would run on, and its table lock hold up the clinic's writes. */
async function inTime<T>(connection: PoolConnection, login: ConnectionOptions, statement: Promise<T>): Promise<T> {
  try {
    return await answered(statement, AS_GIVEN_LIMIT_MS);
  } catch (error) {
    if (messageOf(error) === TOO_SLOW) await killQuery(login, connection.threadId);
    throw error;
  }
}

/** On a connection of its own, since all of the pool's may be waiting for that very lock. */
async function killQuery(login: ConnectionOptions, threadId: number): Promise<void> {
  try {
    const other = await mysql.createConnection(login);
    await answered(other.query("KILL QUERY ?", [threadId]), KILL_LIMIT_MS).finally(() => other.destroy());
  } catch (error) {
    log("direct-db", `a statement that took too long could not be ended: ${messageOf(error)}`);
  }
}
