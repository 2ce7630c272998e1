// The latch's file. It is no `jsonFile`: a damaged one must block repairs, not give way to a default that allows them.
import { readFileSync } from "node:fs";
import { parseJson } from "../../../shared/json.ts";
import { writeWhole } from "../../base/files/wholeFile.ts";
import { corruptLatch, parseLatch, type RepairLatch } from "./latch.ts";

/** Neither call throws. */
export interface LatchStore {
  read(): RepairLatch | null;
  write(latch: RepairLatch): boolean;
}

export function fileLatchStore(path: () => string): LatchStore {
  return {
    read() {
      try {
        return parseLatch(parseJson(readFileSync(path(), "utf8"))) ?? corruptLatch();
      } catch (error) {
        return (error as NodeJS.ErrnoException).code === "ENOENT" ? null : corruptLatch();
      }
    },
    write(latch) {
      try {
        writeWhole(path(), JSON.stringify(latch));
        return true;
      } catch {
        return false;
      }
    },
  };
}
