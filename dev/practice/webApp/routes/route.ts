import type { BuildSettings } from "../../../../src/main/base/buildSettings.ts";
import type { DatabaseLogin } from "../../database/server.ts";

/** What the routes of every area know of the practice. */
export interface Practice {
  origin: string;
  /** The home folder of the program under trial. */
  home: string;
  /** Where the engine of the program under trial lives. */
  engineHome: string;
  /** The login that the page saves in the program, so that nobody has to type it. */
  database: DatabaseLogin | null;
  /** Which web app is live. A page knows the one that it was loaded from. */
  deploymentId: string;
}

/** By method and path, such as "GET /practice/database". A path that ends in "/*" takes all that lie below it. */
export type Routes = Record<string, (request: Request) => Response | Promise<Response>>;

/** One area's share of the server. What a test may set or read stands beside these. */
export interface ServerArea {
  routes: Routes;
  /** What the program must be told to find these routes, and to trust them. */
  buildSettings?: Partial<BuildSettings>;
}
