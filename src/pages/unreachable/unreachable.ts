import { byId } from "../shared/page.ts";

const RETRY_OFFLINE_MS = 15_000;
const RETRY_CRASHED_MS = 5 * 60_000;

const told = new URLSearchParams(location.search);
const crashed = told.has("crashed");
byId("offline").hidden = crashed;
byId("crashed").hidden = !crashed;

const retry = () => location.replace(told.get("to") ?? "");
byId("retry").addEventListener("click", retry);
// A try that is redirected outside leaves this page where it is.
setInterval(retry, crashed ? RETRY_CRASHED_MS : RETRY_OFFLINE_MS);
