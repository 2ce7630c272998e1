import { setCredentials } from "../../adapters/connection/credentials.ts";
import { detectOpenDentalConfig } from "../../adapters/openDental/connection/freeDentalConfig.ts";
import {
  clearOpenDentalCredentials,
  getDirectDbStatus,
  saveOpenDentalCredentials,
  setDirectDbWritesAllowed,
} from "../../adapters/openDental/directDb.ts";
import { handle } from "../handle.ts";

export function handleDirectDbRequests(): void {
  handle({
    SAVE_ADAPTER_CREDENTIALS: ({ adapterId, creds }) => {
      if (adapterId === "open-dental") return saveOpenDentalCredentials(creds);
      setCredentials(adapterId, creds);
      return { ok: true };
    },
    DETECT_OPEN_DENTAL_CONFIG: () => detectOpenDentalConfig(),
    GET_DIRECT_DB_STATUS: () => getDirectDbStatus(),
    CLEAR_DIRECT_DB: () => clearOpenDentalCredentials(),
    SET_DIRECT_DB_WRITES_ALLOWED: ({ allowed }) => setDirectDbWritesAllowed(allowed),
  });
}
