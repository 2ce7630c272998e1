/** An event as Electron hands it out: its facts, and whether a listener forbade what would follow. */
export function preventable<F extends object>(facts: F) {
  const event = {
    ...facts,
    defaultPrevented: false,
    preventDefault() {
      event.defaultPrevented = true;
    },
  };
  return event;
}
