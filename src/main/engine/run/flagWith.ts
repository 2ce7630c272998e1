/**
 * A flag of the engine's command line with its value. The engine takes a value that begins with a dash for the next
 * flag, unless both are one word or it is a number.
 */
export function flagWith(name: string, value: string): string[] {
  return /^-(?!\d+$)/.test(value) ? [`${name}=${value}`] : [name, value];
}
