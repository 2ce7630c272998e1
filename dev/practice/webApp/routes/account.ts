import type { ServerArea } from "./route.ts";

/** What the signed-in account may do. */
export class AccountRoutes implements ServerArea {
  stagingAnswer: unknown = { allowed: true };

  routes = {
    "GET /api/tarnel/env-switch-allowed": (request: Request) =>
      Response.json(request.headers.has("authorization") ? this.stagingAnswer : { allowed: false }),
  };
}
