export type TextPiece =
  | { type: 'text'; text: string }
  | { type: 'escape'; text: string }
  | { type: 'blank-lines'; count: number }
  | { type: 'blanks'; count: number };

/** What draws nothing, passes for a blank, or moves its neighbours. Tabs and line breaks are not among them. */
const HIDDEN = String.raw`(?![\t\n \u3000])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]`;
/** Emoji are put together with two of these characters. */
const EMOJI_JOINT = String.raw`(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}])(?:\uFE0F?\u200D(?=\p{Extended_Pictographic})|\uFE0F)`;
const HIDDEN_OR_JOINT = new RegExp(`(${EMOJI_JOINT})|${HIDDEN}`, 'gu');

const WHITE_RUN = /([ \t\n\u3000]{3,})/;
const LONG_BLANKS = /([ \t\u3000]{24,})/;
const ESCAPE_RUN = new RegExp(`(?:${EMOJI_JOINT})|((?:${HIDDEN}){1,200})`, 'gu');
const FOLDED_FROM_LINES = 3;

function toEscape(character: string): string {
  const code = character.codePointAt(0)!.toString(16).toUpperCase();
  return code.length > 4 ? `\\u{${code}}` : `\\u${code.padStart(4, '0')}`;
}

/** For places that take only a string: a title, a tooltip, the text of a diff. */
export const escapeHidden = (text: string): string =>
  text.replace(HIDDEN_OR_JOINT, (found, joint?: string) => joint ?? toEscape(found));

/** For a name or a path, in which a line break is as odd as any other control character. */
export const escapeToLine = (text: string): string => escapeHidden(text).replaceAll('\n', '\\n');

/** Markdown can also write a character as its number. */
export const escapeHiddenInMarkdown = (text: string): string =>
  escapeHidden(text.replaceAll('\r\n', '\n')).replaceAll(/&#(x[\da-f]+|\d+);?/gi, (found, number: string) => {
    const character = String.fromCodePoint(Math.min(Number(`0${number}`), 0x10_ffff));
    return escapeHidden(character) === character ? found : escapeHidden(character);
  });

function markEscapes(text: string): TextPiece[] {
  const pieces: TextPiece[] = [];
  let position = 0;
  for (const { 1: hidden, index } of text.matchAll(ESCAPE_RUN)) {
    if (!hidden) continue;
    pieces.push({ type: 'text', text: text.slice(position, index) }, { type: 'escape', text: escapeHidden(hidden) });
    position = index + hidden.length;
  }
  return [...pieces, { type: 'text', text: text.slice(position) }];
}

const foldBlanks = (run: string): TextPiece[] =>
  run
    .split(LONG_BLANKS)
    .map((text, index) => (index % 2 ? { type: 'blanks', count: text.length } : { type: 'text', text }));

function foldWhiteRun(run: string): TextPiece[] {
  const lines = run.split('\n');
  const count = lines.length - 2;
  if (count < FOLDED_FROM_LINES) return foldBlanks(run);
  return [...foldBlanks(`${lines[0]}\n`), { type: 'blank-lines', count }, ...foldBlanks(`\n${lines.at(-1)}`)];
}

/** Takes a text apart so that nothing in it can be overlooked: empty stretches are counted, the invisible is spelled. */
export const toVisiblePieces = (text: string): TextPiece[] =>
  text
    .split(WHITE_RUN)
    .flatMap((part, index) => (index % 2 ? foldWhiteRun(part) : markEscapes(part)))
    .filter((piece) => piece.type !== 'text' || piece.text !== '');
