import type { Word, WordPart } from 'unbash';
import type { ValidationReason } from '../types.ts';

type Finding = ValidationReason | undefined;

/** One word as the command will receive it, and in the one spelling that the patterns see. */
export interface ShellWord {
  value: string;
  /** However the line quotes it, so "-o", \-o and -o read the same. A bare *, ? or [ is live, a quoted one is not. */
  text: string;
  /** The shell may turn it into several words, or into other ones. */
  isPattern: boolean;
  /** Even into options, which no pattern can become. */
  isSplit?: boolean;
}

const NEEDS_QUOTES = /[\s'"\\$`|&;<>()*?[\]{}]|^~/;

export const quoted = (value: string): string => `'${value.replaceAll("'", "'\\''")}'`;
const quote = (value: string): string => (NEEDS_QUOTES.test(value) ? quoted(value) : value);

/** An option's name always stands bare: a pattern finds it by its dash. */
function spell(value: string): string {
  const option = /^-[\w-]*=?/.exec(value)?.[0] ?? '';
  return option + quote(value.slice(option.length));
}

const isLive = ({ type }: WordPart) => type === 'Glob' || type === 'BraceExpansion';

export function readWord(word: Word): ShellWord {
  const { value, text: source, parts = [] } = word;
  if (parts.some(isLive)) return { value, text: spellPattern(parts), isPattern: true };
  // Pattern authors mean a blank by "\s", a shell does not: a no-break space is part of the word.
  const isPlain = value === source && !/\s/.test(value);
  return { value, text: isPlain ? source : spell(value) || "''", isPattern: false };
}

function spellPattern(parts: readonly WordPart[]): string {
  const start = parts.findIndex(isLive);
  const fixed = parts.slice(0, start).map(partValue).join('');
  return (
    spell(fixed) +
    parts
      .slice(start)
      .map((part) => (isLive(part) ? part.text : quote(partValue(part))))
      .join('')
  );
}

function partValue(part: WordPart): string {
  if ('value' in part) return part.value;
  return part.type === 'DoubleQuoted' ? part.text.slice(1, -1).replace(/\\(["\\$`]|\n)/g, '$1') : part.text;
}

/**
 * How everybody builds. Only so: macOS lacks the program, and a word that vanishes, or an option that loses its value,
 * would give the words behind it another meaning.
 */
const PARALLEL = /^"?-j"?\$\(nproc\)"?$/;

const EXPANSIONS: Partial<Record<WordPart['type'], (found: string, part: WordPart) => Finding>> = {
  CommandExpansion: (found) =>
    PARALLEL.test(found)
      ? undefined
      : {
          type: 'command_expansion',
          explanation: `Command substitution $(...) executes embedded commands (found in: ${found})`,
        },
  ProcessSubstitution: (found) => ({
    type: 'process_substitution',
    explanation: `Process substitution executes commands (found in: ${found})`,
  }),
  ParameterExpansion: parameterExpansion,
  // The last exit code is a number, and an agent that pipes or hides an output asks for it all the time.
  SimpleExpansion: (found, { text }) => (text === '$?' ? undefined : parameterExpansion(found)),
  LocaleString: () => unreadable('Translated strings $"..."'),
  AnsiCQuoted: (_found, { text }) => (ANSI_C.test(text) ? undefined : unreadable("Unusual escapes in $'...'")),
  ExtendedGlob: () => unreadable('Extended patterns such as +(...)'),
  // The text of a live pattern goes into the spelling as it is, and a quote in it would hide the words after it.
  BraceExpansion: (_found, { text }) => (/['"\\]/.test(text) ? unreadable('Quotes inside {...}') : undefined),
  Glob: (_found, { text }) => (/['"\\]/.test(text) ? unreadable('Quotes inside [...]') : undefined),
};

function parameterExpansion(found: string): ValidationReason {
  const explanation = `Variable expansion \${...} makes command behavior dependent on environment state (found in: ${found})`;
  return { type: 'parameter_expansion', explanation };
}

/** Any other escape means something else to zsh, the parser or an older bash: of "\-" zsh makes an option's dash. */
const ANSI_C = /^\$'(?:[^\\']|\\(?:[\\'"abefnrtv]|x(?!00)[\dA-Fa-f]{2}|(?!000)[0-3][0-7]{2}))*'$/;

const unreadable = (what: string): ValidationReason => ({
  type: 'parse_error',
  error: `${what} are not supported in Explore mode`,
});

/** Plain text to bash or a fault, but zsh finds variables in "$~name" and "$é", and commands in "=(name)". */
const ZSH_VARIABLE = /(?:^|[^\\])(?:\\\\)*\$(?:[~^=+]|[^\0-\x7F])/;
const ZSH_GROUP = /(?:^|[^\\])(?:\\\\)*[()]/;

/** The parser takes a "$[" that isn't closed for text; bash reads on through the next words for the end of a sum. */
const OPEN_SUM = /(?:^|[^\\])(?:\\\\)*\$\[/;

function checkLiteral(text: string, isQuoted: boolean): Finding {
  if (OPEN_SUM.test(text)) return unreadable('Sums in $[...]');
  return ZSH_VARIABLE.test(text) || (!isQuoted && ZSH_GROUP.test(text))
    ? unreadable('Special forms of zsh')
    : undefined;
}

/** To git and others "-0O" is two options, and the rules would look for the second behind letters only. */
const HIDES_OPTION = /^-\w*\$\?./;

/** A pattern takes the names of files, which anybody may have chosen: it must not pick the program or an option. */
export function checkPatterns(words: readonly ShellWord[]): Finding {
  if (words[0]?.isPattern) return unreadable("Patterns in a program's name");
  if (words.some(({ value }) => HIDES_OPTION.test(value))) return unreadable('Letters behind a number in an option');
  const picksOption = ({ isPattern, text }: ShellWord) => isPattern && /^-(?!-[\w-]+=)/.test(text);
  return words.some(picksOption) ? unreadable("Unquoted *, ? and [...] in an option's name") : undefined;
}

/** With a brace zsh begins a group of commands: to it "{ls,/../x}" is a program in a folder named "ls,". */
export const checkProgramName = (word: Word): Finding =>
  word.text.startsWith('{') ? unreadable('Braces at the beginning of a command') : checkWordForExpansions(word);

/** Finds what makes a word depend on more than its own text. */
export function checkWordForExpansions(word: Word): Finding {
  if (!word.parts) return checkLiteral(word.text, false);
  return findExpansion(word.parts, word.text);
}

function findExpansion(parts: readonly WordPart[], found: string, isQuoted = false): Finding {
  for (const part of parts) {
    const reason =
      part.type === 'Literal'
        ? checkLiteral(part.text, isQuoted)
        : (EXPANSIONS[part.type]?.(found, part) ?? checkArithmetic(part, found));
    if (reason) return reason;
    const nested =
      'parts' in part && part.parts ? findExpansion(part.parts, found, part.type === 'DoubleQuoted') : undefined;
    if (nested) return nested;
  }
  return undefined;
}

/** A name in a sum is a variable, and the index of an array runs commands: $((a[$(rm x)])). */
function checkArithmetic(part: WordPart, found: string): Finding {
  if (part.type !== 'ArithmeticExpansion') return undefined;
  if (!/^\$\(\([\d\s+*/%()<>=!&|^~?:-]*\)\)$/.test(part.text)) return parameterExpansion(found);
  // The result of a sum may begin with a minus, which makes options of the letters behind it: $((0-1))O.
  const isWholeWord = found === part.text || found === `"${part.text}"`;
  return isWholeWord ? undefined : unreadable('Sums inside a longer word');
}
