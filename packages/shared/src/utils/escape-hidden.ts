import { breakEndlessWords } from './endless-words.ts';
import { LOOK_ALIKE } from './look-alikes.ts';

/**
 * What draws nothing, passes for a blank or for another letter, moves its neighbours, or is piled up over the lines
 * around it. Tabs and line breaks are not among them.
 */
export const HIDDEN = String.raw`(?:(?![\t\n \u3000])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]|(?<=\p{M}{4})\p{M}|${LOOK_ALIKE})`;
/** Emoji are put together with two of these characters. */
export const EMOJI_JOINT = String.raw`(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}])(?:\uFE0F?\u200D(?=\p{Extended_Pictographic})|\uFE0F)|(?<=[\d#*])\uFE0F(?=\u20E3)`;
const HIDDEN_OR_JOINT = new RegExp(`(${EMOJI_JOINT})|${HIDDEN}`, 'gu');

export function toEscape(character: string): string {
  const code = character.codePointAt(0)!.toString(16).toUpperCase();
  return code.length > 4 ? `\\u{${code}}` : `\\u${code.padStart(4, '0')}`;
}

/** For places that take only a string: a title, a tooltip, the text of a diff. */
export const escapeHidden = (text: string): string =>
  breakEndlessWords(text).replace(HIDDEN_OR_JOINT, (found, joint?: string) => joint ?? toEscape(found));

/** For a name or a path, in which a line break is as odd as any other control character. */
export const escapeToLine = (text: string): string => escapeHidden(text).replaceAll('\n', '\\n');

/** Markdown can also write a character as its number. */
export const escapeHiddenInMarkdown = (text: string): string =>
  escapeHidden(text.replaceAll('\r\n', '\n')).replaceAll(/&#(x[\da-f]+|\d+);?/gi, (found, number: string) => {
    const character = String.fromCodePoint(Math.min(Number(`0${number}`), 0x10_ffff));
    return escapeHidden(character) === character ? found : escapeHidden(character);
  });
