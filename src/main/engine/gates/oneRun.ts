let inFlight = false;

/** The machine has one mouse, so one popular task at a time. Answers how to give the machine back, or null while it is taken. */
export function takeTheMachine(): (() => void) | null {
  if (inFlight) return null;
  inFlight = true;
  let held = true;
  return () => {
    if (held) inFlight = false;
    held = false;
  };
}

export function isPopularTaskInFlight(): boolean {
  return inFlight;
}
