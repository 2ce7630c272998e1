import { hear } from "./wire.ts";

/**
 * A page that isn't finished also refuses its own links, before the program learns where they lead. When the person
 * says "Leave", the link is followed again from here. A form is not sent twice: the person sends it again.
 */
export function repeatRefusedLinks(): void {
  let begun: (() => void) | null = null;
  let refused: (() => void) | null = null;

  window.navigation?.addEventListener("navigate", ({ destination, navigationType, formData, downloadRequest }) => {
    if (destination.sameDocument || formData || downloadRequest !== null) begun = null;
    else if (navigationType === "reload") begun = () => location.reload();
    else begun = () => location[navigationType === "replace" ? "replace" : "assign"](destination.url);
  });
  addEventListener("beforeunload", () => {
    refused = begun;
    begun = null;
  });
  hear("tarnel:event:leaveAnyway")(() => refused?.());
}
