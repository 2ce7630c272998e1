import { parseJson } from "../../../shared/json.ts";
import type { Credentials } from "../../../shared/records/adapter.ts";
import { desktop } from "../../platform/desktop.ts";

/** Logins to practice software live in the operating system's credential store and nowhere else. */
export function setCredentials(adapterId: string, creds: Credentials, profile = "default"): void {
  desktop().credentials.write(account(adapterId, profile), JSON.stringify(creds));
}

/** Null when there is no entry, or none that can be read as a login. */
export function getCredentials(adapterId: string, profile = "default"): Credentials | null {
  const secret = desktop().credentials.read(account(adapterId, profile));
  return secret ? ((parseJson(secret) ?? null) as Credentials | null) : null;
}

/** Answers whether there was an entry. */
export function deleteCredentials(adapterId: string, profile = "default"): boolean {
  return desktop().credentials.delete(account(adapterId, profile));
}

function account(adapterId: string, profile: string): string {
  return `${adapterId}:${profile}`;
}
