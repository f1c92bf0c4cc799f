import type { ShellWord } from './words.ts';

/** What may stand between brackets so that every sed finds the same end; to macOS "\]" is no end, to others it is. */
const IN_BRACKETS = String.raw`\\\\|\\(?![\]\\])|[^\][\\\n]`;

/**
 * An expression up to the sign that ends it, which stands for itself between brackets. Busybox, though, takes the end
 * of "[:alpha:]" for theirs.
 */
function expressionUpTo(end: string): string {
  const opening = String.raw`\[(?:\^|(?!\^))(?:\]|(?!\]))`;
  const plain = String.raw`(?![^\]]*\[:)(?:${IN_BRACKETS}|\[(?![:.=]))*`;
  const withClasses = String.raw`(?=[^\]]*\[:)(?:\[:[a-z]+:\]|\\${end}|(?!${end})(?:${IN_BRACKETS}))*`;
  return String.raw`(?:\\[^\n]|${opening}(?:${plain}|${withClasses})\]|(?!${end})[^\\[\n])*${end}`;
}

const SIGN = '[/|,#@:!%~_+=]';
const TEXT = String.raw`(?:\\[^\n]|(?!\k<sign>)[^\\\n])*\k<sign>`;
const LETTERS = String.raw`(?:\\[^\n]|(?!\k<mark>)[^\\[\n])*\k<mark>`;

const COMMAND = [
  '[pdDPnNgGhHxlzF=]',
  String.raw`[qQ]\d*`,
  // To macOS the rest of the line belongs to the name, so less runs there than was read here.
  String.raw`:[ \t]*\w+|[btT](?:[ \t]*\w+)?`,
  String.raw`s(?<sign>${SIGN})${expressionUpTo(String.raw`\k<sign>`)}${TEXT}[gpIiMm\d]*`,
  String.raw`y(?<mark>${SIGN})${LETTERS}${LETTERS}`,
  String.raw`\}`,
].join('|');

const EXPRESSION = `/${expressionUpTo('/')}[IM]*`;
const LINES = String.raw`(?:\d+(?:~\d+)?|\$|${EXPRESSION})(?:, ?(?:[+~]?\d+|\$|${EXPRESSION}))?`;

/** Nothing else: the others write or read files, or run programs, as do more letters behind a replacement. */
const CHANGES_OUTPUT_ONLY = new RegExp(
  String.raw`^(?:[ \t\n;]*(?:${LINES} *)?(?:! *)?(?:\{|(?:${COMMAND})(?=[ \t]*(?:[;}\n]|$))))*[ \t\n;]*$`,
);

const FLAGS = /^-[nErsuz]+$|^--(?:quiet|silent|regexp-extended|null-data|separate|unbuffered)$/;
const BEFORE_SCRIPT = /^-[nErsuz]*e/;

/** What sed is told after a script that can change nothing but its output, or undefined for any other. */
export function wordsAfterScript(args: readonly ShellWord[]): readonly ShellWord[] | undefined {
  const scripts: string[] = [];
  let at = 0;
  const next = () => args[at++]?.value ?? '';
  for (let isOption = true; isOption;) {
    const value = args[at]?.value ?? '';
    const [start] = BEFORE_SCRIPT.exec(value) ?? [];
    isOption = start !== undefined || FLAGS.test(value);
    if (isOption) at++;
    if (start) scripts.push(value.slice(start.length) || next());
  }
  if (scripts.length === 0) scripts.push(next());
  const isRead = at <= args.length && !args.slice(0, at).some(({ isPattern }) => isPattern);
  return isRead && CHANGES_OUTPUT_ONLY.test(scripts.join('\n')) ? args.slice(at) : undefined;
}
