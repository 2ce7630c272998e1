import { type Recorder, type RecorderOrder, tellRecorder } from "../../engine/traces/recording.ts";
import type { Practice, ServerArea } from "./route.ts";

/** Lets the page make a recorder go wrong. */
export function learningRoutes(practice: Practice): ServerArea {
  return {
    routes: {
      "POST /practice/recorder": async (request) => {
        const { recorder, order } = (await request.json()) as { recorder: Recorder; order: RecorderOrder };
        tellRecorder(practice.engineHome, recorder === "demo" ? "demo" : "shadow", order);
        return Response.json(order);
      },
    },
  };
}
