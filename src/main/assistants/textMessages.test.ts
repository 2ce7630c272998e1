import { net } from "electron";
import { afterEach, expect, it, vi } from "vitest";
import { sendSms } from "./textMessages.ts";

const message = { to: "+14185550112", body: "See you at 9:00. ".repeat(90) };

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

function configure(): void {
  vi.stubEnv("TWILIO_ACCOUNT_SID", "AC1");
  vi.stubEnv("TWILIO_AUTH_TOKEN", "secret");
  vi.stubEnv("TWILIO_FROM_NUMBER", "+14185550100");
}

it("posts the message as the service expects it", async () => {
  configure();
  const send = vi.spyOn(net, "fetch").mockResolvedValue(Response.json({ sid: "SM9" }, { status: 201 }));
  expect(await sendSms(message)).toEqual({ ok: true, messageSid: "SM9" });
  const [address, request] = send.mock.calls[0] ?? [];
  expect(address).toBe("https://api.twilio.com/2010-04-01/Accounts/AC1/Messages.json");
  expect(Object.fromEntries(new URLSearchParams(String(request?.body)))).toEqual({
    To: message.to,
    From: "+14185550100",
    Body: message.body,
  });
  expect(new Headers(request?.headers).get("authorization")).toBe(`Basic ${btoa("AC1:secret")}`);
});

it.each([
  [
    "a number that the service refuses",
    async () => new Response("x".repeat(400), { status: 400 }),
    `Twilio 400: ${"x".repeat(300)}`,
  ],
  ["no network", async () => Promise.reject(new Error("offline")), "Twilio request failed: offline"],
])("says why it failed: %s", async (_, answer, error) => {
  configure();
  vi.spyOn(net, "fetch").mockImplementation(answer);
  expect(await sendSms(message)).toMatchObject({ ok: false, error });
});

it("sends nothing without an account, a number or a fitting text", async () => {
  expect(await sendSms(message)).toMatchObject({ error: expect.stringMatching(/^Twilio is not configured/) });
  configure();
  expect(await sendSms({ to: "", body: "x" })).toMatchObject({ error: "Both `to` and `body` are required" });
  expect(await sendSms({ ...message, body: "x".repeat(1601) })).toMatchObject({
    error: "SMS body exceeds 1600 characters",
  });
});
