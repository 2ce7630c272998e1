import { z } from "zod";
import { buildSettings } from "../base/buildSettings.ts";
import { httpRequest } from "../base/http.ts";
import { messageOf } from "../base/log.ts";

/** `unsure`: the request got no answer, and the text may be on its way all the same. */
export type SmsSendResult = { ok: true; messageSid?: string } | { ok: false; error: string; unsure?: true };

const MAX_CHARACTERS = 1600;
const SEND_TIMEOUT_MS = 20_000;
const acceptedMessage = z.object({ sid: z.string() });

export function isTwilioConfigured(): boolean {
  return account() !== null;
}

/** Sends one text message to a phone. Never throws. */
export async function sendSms({ to, body }: { to: string; body: string }): Promise<SmsSendResult> {
  const sender = account();
  if (!sender) {
    const missing = "Set TWILIO_ACCOUNT_SID, TWILIO_AUTH_TOKEN, and TWILIO_FROM_NUMBER in the environment";
    return { ok: false, error: `Twilio is not configured. ${missing} and restart Tarnel to enable SMS.` };
  }
  if (!to || !body) return { ok: false, error: "Both `to` and `body` are required" };
  if (body.length > MAX_CHARACTERS) return { ok: false, error: "SMS body exceeds 1600 characters" };
  try {
    const response = await httpRequest(
      `${buildSettings.textMessageOrigin}/2010-04-01/Accounts/${encodeURIComponent(sender.sid)}/Messages.json`,
      {
        method: "POST",
        headers: { authorization: `Basic ${Buffer.from(`${sender.sid}:${sender.token}`).toString("base64")}` },
        body: new URLSearchParams({ To: to, From: sender.from, Body: body }),
        timeoutMs: SEND_TIMEOUT_MS,
      },
    );
    if (response.ok) return { ok: true, ...(await sentMessage(response)) };
    return { ok: false, error: `Twilio ${response.status}: ${(await response.text()).slice(0, 300)}` };
  } catch (error) {
    return { ok: false, error: `Twilio request failed: ${messageOf(error)}`, unsure: true };
  }
}

function account(): { sid: string; token: string; from: string } | null {
  const { TWILIO_ACCOUNT_SID: sid, TWILIO_AUTH_TOKEN: token, TWILIO_FROM_NUMBER: from } = process.env;
  return sid && token && from ? { sid, token, from } : null;
}

/** The message was taken, whether or not the answer can be read. */
async function sentMessage(response: Response): Promise<{ messageSid?: string }> {
  try {
    return { messageSid: acceptedMessage.parse(await response.json()).sid };
  } catch {
    return {};
  }
}
