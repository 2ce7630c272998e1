/** What quitting needs of a window. */
interface OpenWindow {
  close(): void;
  destroy(): void;
  emit(event: "session-end", facts: object): void;
}

/** Every window that is not closed yet, from the back to the front. */
export const openWindows = new Set<OpenWindow>();
