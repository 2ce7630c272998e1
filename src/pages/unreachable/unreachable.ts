import { byId } from "../shared/page.ts";

const RETRY_EVERY_MS = 15_000;
const webApp = new URLSearchParams(location.search).get("to") ?? "";

const retry = () => location.replace(webApp);
byId("retry").addEventListener("click", retry);
setTimeout(retry, RETRY_EVERY_MS);
