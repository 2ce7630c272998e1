/**
 * A question that a room asks upwards. It states the answer that holds while nobody else answers; start-up connects
 * the one who knows.
 */
export function port<A extends unknown[], R>(neutral: (...args: A) => R) {
  let answer = neutral;
  return Object.assign((...args: A): R => answer(...args), {
    connect(next: (...args: A) => R): void {
      answer = next;
    },
  });
}
