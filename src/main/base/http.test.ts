import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, it, onTestFinished, vi } from "vitest";
import { httpRequest } from "./http.ts";

it.each([
  ["never answers", false, "TimeoutError"],
  ["stops in the middle of its body", true, "AbortError"],
])("gives up on a server that %s", async (_, begins, name) => {
  const limit = new AbortController();
  const clock = vi.spyOn(AbortSignal, "timeout").mockReturnValue(limit.signal);
  onTestFinished(() => clock.mockRestore());
  const server = createServer((_request, response) => begins && response.write("half")).listen(0, "127.0.0.1");
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, "listening");
  const asked = httpRequest(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, { timeoutMs: 200 });
  const text = asked.then((response) => response.text());
  await (begins ? asked : once(server, "request"));
  expect(clock).toHaveBeenCalledWith(200);
  limit.abort(new DOMException("Too late", "TimeoutError"));
  await expect(text).rejects.toMatchObject({ name });
});

it("reaches nothing outside this computer in a test", async () => {
  await expect(httpRequest("https://service.invalid", { timeoutMs: 5000 })).rejects.toThrow(
    "net::ERR_BLOCKED_BY_CLIENT",
  );
});
