// What the assistant may do without asking, and the texts that it has sent.
import { byId } from "../../../../../../src/pages/shared/page.ts";
import { CHANGE_KIND_LABELS } from "../../../../../../src/shared/approvals.ts";
import type { Area } from "../../Area.ts";
import { askPractice, button, row, say, tarnel } from "../../parts.ts";

/**
 * Lays out the two tables that showGrantsAndTexts fills. That function finds them by id, so this
 * must have run before it is called.
 */
export function grants(area: Area): void {
  area.section(
    `<h2>Always allowed on this computer</h2><table id="grants"></table><p id="no-grants" role="status"></p>`,
  );
  area.section(`<h2>Texts to patients</h2><table id="texts"></table><p id="no-texts" role="status"></p>`);
  area.whenOpened(showGrantsAndTexts);
}

/**
 * Redraws both lists from scratch. Grants are drawn before the texts are requested, so they are up
 * to date even if that request fails. It runs on opening, after each question to the assistant and
 * after a grant is revoked.
 */
export async function showGrantsAndTexts(): Promise<void> {
  const { kinds } = await tarnel.getApprovedKinds();
  const granted = kinds.map(({ kind, grantedAt, grantedBy = "" }) => {
    const revoke = button("Revoke", byId("no-grants"), () => tarnel.revokeApprovedKind(kind).then(showGrantsAndTexts));
    // A kind without a label is shown by its raw name, so it can still be revoked.
    return row(CHANGE_KIND_LABELS[kind] ?? kind, new Date(grantedAt).toLocaleString(), grantedBy, revoke);
  });
  byId("grants").replaceChildren(...granted);
  say(byId("no-grants"), kinds.length > 0 ? "" : "Nothing: every change is asked for.");

  const texts = await askPractice<{ to: string; body: string }[]>("/practice/text-messages");
  byId("texts").replaceChildren(...texts.map(({ to, body }) => row(to, body)));
  say(byId("no-texts"), texts.length > 0 ? "" : "None yet.");
}
