import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";

/** As the feed writes it. */
export async function sha512OfFile(path: string): Promise<string> {
  const hash = createHash("sha512");
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  return hash.digest("base64");
}
