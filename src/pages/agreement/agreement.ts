import { byId, reasonOf } from "../shared/page.ts";

const accept = byId<HTMLButtonElement>("accept");
const decline = byId<HTMLButtonElement>("decline");

void window.corvaneTarnel.getAgreement().then(({ text }) => {
  byId("text").replaceChildren(
    ...text.split("\n\n").map((paragraph) => Object.assign(document.createElement("p"), { textContent: paragraph })),
  );
  accept.disabled = false;
});

accept.addEventListener("click", () => answer(true));
decline.addEventListener("click", () => answer(false));

async function answer(accepted: boolean): Promise<void> {
  accept.disabled = decline.disabled = true;
  try {
    await window.corvaneTarnel.answerAgreement(accepted);
  } catch (error) {
    byId("problem").textContent = `Your answer could not be saved: ${reasonOf(error)}`;
    accept.disabled = decline.disabled = false;
  }
}
