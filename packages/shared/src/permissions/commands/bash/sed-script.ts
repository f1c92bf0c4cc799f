import type { ShellWord } from './words.ts';

/** What may stand between brackets. The sign that ends an expression is none of it: to some seds it would end it there. */
const IN_BRACKETS = String.raw`(?:\[(?!\k<sign>):[a-z]+:\]|\\(?=[a-z])|(?!\k<sign>)[^\]\\\n[])`;
const EXPRESSION = String.raw`(?:\\[^\n]|\[\^?(?!\^)${IN_BRACKETS}+\]|(?!\k<sign>)[^[\\\n])*\k<sign>`;
const TEXT = String.raw`(?:\\[^\n]|(?!\k<sign>)[^\\\n])*\k<sign>`;
const LINES = String.raw`(?:(?:\d+|\$|/[\w .:="-]+/)(?:,(?:\d+|\$|/[\w .:="-]+/))?)?`;
/** Prints, leaves out and replaces text. Other scripts also write files and run programs. */
const PLAIN = new RegExp(
  String.raw`^(?: *${LINES}(?:[dp]|s(?<sign>[/|,#@:!%~_+=])${EXPRESSION}${TEXT}[gIi\d]*) *(?:;|$))+$`,
);

/** What sed is told after a script that can change nothing but its output, or undefined for any other. */
export function wordsAfterScript(args: readonly ShellWord[]): readonly ShellWord[] | undefined {
  const [script, ...files] = args.filter(({ value }) => !/^(?:-[nEr]+)?$/.test(value));
  const isPlain = script && !script.isPattern && PLAIN.test(script.value);
  return isPlain && !files.some(({ value, text }) => /^[-*?[]/.test(text) || value.startsWith('-')) ? files : undefined;
}
