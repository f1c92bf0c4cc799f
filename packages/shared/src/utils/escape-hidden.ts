import { breakEndlessWords } from './endless-words.ts';
import { splitAtLookAlikes } from './look-alikes.ts';

/**
 * What draws nothing, passes for a blank, moves its neighbours, or is piled up over the lines around it. Tabs and line
 * breaks are not among them.
 */
export const HIDDEN = String.raw`(?:(?![\t\n \u3000])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]|(?<=\p{M}{4})\p{M})`;
/** Persian and the languages of India part and join letters with these within a word. */
const JOINED = String.raw`[\p{Script=Arabic}\p{Script=Devanagari}\p{Script=Bengali}\p{Script=Malayalam}\p{Script=Sinhala}]`;
/**
 * Hidden characters in their ordinary places: within emoji and words, and a blank that keeps "10 km" or "Quoi ?"
 * together.
 */
export const ORDINARY = [
  String.raw`(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}])(?:\uFE0F?\u200D(?=\p{Extended_Pictographic})|\uFE0F)`,
  String.raw`(?<=[\d#*])\uFE0F(?=\u20E3)`,
  // The flags of England, Scotland and Wales.
  String.raw`(?<=\u{1F3F4})\u{E0067}\u{E0062}(?:\u{E0065}\u{E006E}\u{E0067}|\u{E0073}\u{E0063}\u{E0074}|\u{E0077}\u{E006C}\u{E0073})\u{E007F}`,
  String.raw`(?<=${JOINED})[\u200C\u200D](?=${JOINED})`,
  String.raw`(?<=[\p{L}\p{N}«])[\u00A0\u202F](?=[\p{L}\p{N}:;!?»%€$])`,
].join('|');
const HIDDEN_OR_ORDINARY = new RegExp(`(${ORDINARY})|${HIDDEN}`, 'gu');

export function toEscape(character: string): string {
  const code = character.codePointAt(0)!.toString(16).toUpperCase();
  return code.length > 4 ? `\\u{${code}}` : `\\u${code.padStart(4, '0')}`;
}

/** For places that take only a string: a title, a tooltip, the text of a diff. */
export const escapeHidden = (text: string): string =>
  splitAtLookAlikes(breakEndlessWords(text))
    .map((piece, index) => (index % 2 ? Array.from(piece, toEscape).join('') : piece))
    .join('')
    .replace(HIDDEN_OR_ORDINARY, (found, ordinary?: string) => ordinary ?? toEscape(found));

/** Single ones are typed in many languages; a message needs many, and two turn around what follows. */
const UNSEEN = String.raw`[\u202D\u202E]|[\p{Cf}\p{Default_Ignorable_Code_Point}]{2,}`;
/** The one group is what holds words that nobody sees. */
export const UNSEEN_OR_ORDINARY = new RegExp(`(?:${ORDINARY})|(${UNSEEN})`, 'gu');

export const withoutUnseen = (text: string): string =>
  text.replace(UNSEEN_OR_ORDINARY, (found, unseen?: string) => (unseen ? '' : found));

const INVISIBLE = new RegExp(String.raw`(${ORDINARY})|[\p{Cf}\p{Default_Ignorable_Code_Point}]`, 'gu');

/** For a text that somebody is to send on as their own: only what they see of it, without stretches that part it. */
export const onlyVisible = (text: string): string =>
  text
    .replace(INVISIBLE, (_, ordinary = '') => ordinary)
    .replaceAll(/[ \t\u3000]{24,}/g, ' ')
    .replaceAll(/\n(?:[ \t\u3000\r]*\n){3,}/g, '\n\n');

/** No path is longer, and no line shows more: a browser lays out all of it to find where to cut it off. */
const LONGEST_LINE = 5000;

/** For a name or a path, in which a line break is as odd as any other control character. */
export const escapeToLine = (text: string): string =>
  escapeHidden(text.length > LONGEST_LINE ? `${text.slice(0, LONGEST_LINE)}…` : text).replaceAll('\n', '\\n');

/** Markdown can also write a character as its number. */
export const escapeHiddenInMarkdown = (text: string): string =>
  escapeHidden(text.replaceAll('\r\n', '\n')).replaceAll(/&#(x[\da-f]+|\d+);?/gi, (found, number: string) => {
    const character = String.fromCodePoint(Math.min(Number(`0${number}`), 0x10_ffff));
    return escapeHidden(character) === character ? found : escapeHidden(character);
  });
