/**
 * Chromium can't be given a scheme of a program's own, so `app://pages/x` is `https://pages.app.invalid/x` to it. One
 * that isn't registered as secure is `http:`, and so gets no microphone.
 */
const schemes = new Set<string>();
const secure = new Set<string>();

export function addScheme(scheme: string): void {
  schemes.add(scheme);
}

export function secureScheme(scheme: string): void {
  secure.add(scheme);
}

export function toBrowser(address: string): string {
  const [, scheme = "", host, rest] = /^([\w+.-]+):\/\/([^/?#]*)(.*)$/s.exec(address) ?? [];
  if (!schemes.has(scheme)) return address;
  return `${secure.has(scheme) ? "https" : "http"}://${host}.${scheme}.invalid${rest || "/"}`;
}

export function fromBrowser(address: string): string {
  const [, host, scheme = "", rest] = /^https?:\/\/([^/?#]*)\.([\w+-]+)\.invalid(.*)$/s.exec(address) ?? [];
  return schemes.has(scheme) ? `${scheme}://${host}${rest}` : address;
}
