/** The day on the wall calendar here, "YYYY-MM-DD". */
export function localDay(ms = Date.now()): string {
  const date = new Date(ms);
  const twoDigits = (part: number) => String(part).padStart(2, "0");
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}
