import type { Practice, ServerArea } from "./route.ts";

/** The service that sends text messages to phones. Here they go into a list. */
export class TextMessageService implements ServerArea {
  /** The clinic's account, as the program's environment names it. */
  readonly account = {
    TWILIO_ACCOUNT_SID: "ACpractice",
    TWILIO_AUTH_TOKEN: "practice",
    TWILIO_FROM_NUMBER: "+14185550100",
  };
  readonly buildSettings;
  readonly sent: { to: string; body: string }[] = [];
  refusesNext = false;

  constructor({ origin }: Practice) {
    this.buildSettings = { textMessageOrigin: origin };
  }

  routes = {
    "GET /practice/text-messages": () => Response.json(this.sent),
    "POST /2010-04-01/Accounts/ACpractice/Messages.json": async (request: Request) => {
      const login = `Basic ${btoa(`${this.account.TWILIO_ACCOUNT_SID}:${this.account.TWILIO_AUTH_TOKEN}`)}`;
      if (request.headers.get("authorization") !== login) return new Response("Authenticate", { status: 401 });
      const { To: to, Body: body } = Object.fromEntries(new URLSearchParams(await request.text()));
      const refuses = this.refusesNext;
      this.refusesNext = false;
      if (refuses || !to || !body) return new Response("Not a valid phone number", { status: 400 });
      this.sent.push({ to, body });
      return Response.json({ sid: `SM${this.sent.length}` }, { status: 201 });
    },
  };
}
