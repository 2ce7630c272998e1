/** Chromium can't be given a scheme of a program's own, so `app://pages/x` is `https://pages.app.invalid/x` to it. */
const schemes = new Set<string>();

export function addScheme(scheme: string): void {
  schemes.add(scheme);
}

export function toBrowser(address: string): string {
  const [, scheme = "", host, rest] = /^([\w+.-]+):\/\/([^/?#]*)(.*)$/s.exec(address) ?? [];
  return schemes.has(scheme) ? `https://${host}.${scheme}.invalid${rest || "/"}` : address;
}

export function fromBrowser(address: string): string {
  const [, host, scheme = "", rest] = /^https:\/\/([^/?#]*)\.([\w+-]+)\.invalid(.*)$/s.exec(address) ?? [];
  return schemes.has(scheme) ? `${scheme}://${host}${rest}` : address;
}
