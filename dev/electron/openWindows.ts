/** What quitting needs of a window. */
export interface OpenWindow {
  close(): void;
  destroy(): void;
}

/** Every window that is not closed yet, the oldest first. */
export const openWindows = new Set<OpenWindow>();
