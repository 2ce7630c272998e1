import { Session } from "./Session.ts";

const partitions = new Map<string, Session>();

/** What the program asks for as `session`. */
export const session = {
  /** Also stands for every "persist:" partition: Chromium keeps one lasting memory a profile. */
  defaultSession: new Session(true),

  fromPartition(partition: string): Session {
    if (partition === "" || partition.startsWith("persist:")) return session.defaultSession;
    let found = partitions.get(partition);
    if (!found) {
      found = new Session(false);
      partitions.set(partition, found);
    }
    return found;
  },
};
