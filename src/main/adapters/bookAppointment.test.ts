import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { testPractice } from "../../../dev/practice/database/testPractice.ts";
import type { BookingRequest } from "../../shared/writes.ts";
import { bookAppointment, clockTime } from "./bookAppointment.ts";
import { ClipboardAdapter } from "./ClipboardAdapter.ts";
import { deleteCredentials, setCredentials } from "./credentials.ts";
import { adapterRegistry, openDental } from "./registry.ts";

vi.mock("electron", () => ({}));

const onScreen = vi.fn(async () => ({ success: true, detail: "Booked on screen." }));
const screen = Object.assign(new ClipboardAdapter(), { bookAppointment: onScreen });
Object.assign(screen.descriptor, { id: "open-dental-cua" });
adapterRegistry.register(screen);

const request: BookingRequest = {
  adapterId: "open-dental-cua",
  patientId: "",
  patientName: " Priya  Raman ",
  dob: "1991-07-25",
  date: "2033-05-02",
  time: "2:30 pm",
  provider: "Arjun Sen",
};

beforeAll(async () => setCredentials("open-dental", await testPractice()));
beforeEach(() => onScreen.mockClear());
afterAll(() => openDental.disconnect());

it("a booking goes into the database where it is clear", async () => {
  const booked = await bookAppointment(request);
  expect(booked).toEqual({
    success: true,
    detail: `Booked directly in Open Dental (AptNum ${booked.apptId}).`,
    apptId: expect.stringMatching(/^\d+$/),
  });
  const [appointment] = await openDental.listAppointmentsRange({ fromDate: "2033-05-02", toDate: "2033-05-02" });
  expect(appointment).toMatchObject({
    externalId: booked.apptId,
    patientExternalId: "103",
    startsAt: new Date("2033-05-02T14:30:00").toISOString(),
    providerExternalId: "2",
  });
  expect(onScreen).not.toHaveBeenCalled();
});

it.each([
  ["a name of one word", { patientName: "Priya" }],
  ["a time nobody can read", { time: "after lunch" }],
  ["a provider nobody knows", { provider: "Dr. Nobody" }],
])("%s is left to the screen", async (_, change) => {
  expect(await bookAppointment({ ...request, ...change })).toEqual({ success: true, detail: "Booked on screen." });
  const { adapterId: _id, dob: _dob, ...passedOn } = { ...request, ...change };
  expect(onScreen).toHaveBeenCalledExactlyOnceWith(passedOn);
});

it("without a database every booking is left to the screen", async () => {
  await openDental.disconnect();
  deleteCredentials("open-dental");
  expect((await bookAppointment(request)).detail).toBe("Booked on screen.");
  expect(await bookAppointment({ ...request, adapterId: "clipboard" })).toEqual({
    success: false,
    detail: "clipboard does not support CUA booking.",
  });
});

it.each([
  ["9", "09:00"],
  ["14:30", "14:30"],
  ["2:30 PM", "14:30"],
  ["12am", "00:00"],
  ["12 p", "12:00"],
  ["13 pm", null],
  ["24:00", null],
  ["9:75", null],
  ["noon", null],
])("%s is %s on the clinic's clock", (said, time) => {
  expect(clockTime(said)).toBe(time);
});
