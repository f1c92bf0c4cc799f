import type {
  AndOr,
  Command,
  CompoundList,
  For,
  ParsedScript,
  Pipeline,
  PipelineNode,
  Redirected,
  Redirection,
  Statement,
  Word,
} from 'unbash';
import type { ValidationReason, WriteExemption } from '../types.ts';
import { expandBraces } from './braces.ts';
import { readPrintedText } from './here-text.ts';
import { checkRedirect } from './redirects.ts';
import { LINE_START, toCommand, type CommandJudge, type SimpleCommand } from './simple-command.ts';
import { fillIn, type LineValues } from './variables.ts';
import { checkPatterns, checkProgramName, checkWordForExpansions, readWord, type ShellWord } from './words.ts';

interface LineRules {
  judge: CommandJudge;
  mayWriteTo?: WriteExemption | undefined;
}

interface Walk extends LineRules {
  source: string;
  /** Where the words and redirections stand that were checked. */
  read: Span[];
  values: LineValues;
  /** Every command so far. */
  judged: SimpleCommand[];
  fedBy: () => readonly SimpleCommand[];
  shell: {
    /** Of these one is the last that has run in it. */
    last: Iterable<SimpleCommand>;
  };
}

interface Span {
  pos: number;
  end: number;
}

type Node = Statement | AndOr | PipelineNode;
type Finding = ValidationReason | undefined;

/** The first thing in the line that the rules don't let pass. */
export function checkScript(script: ParsedScript, source: string, rules: LineRules): Finding {
  const walk: Walk = {
    ...rules,
    source,
    read: [],
    values: new Map(),
    judged: [],
    fedBy: () => [],
    shell: { last: [LINE_START] },
  };
  return (
    checkList(script, walk) ??
    checkGaps(walk, { pos: 0, end: source.length }, walk.read, BETWEEN_COMMANDS, AFTER_COMMANDS)
  );
}

// Brackets close before an operator and open after it. Elsewhere bash finds a fault, but zsh a pattern: "ls (#&rm x".
const BLANK = String.raw`(?:[ \t]|\\\n)*`;
const CLOSING = String.raw`${BLANK}(?:\)${BLANK})*(?:#[^\n]*)?`;
const OPERATORS = String.raw`(?:(?:;|&&|\|\||\|&?|\n)${BLANK}(?:#[^\n]*)?)*`;
const GROUPING = String.raw`(?:[(!]${BLANK})*`;
// Once: to zsh the second "time" is a program.
const OPENING = String.raw`${GROUPING}(?:time(?: -p)?(?= )${BLANK}${GROUPING})?`;
const BETWEEN_COMMANDS = new RegExp(`^${CLOSING}${OPERATORS}${OPENING}$`);
const AFTER_COMMANDS = new RegExp(`^${CLOSING}${OPERATORS}$`);
const BETWEEN_WORDS = /^(?:[ \t]|\\\n)*$/;

/** The parser passes over what it finds odd, as a lone "(", and a shell may make something of it. */
function checkGaps({ source }: Walk, whole: Span, parts: readonly Span[], between: RegExp, after = between): Finding {
  let last = whole.pos;
  for (const [index, part] of [...parts, { pos: whole.end, end: whole.end }].entries()) {
    const gap = source.slice(last, part.pos);
    const isFine = (index === parts.length ? after : between).test(gap);
    if (!isFine) return { type: 'parse_error', error: `Unexpected "${gap.trim()}"` };
    last = part.end;
  }
  return undefined;
}

function checkList({ commands }: ParsedScript | CompoundList, rules: Walk): Finding {
  return first(commands, (node) => checkNode(node, rules));
}

function checkNode(node: Node, rules: Walk): Finding {
  switch (node.type) {
    case 'Statement':
      return node.background ? BACKGROUND : checkNode(node.command, rules);
    case 'AndOr':
      return checkAndOr(node, rules);
    case 'Pipeline':
      return checkPipeline(node, rules);
    case 'Subshell':
      return inSubshell(rules, () => checkList(node.body, rules));
    case 'Redirected':
      return checkRedirected(node, rules);
    case 'For':
      return checkLoop(node, rules);
    case 'Command':
      return checkCommand(node, rules);
    default:
      // Never skipped: what is not known to be harmless is not.
      return unsupported(node.type);
  }
}

/** Each of them may be the last that runs. */
function checkAndOr({ commands, operators }: AndOr, rules: Walk): Finding {
  const { shell } = rules;
  const last = new Set<SimpleCommand>();
  for (const [index, command] of commands.entries()) {
    const finding = checkNode(command, rules);
    if (finding) return finding;
    for (const each of shell.last) last.add(each);
    if (operators[index] === '||') shell.last = last;
  }
  shell.last = last;
  return undefined;
}

function checkPipeline({ commands }: Pipeline, rules: Walk): Finding {
  if (commands.length === 1) return checkNode(commands[0]!, rules);
  const { shell, judged } = rules;
  const before = shell.last;
  const start = judged.length;
  const finding = first<Node>(commands, (command) => {
    shell.last = before;
    return checkNode(command, { ...rules, fedBy: feedSince(start, rules) });
  });
  // The last one runs in the shell itself where that is zsh.
  shell.last = [...before, ...shell.last];
  return finding;
}

function inSubshell({ shell }: Walk, check: () => Finding): Finding {
  const before = shell.last;
  const finding = check();
  shell.last = before;
  return finding;
}

/** Not a name that means something to a shell: to zsh "path" says where programs lie. */
const LOOP_NAME = /^(?:[a-z]{1,3}\d?|file|name|item|folder|package|module|branch|commit|test|word|page)$/;
const LOOP_VALUE = /^(?![-~])[\w.,/:@%+=*?-]+$|^-[\w-]+$/;
const BEFORE_BODY = /^[ \t]*[;\n]\s*do\s+$/;
const MOST_ROUNDS = 50;

/** Each round is checked as if its commands stood there one after the other. */
function checkLoop({ name, wordlist = [], body, pos, end }: For, walk: Walk): Finding {
  const { source, shell } = walk;
  const words = wordlist.map((word) => fillIn(word, walk.values).word);
  const finding = first(words, checkWordForExpansions);
  if (finding) return finding;
  const values = words.flatMap(expandBraces).map(readWord);
  const [start, last] = [wordlist[0]?.pos ?? end, wordlist.at(-1)?.end ?? end];
  const isPlain =
    LOOP_NAME.test(name.text) &&
    // The inner loop would leave its last value to the rest of the outer one.
    !walk.values.has(name.text) &&
    values.length <= MOST_ROUNDS &&
    values.every(({ text }) => LOOP_VALUE.test(text)) &&
    /^for[ \t]+\w+[ \t]+in[ \t]+$/.test(source.slice(pos, start)) &&
    BEFORE_BODY.test(source.slice(last, body.pos)) &&
    source.slice(end - 4, end) === 'done';
  if (!isPlain) return unsupported('For');
  const gaps = checkGaps(walk, { pos: start, end: last }, wordlist, BETWEEN_WORDS);
  if (gaps) return gaps;
  walk.read.push({ pos, end: body.pos });
  const before = shell.last;
  for (const [round, { text, isPattern }] of values.entries()) {
    const read = round === 0 ? walk.read : [];
    const filled = new Map([...walk.values, [name.text, { text, isOpen: isPattern }]]);
    const found = checkList(body, { ...walk, read, values: filled });
    if (found) return found;
  }
  walk.read.push({ pos: end - 4, end });
  shell.last = [...before, ...shell.last];
  return undefined;
}

function checkRedirected({ command, redirects }: Redirected, rules: Walk): Finding {
  if (command.type !== 'Subshell') return unsupported(command.type);
  const start = rules.judged.length;
  const finding =
    first(redirects, (redirect) => checkFile(redirect, rules)) ??
    inSubshell(rules, () => checkList(command.body, { ...rules, fedBy: feedSince(start, rules) }));
  rules.read.push(...redirects);
  return finding;
}

const CAT: ShellWord = { value: 'cat', text: 'cat', isPattern: false };

/** The shell opens a file for a program's input, which shows no less of it than "cat" does. */
function checkFile(redirect: Redirection, walk: Walk): Finding {
  const finding = checkRedirect(redirect, walk.mayWriteTo);
  if (finding || redirect.operator !== '<' || !redirect.target || redirect.target.value === '/dev/null') return finding;
  return judge(toCommand([CAT, readWord(redirect.target)]), walk);
}

function judge(command: SimpleCommand, { judged, judge }: Walk): Finding {
  judged.push(command);
  return judge(command);
}

/** A function: a line can hold thousands of commands, each fed by all before it. */
function feedSince(start: number, { fedBy, judged }: Walk): Walk['fedBy'] {
  const end = judged.length;
  return () => [...fedBy(), ...judged.slice(start, end)];
}

function checkCommand(node: Command, walk: Walk): Finding {
  const { name, prefix } = node;
  const parts = [...prefix, ...(name ? [name] : []), ...node.suffix];
  walk.read.push(...parts);
  const start = walk.judged.length;
  const split = new Set<Word>();
  const fill = (word: Word): Word => {
    const { word: filled, isSplit } = fillIn(word, walk.values);
    if (isSplit) split.add(filled);
    return filled;
  };
  const suffix = node.suffix.map((item) => {
    if (item.type === 'Word') return fill(readPrintedText(item, walk.source));
    return 'target' in item && item.target ? { ...item, target: fill(item.target) } : item;
  });
  const finding =
    checkGaps(walk, node, parts, BETWEEN_WORDS) ??
    (name && checkProgramName(name)) ??
    first([...prefix, ...suffix], (item) => {
      if (item.type === 'Word') return checkWordForExpansions(item);
      return item.type === 'Assignment' ? checkAssignment(item.text) : checkFile(item, walk);
    });
  if (finding) return finding;
  const expanded = [...(name ? [name] : []), ...suffix.filter((item) => item.type === 'Word')].flatMap((word) => {
    const filled = expandBraces(word);
    if (split.has(word)) for (const each of filled) split.add(each);
    return filled;
  });
  const words = expanded.map((word) => (split.has(word) ? { ...readWord(word), ...SPLIT } : readWord(word)));
  const command = { ...toCommand(words), fedBy: feedSince(start, walk), after: walk.shell.last };
  walk.shell.last = [command];
  return first(expanded, checkWordForExpansions) ?? checkPatterns(words) ?? judge(command, walk);
}

const SPLIT = { isPattern: true, isSplit: true };

const BACKGROUND: ValidationReason = {
  type: 'background_execution',
  explanation: 'Background execution (&) runs commands asynchronously which could hide malicious activity',
};

/** Agents set these for builds and tests. No program learns from them what else to load or to start. */
const PLAIN_VARIABLE = new RegExp(
  `^(?:(?:${[
    'CI|NODE_ENV|DEBUG|PORT|NO_COLOR|FORCE_COLOR|RUST_LOG|RUST_BACKTRACE',
    'PYTHONUNBUFFERED|PYTHONDONTWRITEBYTECODE|CGO_ENABLED|GOOS|GOARCH|LC_ALL',
  ].join('|')})=[\\w.:-]*|(?:GIT_)?PAGER=cat)$`,
);

function checkAssignment(text: string): Finding {
  if (PLAIN_VARIABLE.test(text)) return undefined;
  return {
    type: 'env_assignment',
    explanation: `Environment variable assignment "${text}" modifies command behavior (e.g., PATH hijacking, LD_PRELOAD injection)`,
  };
}

const unsupported = (type: string): ValidationReason => ({
  type: 'parse_error',
  error: `Unsupported shell construct: "${type}". Only simple commands, pipelines, logical expressions (&&/||), and subshells are supported in Explore mode`,
});

function first<T>(items: readonly T[], check: (item: T) => Finding): Finding {
  for (const item of items) {
    const finding = check(item);
    if (finding) return finding;
  }
  return undefined;
}
