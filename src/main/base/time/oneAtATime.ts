/** A line of its own: each work begins when all before it have ended, whether they failed or not. */
export function oneAtATime(): <T>(work: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const done = last.then(work);
    // Holds on to no answer.
    last = done.then(nothing, nothing);
    return done;
  };
}

function nothing(): void {}
