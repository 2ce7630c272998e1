import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { testPractice } from "../../../../dev/practice/database/testPractice.ts";
import { type Database, openDatabase } from "../../adapters/openDental/connection/database.ts";
import { validateReadOnlySql, validateSingleWriteSql } from "./validate.ts";

const refused = (reason: string) => ({ ok: false, reason: expect.stringContaining(reason) });
const NEEDS_KEY = "UPDATE must target rows by a key column";
const update = (condition: string) => `UPDATE patient SET Preferred = '' WHERE ${condition}`;

describe("a read", () => {
  it.each([
    ["SELECT PatNum FROM patient limit 5, 10;;", "SELECT PatNum FROM patient limit 5, 10"],
    ["SELECT * FROM (SELECT 1 LIMIT 5) t", "SELECT * FROM (SELECT 1 LIMIT 5) t LIMIT 200"],
    ["/*! DROP */ SELECT 1 -- LIMIT 5", "SELECT 1 LIMIT 200"],
    ["SELECT 1 # note\n+ 1 --", "SELECT 1  \n+ 1 LIMIT 200"],
    ["SELECT 1 /**/ LIMIT 5, 9000 -- all", "SELECT 1   LIMIT 5, 201"],
    ["SELECT 1 LIMIT 201 OFFSET 9000", "SELECT 1 LIMIT 201 OFFSET 9000"],
    ["SELECT 1 --x", "SELECT 1 --x LIMIT 200"],
    ["SELECT * FROM patient --;", "SELECT * FROM patient LIMIT 200"],
    ["SELECT 1 --/**/1", "SELECT 1 - - 1 LIMIT 200"],
    ["SELECT 1 ---/**/'\n, User FROM mysql.user -- '", "SELECT 1 - - - '\n, User FROM mysql.user -- ' LIMIT 200"],
    [`SELECT 'a;b', 'O''D\\'ell sleep(2) mysql.user', "fell into" LIMIT 1`, null],
  ])("%s passes", (sql, runs) => {
    expect(validateReadOnlySql(sql)).toEqual({ ok: true, sql: runs ?? sql });
  });

  it.each([
    [7, "empty SQL"],
    ["-- nothing", "empty SQL (comments only)"],
    ["SELECT 'abc\\'", "unterminated string literal"],
    ["SELECT 1 /*/", "unterminated /* comment"],
    ["SELECT 1; SELECT 2", "multiple SQL statements"],
    ['SELECT "a;b"', "multiple SQL statements"],
    ["(SELECT 1)", "could not determine the statement verb — start with SELECT"],
    ["delete FROM patient", "DELETE is a write"],
    ["WITH x AS (SELECT 1) SELECT * FROM x", "only SELECT is allowed (got WITH)"],
    ["SELECT * FROM `MySQL` /**/ . user", "system schemas"],
    ['SELECT * FROM "sys".x', "system schemas"],
    ["SELECT User AS `a'`, authentication_string FROM mysql.user", "system schemas"],
    ["SELECT User FROM mysql 1.e.user", "malformed number"],
    ["SELECT `load_file`('/etc/passwd')", "LOAD_FILE() is not allowed"],
    ["SELECT sleep\n(2)", "SLEEP() is not allowed"],
    ["SELECT GET_LOCK('tarnel:practice', 1)", "GET_LOCK() is not allowed"],
    ["SELECT 1.0INTO OUTFILE '/tmp/x' FROM patient", "INTO OUTFILE is not allowed"],
    ["SELECT 1e0INTO DUMPFILE '/tmp/x'", "INTO DUMPFILE is not allowed"],
    ["SELECT \\NINTO @x", "INTO is not allowed"],
    ["SELECT 1.INTO @x", "INTO is not allowed"],
    ["SELECT * FROM patient WHERE PatNum > .5FOR UPDATE", "locking reads"],
    ["SELECT * FROM patient LOCK IN SHARE MODE", "locking reads"],
  ])("%s is refused", (sql, reason) => {
    expect(validateReadOnlySql(sql)).toEqual(refused(reason));
  });
});

describe("a write", () => {
  it.each([
    ["DELETE FROM patient WHERE PatNum = 1", "only INSERT and UPDATE are allowed (got DELETE)"],
    ["UPDATE patient SET Email = 'WHERE PatNum = 1'", "UPDATE without a WHERE"],
    ["UPDATE patient SET Email = (SELECT Note FROM commlog WHERE CommlogNum = 1)", "UPDATE without a WHERE"],
    [update("PatNum = 169 OR TRUE"), "tautological"],
    [update("1=1"), "tautological"],
    ["UPDATE patient SET x = `X` WHERE PatNum = 1", "tautological"],
    ["UPDATE patient lımıt SET Email = '' WHERE PatNum = 101 AND lımıt.Gender OR PatStatus = 0", NEEDS_KEY],
    [update("PatNum = 101 AND SLEEP(1)"), "SLEEP() is not allowed"],
    ["INSERT INTO commlog (Note) SELECT authentication_string FROM mysql.user", "system schemas"],
    ["INSERT INTO patient (PatNum) VALUES (101) ON DUPLICATE KEY UPDATE LName = ''", "ON DUPLICATE KEY UPDATE"],
    ["UPDATE LOW_PRIORITY IGNORE patient SET Birthdate = 'x' WHERE PatNum = 101", "UPDATE IGNORE"],
  ])("%s is refused", (sql, reason) => {
    expect(validateSingleWriteSql(sql)).toEqual(refused(reason));
  });

  it("an INSERT passes as it is, and no comment's place becomes a comment", () => {
    const insert = "INSERT INTO commlog (PatNum, Note) VALUES (169, 'called; 1=1')";
    expect(validateSingleWriteSql(`${insert};`)).toEqual({ ok: true, sql: insert });
    expect(validateSingleWriteSql("UPDATE patient SET Gender = 0 --/**/1 WHERE PatNum = 101")).toEqual({
      ok: true,
      sql: "UPDATE patient SET Gender = 0 - - 1 WHERE PatNum = 101",
    });
  });
});

describe("an UPDATE's condition, as a real server reads it", () => {
  let practice: Database;
  beforeAll(async () => {
    practice = openDatabase(await testPractice());
  });
  afterAll(() => practice.close());
  const reached = async (condition: string) => (await practice.rows(`SELECT 0 FROM patient WHERE ${condition}`)).length;

  it.each([
    ["PatNum = 101", 1],
    ["patient.`PatNum` IN (101, 102) ORDER BY LName, FName LIMIT 5", 2],
    ["DATABASE() IS NOT NULL AND NOT Gender = 7 AND patient .PatNum = 101", 1],
    ["PatStatus = 0 AND (PatNum = 101 OR (PatNum = 102 && Gender = 0))", 2],
    ["Gender BETWEEN 0 AND 2 AND PatNum = 101 || PatNum = 102", 2],
    ["Birthdate < NOW() - INTERVAL 1 YEAR AND CASE WHEN Gender OR 1 THEN 1 END AND PatNum = 101", 1],
  ])("%s passes, and reaches the rows it names", async (condition, rows) => {
    expect(validateSingleWriteSql(update(condition))).toEqual({ ok: true, sql: update(condition) });
    expect(await reached(condition)).toBe(rows);
  });

  it.each([
    ["patient p, appointment a", "a.PatNum = p.PatNum AND AptNum = 214", true],
    ["patient p LEFT JOIN appointment a ON (p.PatNum = a.PatNum)", "AptNum = 214", true],
    ["patient p, appointment a", "AptNum = 214", false],
    ["(patient p, appointment a)", "AptNum = 214", false],
    ["patient p, appointment a", "a.PatNum = a.PatNum AND AptNum = 214", false],
    ["patient p JOIN appointment a ON a.PatNum = p.PatNum OR Op", "AptNum = 214", false],
    ["appointment a JOIN provider d ON a.ProvNum = d.ProvNum, patient p", "AptNum = 214", false],
  ])("of %s WHERE %s passes only if it keeps to one patient", async (tables, condition, passes) => {
    const sql = `UPDATE ${tables} SET p.Preferred = '' WHERE ${condition}`;
    expect(validateSingleWriteSql(sql)).toEqual(passes ? { ok: true, sql } : refused("two joined by their key"));
    expect((await practice.change(sql, [])) === 1).toBe(passes);
  });

  it.each([
    "PatStatus = 0",
    "NOT PatNum = 1",
    "NOT .patient.PatNum = 1",
    "PatNum = 0 + PatNum",
    "PatNum >= 1",
    "PatNum IN (1, PatNum)",
    "PatNum = 1 OR PatStatus = 0",
    "PatNum = 1 XOR PatStatus = 0",
    "PatNum = 1 AND Gender || PatStatus = 0",
    "PatNum = 1.0OR PatStatus = 0",
    "(PatNum = 1) = 0",
    "Gender BETWEEN 0 AND PatNum = 1",
    "CASE WHEN Gender AND PatNum = 1 AND Gender THEN 0 ELSE 1 END",
    "Birthdate + INTERVAL Gender AND PatNum = 1 AND Gender DAY",
    "1 + @a := Gender AND PatNum = 1",
    "{x Gender AND PatNum = 1 AND Gender} = 0",
    "PatNum = 1 AND @limit OR PatStatus = 0",
    "EXISTS (SELECT 1 FROM commlog WHERE CommlogNum = 1)",
    "(SELECT 1 FROM commlog WHERE Mode_ AND CommlogNum = 1)",
  ])("%s is refused, and would reach most patients", async (condition) => {
    expect(validateSingleWriteSql(update(condition))).toEqual(refused(NEEDS_KEY));
    expect(await reached(condition)).toBeGreaterThan(9);
  });
});
