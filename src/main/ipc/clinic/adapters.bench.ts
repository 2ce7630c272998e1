import mysql, { type Pool, type PoolConnection } from "mysql2/promise";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { testPractice } from "../../../../dev/practice/database/testPractice.ts";
import { atMostTimes, inTurns, timed } from "../../../../test/cost/limits.ts";
import { setCredentials } from "../../adapters/connection/credentials.ts";
import { openDental } from "../../adapters/registry.ts";
import { handleAdapterRequests } from "./adapters.ts";

type Handler = (event: unknown, payload: unknown) => Promise<unknown[]>;

const handlers = vi.hoisted(() => new Map<string, Handler>());
vi.mock("electron", () => ({
  ipcMain: { handle: (channel: string, handler: Handler) => handlers.set(channel, handler) },
  BrowserWindow: { getAllWindows: () => [] },
  app: { isPackaged: false },
}));

const webAppPage = { senderFrame: { url: "http://localhost/" }, sender: {} };
let bare: Pool;

beforeAll(async () => {
  const login = await testPractice();
  setCredentials("open-dental", login);
  handleAdapterRequests();
  bare = mysql.createPool(login);
  await fillLargePractice(await bare.getConnection());
});
afterAll(async () => {
  await openDental.disconnect();
  await bare.end();
});

/** 20,000 patients and 200,000 appointments, sixty of them today. */
async function fillLargePractice(practice: PoolConnection): Promise<void> {
  await practice.query("SET SESSION sql_mode = ''");
  await practice.query("DELETE FROM appointment");
  await practice.query(`INSERT INTO patient (PatNum, FName, LName, Birthdate, WirelessPhone, Email, Guarantor, PriProv)
    SELECT 1000 + seq, CONCAT('Given', seq MOD 900), CONCAT('Family', seq MOD 7000), '1940-01-01' + INTERVAL seq DAY,
      CONCAT('(418) 555-', seq), CONCAT('patient', seq, '@example.com'), 1000 + seq, 1 FROM seq_1_to_19988`);
  await practice.query(`INSERT INTO appointment (PatNum, AptDateTime, AptStatus, ProvNum, ProvHyg, Op, Pattern, Note)
    SELECT 1000 + seq MOD 19988, CURDATE() - INTERVAL seq DIV 60 DAY + INTERVAL 8 * 60 + seq MOD 60 * 10 MINUTE,
      IF(seq < 60, 1, 2), 1 + seq MOD 2, 3, 1 + seq MOD 3, 'XXXXXX', CONCAT('Visit ', seq) FROM seq_0_to_199999`);
  await practice.query("ANALYZE TABLE patient, appointment");
  practice.release();
}

const APPOINTMENTS = `SELECT a.AptNum, a.PatNum, a.AptDateTime, a.AptStatus, a.ProvNum, a.Note, a.Pattern, a.Op, a.ProvHyg,
    a.IsHygiene, p.FName, p.LName, pr.FName AS pf, pr.LName AS pl, pr.Abbr AS pa, h.FName AS hf, h.LName AS hl,
    h.Abbr AS ha, o.OpName, o.Abbrev
  FROM appointment a LEFT JOIN patient p ON p.PatNum = a.PatNum LEFT JOIN provider pr ON pr.ProvNum = a.ProvNum
  LEFT JOIN provider h ON h.ProvNum = a.ProvHyg LEFT JOIN operatory o ON o.OperatoryNum = a.Op
  WHERE a.AptDateTime >= CURDATE() AND a.AptDateTime < CURDATE() + INTERVAL 1 DAY ORDER BY a.AptDateTime`;

test.for([
  {
    request: "listPatients",
    rows: 20_000,
    rounds: 31,
    sql: `SELECT PatNum, FName, LName, MiddleI, Preferred, Birthdate, Gender, Email, HmPhone, WkPhone, WirelessPhone,
      PatStatus FROM patient ORDER BY PatNum`,
  },
  { request: "listAppointmentsToday", rows: 60, rounds: 2001, sql: APPOINTMENTS },
  {
    request: "searchPatients",
    rows: 25,
    rounds: 51,
    payload: { query: "ily69" },
    sql: `SELECT PatNum, FName, LName, Birthdate FROM patient WHERE LName LIKE '%ily69%' OR FName LIKE '%ily69%'
      OR CONCAT(FName, ' ', LName) LIKE '%ily69%' ORDER BY LName, FName LIMIT 25`,
  },
])(
  "$request costs at most 1.5 times its bare query",
  { timeout: 60_000 },
  async ({ request, rows, rounds, sql, payload }) => {
    const handler = handlers.get(`tarnel:adapter:${request}`);
    const ask = async () => {
      expect(await handler?.(webAppPage, { adapterId: "open-dental", ...payload })).toHaveLength(rows);
    };
    const query = async () => {
      expect((await bare.query(sql))[0]).toHaveLength(rows);
    };
    atMostTimes(`${request} / bare query`, await inTurns(rounds, timed(ask), timed(query)), "ms", 1.5);
  },
);
