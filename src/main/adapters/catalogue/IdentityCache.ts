import type { PatientIdentity } from "../../../shared/records/record.ts";
import { oneLine } from "../../../shared/text.ts";

/** Whom a record read is about, as far as that is known before it begins. */
export interface AskedPatient {
  identity: PatientIdentity;
  source: "none" | "cache-id" | "cache-name";
  /** What the engine is told to look for. */
  params: { patient: string; patientId?: string };
}

interface NameEntry {
  latest: PatientIdentity;
  /** All that were ever seen under this name. */
  ids: Set<string>;
  birthDates: Set<string>;
}

/** The patients who were looked up, by their id and by their name. A name that two people bear finds neither. */
export class IdentityCache {
  readonly #byId = new Map<string, PatientIdentity>();
  readonly #byName = new Map<string, NameEntry>();

  add(identity: PatientIdentity): void {
    const id = pmsIdOf(identity);
    const birthDate = identity.demographics?.dateOfBirth;
    const name = foldName(identity.displayName);
    const { ids, birthDates } = this.#byName.get(name) ?? { ids: new Set<string>(), birthDates: new Set<string>() };
    if (id) this.#byId.set(id, identity);
    if (id) ids.add(id);
    if (birthDate) birthDates.add(birthDate);
    this.#byName.set(name, { latest: identity, ids, birthDates });
  }

  /** Whoever isn't known is asked for by that very text, as a name. */
  ask(idOrName: string): AskedPatient {
    const key = idOrName.trim();
    const identity = this.#byId.get(key) ?? this.#onlyOneNamed(key);
    if (!identity) {
      return { identity: { tier: "name-only", keys: [], displayName: key }, source: "none", params: { patient: key } };
    }
    const patientId = pmsIdOf(identity);
    const params = { patient: identity.displayName, ...(patientId && { patientId }) };
    return { identity, source: patientId === key ? "cache-id" : "cache-name", params };
  }

  #onlyOneNamed(name: string): PatientIdentity | undefined {
    const entry = this.#byName.get(foldName(name));
    return entry && entry.ids.size <= 1 && entry.birthDates.size <= 1 ? entry.latest : undefined;
  }
}

function pmsIdOf({ keys }: PatientIdentity): string | undefined {
  return keys.find(({ kind }) => kind === "pms-id")?.value;
}

/** Accents count: "Rene" and "René" may be two people. */
function foldName(name: string): string {
  return oneLine(name.normalize("NFKD").toLowerCase());
}
