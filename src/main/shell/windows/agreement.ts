import { z } from "zod";
import { buildSettings } from "../../base/buildSettings.ts";
import { userDataPath } from "../../base/files/folders.ts";
import { jsonFile } from "../../base/files/jsonFile.ts";
import { installId } from "../../base/installId.ts";
import { openOwnPage, PAGE_GROUND } from "../../webApp/programWindow.ts";
import { windowOf } from "../../webApp/windows.ts";

const acceptance = jsonFile(() => userDataPath("eula-acceptance.json"), {
  schema: z.object({ version: z.string(), acceptedAt: z.string(), installId: z.string() }).nullable(),
  fallback: () => null,
});

let answer: ((accepted: boolean) => void) | null = null;

/** Whether the current agreement was accepted; asks in a window of its own when it wasn't yet. */
export async function agreementAccepted(): Promise<boolean> {
  if (acceptance.read()?.version === buildSettings.agreement.version) return true;
  return new Promise((resolve) => {
    answer = resolve;
    const window = openOwnPage("agreement", "agreement", {
      title: "Corvane Tarnel",
      width: 780,
      height: 580,
      useContentSize: true,
      minWidth: 420,
      autoHideMenuBar: true,
      backgroundColor: PAGE_GROUND,
    });
    window.once("closed", () => resolve(false));
  });
}

/** The person's answer. An acceptance that cannot be stored throws, and the window stays to say so. */
export function answerAgreement(accepted: boolean): void {
  if (accepted) {
    acceptance.update(() => ({
      version: buildSettings.agreement.version,
      acceptedAt: new Date().toISOString(),
      installId: installId(),
    }));
  }
  answer?.(accepted);
}

export function closeAgreementWindow(): void {
  windowOf("agreement")?.destroy();
}
