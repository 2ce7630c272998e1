// A message on the person's screen, and their reply.
import { openSnippetOverlay } from "../../overlay/side/snippet.ts";
import { type Answer, acked, type Call, done, failed, fitsBudget } from "../verb.ts";

const SNIPPET_MAX_CHARS = 1800;
const REPLY_HEAD_CHARS = 1000;
const TRUNCATION_MARK = "\n… [output truncated to fit — full text remains on the clinic PC] …\n";

export function showSnippet({ args: { snippet }, expiresAtMs, answerLater }: Call): Answer {
  if (typeof snippet !== "string" || !snippet.trim()) return failed("missing_snippet");
  const { length } = snippet;
  if (length > SNIPPET_MAX_CHARS) return failed("snippet_too_large");
  openSnippetOverlay(snippet, expiresAtMs, {
    onReply: (text) => answerLater(done(fitReplyResult(length, text))),
    onClose: () => answerLater(done({ shown: true, length })),
  });
  return acked({ shown: true, length });
}

export function fitReplyResult(snippetLength: number, text: string): Answer["result"] {
  const whole = text.replaceAll("\r\n", "\n").trim();
  const resultOf = (reply: string) => ({
    shown: true,
    length: snippetLength,
    reply,
    reply_chars: whole.length,
    reply_truncated: reply !== whole,
  });
  return [whole, ...shortenings(whole)].map(resultOf).find(fitsBudget) ?? resultOf(TRUNCATION_MARK);
}

/** The longest first. A command's output says most at its beginning and its end. */
function* shortenings(reply: string): Generator<string> {
  const head = reply.slice(0, REPLY_HEAD_CHARS);
  for (let tail = 2600; tail >= 200; tail -= 150) yield `${head}${TRUNCATION_MARK}${reply.slice(-tail)}`;
  for (let kept = 800; kept > 0; kept >>= 1) yield `${reply.slice(0, kept)}${TRUNCATION_MARK}`;
}
