import { parse, type Word } from 'unbash';

/** No line that a person or a model means to write makes more words out of one. */
const MAX_WORDS = 256;

/** What a shell takes as it stands: quoted text and the sign after a backslash. */
const QUOTED = /\\[^]|\$'(?:\\[^]|[^'\\])*'|'[^']*'|"(?:\\[^]|[^"\\])*"/g;
const HIDDEN = '\0';
const NUMBERS = /^(0|[1-9]\d{0,8})\.\.(0|[1-9]\d{0,8})$/;
const LETTERS = /^(?:[a-z]\.\.[a-z]|[A-Z]\.\.[A-Z])$/;

/** The text with its quoted parts blanked out, each sign in its old place. */
const bareSigns = (text: string) => text.replace(QUOTED, (quoted) => HIDDEN.repeat(quoted.length));

const unsupported = (text: string) => new Error(`the braces in ${text} can't be checked; write the words out`);

/**
 * The words that a shell makes of one: "a.{ts,js}" gives "a.ts" and "a.js". Throws for the odd forms about which shells
 * disagree.
 */
export function expandBraces(word: Word): Word[] {
  const bare = bareSigns(word.text);
  if (!bare.includes('{')) return [word];
  if (word.text.includes('\\\n')) throw unsupported(word.text);
  if (!/\{.*(?:,|\.\.).*\}/s.test(word.text)) return [word];
  // "{$,}HOME" would become a variable.
  if (bare.includes('$')) throw unsupported(word.text);
  const texts = expand(word.text);
  return texts[0] === word.text ? [word] : texts.map((text) => parseWord(text, word));
}

function expand(text: string, from = 0): string[] {
  const group = findGroup(text, from);
  if (!group) return [text];
  const choices = choicesOf(group.members);
  if (!choices) return expand(text, group.end);
  const tails = expand(text.slice(group.end));
  if (choices.length * tails.length > MAX_WORDS) throw unsupported(text);
  return choices.flatMap((choice) => tails.map((tail) => text.slice(0, group.start) + choice + tail));
}

interface Group {
  start: number;
  end: number;
  /** What stands between its own commas. */
  members: string[];
}

function findGroup(text: string, from: number): Group | undefined {
  const bare = bareSigns(text);
  const start = bare.indexOf('{', from);
  // Bash reads on past a group without commas: "{a}b,c}" gives "a}b" and "c".
  if (bare.slice(from, start < 0 ? undefined : start).includes('}')) throw unsupported(text);
  if (start < 0) return undefined;
  const members: string[] = [];
  for (let index = start, last = start, depth = 0; index < bare.length && bare[index] !== HIDDEN; index++) {
    if (bare[index] === '{') depth++;
    if (bare[index] === '}') depth--;
    if (depth === 0 || (depth === 1 && bare[index] === ',')) {
      members.push(text.slice(last + 1, index));
      last = index;
    }
    if (depth === 0) return { start, end: index + 1, members };
  }
  throw unsupported(text);
}

/** Undefined for braces that are plain text, as in "HEAD@{1}". */
function choicesOf(members: string[]): string[] | undefined {
  if (members.length > 1) return members.flatMap((member) => expand(member));
  const [content = ''] = members;
  const numbers = NUMBERS.exec(content);
  if (numbers) return range(Number(numbers[1]), Number(numbers[2])).map(String);
  if (LETTERS.test(content)) {
    return range(content.charCodeAt(0), content.charCodeAt(3)).map((code) => String.fromCharCode(code));
  }
  if (content.includes('{') || content.includes('..')) throw unsupported(`{${content}}`);
  return undefined;
}

function range(first: number, last: number): number[] {
  const length = Math.abs(last - first) + 1;
  if (length > MAX_WORDS) throw unsupported(`{${first}..${last}}`);
  return Array.from({ length }, (_, index) => first + index * Math.sign(last - first));
}

/** An empty result is no word here: bash drops it, zsh keeps it. */
export function parseWord(text: string, origin: Word): Word {
  const { commands, errors } = parse(`: ${text}`);
  const command = commands[0]?.command;
  const word = command?.type === 'Command' ? command.suffix[0] : undefined;
  if (errors?.length || word?.type !== 'Word' || word.text !== text) throw unsupported(origin.text);
  return word;
}
