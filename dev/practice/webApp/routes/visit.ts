import { playIntoMicrophone } from "../../sound/microphone.ts";
import { SOUNDS, type SoundName } from "../../sound/sounds.ts";
import type { Practice, ServerArea } from "./route.ts";

/** Lets the page choose what is heard in the treatment room. */
export function visitRoutes(practice: Practice): ServerArea {
  let playing: SoundName = "silence";
  return {
    routes: {
      "GET /practice/microphone": () => Response.json(playing),
      "POST /practice/microphone": async (request) => {
        const name = (await request.json()) as SoundName;
        if (!Object.hasOwn(SOUNDS, name)) return new Response("The practice has no such sound.", { status: 400 });
        playIntoMicrophone(practice.home, SOUNDS[name]());
        playing = name;
        return Response.json(playing);
      },
    },
  };
}
