import { getCuaVersionInfo } from "../engine/version/versionInfo.ts";
import { handle } from "./handle.ts";

export function handleUpdateRequests(): void {
  handle({ GET_CUA_VERSION: () => getCuaVersionInfo() });
}
