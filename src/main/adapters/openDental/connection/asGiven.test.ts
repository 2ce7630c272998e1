import { afterAll, beforeAll, expect, it } from "vitest";
import { breakingWire } from "../../../../../dev/practice/database/breakingWire.ts";
import type { DatabaseLogin } from "../../../../../dev/practice/database/server.ts";
import { testPractice } from "../../../../../dev/practice/database/testPractice.ts";
import { updateAppointment } from "../booking/appointments.ts";
import { MaybeChangedError } from "./asGiven.ts";
import { type Database, openDatabase } from "./database.ts";

let login: DatabaseLogin;
let practice: Database;

beforeAll(async () => {
  login = await testPractice();
  practice = openDatabase(login);
  await practice.change("ALTER TABLE patient ENGINE = MyISAM", []);
});
afterAll(() => practice.close());

const sessionMode = () => practice.rows("SELECT @@sql_mode AS mode");

it("a read changes nothing, not even through a stored function", async () => {
  await practice.change(
    "CREATE FUNCTION wipe() RETURNS int DETERMINISTIC BEGIN UPDATE patient SET LName = ''; RETURN 1; END",
    [],
  );
  await expect(practice.runAsGiven("SELECT wipe()")).rejects.toThrow("READ ONLY transaction");
  expect(await practice.runAsGiven("SELECT LName FROM patient WHERE PatNum = 102")).toEqual([{ LName: "Whitford" }]);
  expect(await practice.change("UPDATE patient SET Preferred = 'O' WHERE PatNum = 102", [])).toBe(1);
});

it("a read that runs too long is ended on the server, and holds up no write", async () => {
  const endless = `SELECT SUM(a.PatNum + b.seq) FROM patient a, seq_1_to_99999999999 b`;
  const running = () =>
    practice.rows("SELECT ID FROM information_schema.PROCESSLIST WHERE DB = DATABASE() AND INFO LIKE 'SELECT SUM%'");
  const read = expect(practice.runAsGiven(endless)).rejects.toThrow("The database did not answer in time");
  await expect.poll(running).toHaveLength(1);
  await read;
  expect(await practice.change("UPDATE patient SET Preferred = 'Ow' WHERE PatNum = 102", [])).toBe(1);
  await expect.poll(running).toEqual([]);
});

it("an UPDATE is refused a bad value, and the connection's next user keeps their mode", async () => {
  const set = (change: string) => practice.changeAsGiven(`UPDATE patient SET ${change} WHERE PatNum = 103`);
  for (const change of ["Birthdate = 'March 5 1980'", "Birthdate = '1980-00-05'", "HmPhone = REPEAT('5', 31)"]) {
    await expect(set(change)).rejects.toMatchObject({ name: "Error", sqlState: expect.stringMatching(/^22/) });
  }
  expect(await set("HmPhone = '555'")).toEqual({ affectedRows: 1, warnings: [] });
  expect(await Promise.all([sessionMode(), sessionMode(), sessionMode()])).toEqual(Array(3).fill([{ mode: "" }]));
});

it("an UPDATE that is refused at its second row doesn't deny the first", async () => {
  const half = "UPDATE patient SET HmPhone = REPEAT('5', PatNum - 74) WHERE PatNum IN (104, 105)";
  await expect(practice.changeAsGiven(half)).rejects.toThrow(MaybeChangedError);
});

it("an INSERT tells of the values that were cut, and not of the columns left out", async () => {
  const insert = (rest: string) => practice.changeAsGiven(`INSERT INTO commlog ${rest}`);
  expect(await insert("(PatNum) VALUES (101) RETURNING CommlogNum")).toEqual({ affectedRows: 1, warnings: [] });
  expect(await insert("(PatNum, Initials) VALUES (101, 'far too long a text')")).toEqual({
    affectedRows: 1,
    warnings: ["Data truncated for column 'Initials' at row 1"],
  });
  const columns = Array.from({ length: 80 }, (_, at) => `c${at} int NOT NULL`);
  await practice.change(`CREATE TABLE wide (${columns}, Initials char(2))`, []);
  expect((await practice.changeAsGiven("INSERT INTO wide (Initials) VALUES ('long')")).warnings).toHaveLength(1);
});

it("a change that got no answer may have been made, and is not sent again", async () => {
  const overWire = async <T>(words: string, when: "before" | "after", use: (database: Database) => Promise<T>) => {
    const wire = await breakingWire(login, words, when);
    const database = openDatabase(wire.login);
    return use(database).finally(() => database.close().finally(wire.stop));
  };
  await expect(
    overWire("INSERT", "after", (database) => database.changeAsGiven("INSERT INTO patient (LName) VALUES ('Once')")),
  ).rejects.toThrow(MaybeChangedError);
  expect(await practice.rows("SELECT LName FROM patient WHERE LName = 'Once'")).toHaveLength(1);

  const move = { externalId: "214", newStartsAt: "2033-05-02T10:00" };
  expect(await overWire("UPDATE", "before", (database) => updateAppointment(database, move))).toMatchObject({
    error: expect.stringContaining("may have been moved"),
    unsure: true,
  });
  expect(await practice.rows("SELECT AptNum FROM appointment WHERE AptDateTime = '2033-05-02 10:00'")).toEqual([]);
});
