import { once } from "node:events";
import { connect } from "node:net";
import { createInterface } from "node:readline";
import type { PracticeDesktop } from "./PracticeDesktop.ts";

/** The practice's desktop inside a running program. */
export type RemoteDesktop = {
  [Call in keyof PracticeDesktop as PracticeDesktop[Call] extends (...args: never[]) => unknown
    ? Call
    : never]: PracticeDesktop[Call] extends (...args: infer A) => infer R ? (...args: A) => Promise<Awaited<R>> : never;
} & { hangUp(): void };

/** Answers come in the order of the calls. */
export async function connectPracticeDesktop(socket: string): Promise<RemoteDesktop> {
  const line = connect(socket);
  await once(line, "connect");
  const answers = createInterface({ input: line })[Symbol.asyncIterator]();
  return new Proxy({} as RemoteDesktop, {
    get(_, call) {
      if (call === "hangUp") return () => line.destroy();
      // Awaiting the desktop itself asks it for this.
      if (call === "then") return undefined;
      return async (...args: unknown[]) => {
        line.write(`${JSON.stringify({ call, args })}\n`);
        const { value } = await answers.next();
        if (value === undefined) throw new Error("The program has ended");
        const { answer, error } = JSON.parse(value);
        if (error !== undefined) throw new Error(error);
        return answer;
      };
    },
  });
}
