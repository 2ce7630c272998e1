import { userDataPath } from "../../base/files/folders.ts";

/** A file or folder among those that the program's updates and repairs keep. */
export function appUpdatePath(...names: string[]): string {
  return userDataPath("app-update", ...names);
}
