// Whether a line of the engine's only says again what stands beside it.

const FILLER_WORDS = new Set(
  `now closely again still just currently carefully slowly quickly once more also too very really here there next first
  then already right away back the a an on to of for in at by with from into onto up over through about as and or so but
  i im ill ive id we me my our us you your it its this that these those is are am be being been will going let lets can
  do doing okay ok`.split(/\s+/),
);
const FIRST_PERSON = new Set(["i", "im", "ill", "ive", "id"]);

interface LineWord {
  w: string;
  /** Names something in particular: a number, a name, or words quoted from the screen. */
  detail: boolean;
}

/** Whether a line says nothing beyond the title: only its words, and filler. */
export function restatesTitle(line: string, title: string): boolean {
  return onlyTitleAndFiller(lineWords(line), title);
}

/** The last word of a line still being written may yet grow into another. */
export function mayYetRestate(partial: string, title: string): boolean {
  const words = lineWords(partial);
  return onlyTitleAndFiller(/[\p{L}\p{N}]$/u.test(partial) ? words.slice(0, -1) : words, title);
}

function onlyTitleAndFiller(said: LineWord[], title: string): boolean {
  const left = lineWords(title).map(({ w }) => w);
  return said.every(({ w, detail }) => {
    const at = left.indexOf(w);
    if (at < 0) return !detail && FILLER_WORDS.has(w);
    left.splice(at, 1);
    return true;
  });
}

function lineWords(line: string): LineWord[] {
  const quotes = [...line.matchAll(/"[^"]*"|“[^”]*”|(?<![\p{L}\p{N}])['‘].*?['’](?![\p{L}\p{N}])/gu)].map(
    (quote) => [quote.index, quote.index + quote[0].length - 1] as const,
  );
  let end = 0;
  return [...line.matchAll(/[\p{L}\p{N}]+(?:['’][\p{L}\p{N}]+)*/gu)].map(({ 0: word, index }) => {
    const startsSentence = end === 0 || /[.!?]/.test(line.slice(end, index));
    end = index + word.length;
    const w = word.toLowerCase().replace(/['’]/g, "");
    const name = /^\p{Lu}/u.test(word) && !startsSentence && !FIRST_PERSON.has(w);
    const quoted = quotes.some(([from, to]) => index > from && index < to);
    return { w, detail: name || quoted || /\p{N}/u.test(word) };
  });
}
