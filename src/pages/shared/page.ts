import type { CorvaneTarnel } from "../../pageApi/corvaneTarnel.ts";

declare global {
  interface Window {
    corvaneTarnel: CorvaneTarnel;
  }
}

/** The page's one element of that id. */
export function byId<T extends Element = HTMLElement>(id: string): T {
  const element = document.querySelector<T>(`#${id}`);
  if (!element) throw new Error(`The page has no #${id}`);
  return element;
}

/** What a refused request says. */
export function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
