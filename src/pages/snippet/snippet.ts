import { reportHover, startDrag } from "../shared/cardPointer.ts";
import { setText } from "../shared/dom.ts";
import { byId } from "../shared/page.ts";
import { tarnel, tell } from "../shared/tarnel.ts";

const COPIED_MS = 1600;

const card = byId("card");
const snippet = byId("snippet");
const reply = byId<HTMLTextAreaElement>("reply");
const paste = byId<HTMLButtonElement>("paste");
const send = byId<HTMLButtonElement>("send");
const copy = byId<HTMLButtonElement>("copy");

/** Of the snippet that is shown. An answer that comes for an earlier one finds its own record, and changes nothing. */
let command = { sent: false };
let copiedTimer: ReturnType<typeof setTimeout> | undefined;

reportHover(card);
card.addEventListener("pointerdown", (event) => startDrag(card, event, "button, .snippet-wrap, .reply"));

tarnel.onShowSnippet?.((shown) => {
  command = { sent: false };
  setText(snippet, shown.snippet);
  snippet.scrollTop = 0;
  reply.value = "";
  giveKeyboardBack();
  paintCopied(false);
  paintReply();
});

copy.addEventListener("click", () => {
  tell(tarnel.copySnippet?.());
  paintCopied(true);
});
byId("dismiss").addEventListener("click", () => tell(tarnel.dismissSnippet?.()));
paste.addEventListener("click", () => tell(pasteResult()));
send.addEventListener("click", () => tell(sendReply().finally(paintReply)));

reply.addEventListener("input", paintReply);
reply.addEventListener("pointerdown", () => {
  if (command.sent) return;
  tell(tarnel.focusSnippetReply?.(true));
  setTimeout(() => reply.focus());
});
window.addEventListener("blur", giveKeyboardBack);

async function pasteResult(): Promise<void> {
  const asked = command;
  const answer = await tarnel.pasteSnippetReply?.();
  if (asked !== command || command.sent || !answer?.text.trim()) return;
  reply.value = answer.text;
  paintReply();
}

async function sendReply(): Promise<void> {
  const asked = command;
  send.disabled = true;
  const answer = await tarnel.sendSnippetReply?.(reply.value.trim());
  if (!answer?.ok) return;
  asked.sent = true;
  giveKeyboardBack();
}

function giveKeyboardBack(): void {
  reply.blur();
  tell(tarnel.focusSnippetReply?.(false));
}

function paintReply(): void {
  const { sent } = command;
  reply.readOnly = sent;
  paste.disabled = sent;
  send.disabled = sent || !reply.value.trim();
  send.classList.toggle("sent", sent);
  setText(send, sent ? "Sent to Corvane ✓" : "Send to support");
}

function paintCopied(copied: boolean): void {
  copy.classList.toggle("copied", copied);
  setText(copy, copied ? "Copied" : "Copy");
  clearTimeout(copiedTimer);
  if (copied) copiedTimer = setTimeout(paintCopied, COPIED_MS, false);
}
