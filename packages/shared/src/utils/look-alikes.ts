/** Letters and signs of other scripts that are drawn like those of a Latin address, path or command. */
const ALIKE = [
  'асеорхуѕіјһԁԛԝӏѵАВСЕНІЈКМОРЅТХУԚԜӀ',
  'ονριυκϲϳΑΒΕΖΗΙΚΜΝΟΡΤΥΧϹϺ',
  'օոսհցՕՍ',
  String.raw`\p{Script=Cherokee}\p{Script=Lisu}\u{1D400}-\u{1D6A3}`,
  String.raw`\u2024\u2044\u2215\u29F8\uA789`,
].join('');
const ANY_ALIKE = new RegExp(`[${ALIKE}]`, 'u');
const LATIN = /\p{Script=Latin}/u;
const PART = new RegExp(String.raw`[\p{L}\p{M}\p{N}_.:/\\@${ALIKE}-]+`, 'gu');
const ADDRESS_OR_PATH = /[^\p{L}\p{M}\p{N}_-][\p{L}\p{N}]/u;
const WORD = /[\p{L}\p{M}\p{N}]+/gu;
/** Of an address or path, with the signs that pass for its dots and slashes. */
const PIECE = /[\p{L}\p{M}\p{N}_-]+|[^\p{L}\p{M}\p{N}_-]/gu;
const LOOKS_LATIN = new RegExp(String.raw`^[\p{Script=Latin}${ALIKE}\p{M}\p{N}_-]+$`, 'u');
const ALIKES = new RegExp(`[${ALIKE}]+`, 'gu');

/** Nobody says yes to a text with so many marks, and more would stall the window. */
const MOST_PIECES = 10_000;

/**
 * Every second piece is letters that pass for Latin ones: next to Latin ones in a word, an address or a path, where it
 * looks Latin from end to end. Nearly all Russian or Greek words have letters of their own, and show what they are; an
 * ending, as in "API-у", or the "ρ" of "ρ_max" is a word by itself.
 */
export function splitAtLookAlikes(text: string): string[] {
  if (!ANY_ALIKE.test(text)) return [text];
  const pieces: string[] = [];
  let end = 0;
  for (const { 0: part, index: start } of text.matchAll(PART)) {
    if (!ANY_ALIKE.test(part) || !LATIN.test(part)) continue;
    const isWhole = ADDRESS_OR_PATH.test(part);
    for (const { 0: word, index: offset } of part.matchAll(isWhole ? PIECE : WORD)) {
      if (!LOOKS_LATIN.test(word) || !(isWhole || LATIN.test(word))) continue;
      for (const { 0: letters, index } of word.matchAll(ALIKES)) {
        if (pieces.length >= MOST_PIECES) return [...pieces, text.slice(end)];
        const position = start + offset + index;
        pieces.push(text.slice(end, position), letters);
        end = position + letters.length;
      }
    }
  }
  return [...pieces, text.slice(end)];
}

const SCRIPTS = { Cyrl: 'Cyrillic', Grek: 'Greek', Armn: 'Armenian' };

/** The code of the script that all these letters come from, for those that people know by name. */
export const scriptOf = (letters: string): string | undefined =>
  Object.entries(SCRIPTS).find(([, name]) =>
    new RegExp(`^(?:(?=\\p{L})\\p{Script=${name}})+$`, 'u').test(letters),
  )?.[0];
