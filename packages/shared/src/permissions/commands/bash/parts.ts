import { wordsAfterScript } from './sed-script.ts';
import { commandBaseName, toCommand, type SimpleCommand } from './simple-command.ts';
import type { ShellWord } from './words.ts';

const TIMEOUT = /^timeout \d+(?:\.\d+)?[smh]? /;

/** The program that it gives its time to, or the command itself. */
export function behindTimeout(command: SimpleCommand): SimpleCommand {
  const [program, ...args] = command.words.slice(2);
  return program && !program.isPattern && TIMEOUT.test(command.text) ? toCommand([program, ...args]) : command;
}

/** The path that find puts in the place of "{}" begins with the one that it was given, so it can be no option. */
const FOUND: ShellWord = { value: './*', text: './*', isPattern: true };
const HOLDS_FOUND = /.\{\}|\{\}./s;

/** The search itself, and what it starts for the files that it finds. */
function partsOfFind({ words }: SimpleCommand): SimpleCommand[] | undefined {
  const search: ShellWord[] = [];
  const started: SimpleCommand[] = [];
  for (let at = 0; at < words.length; at++) {
    if (words[at]!.value !== '-exec') {
      search.push(words[at]!);
      continue;
    }
    const start = at + 1;
    at = words.findIndex(({ value }, index) => index >= start && (value === ';' || value === '+'));
    const told = words.slice(start, at);
    // Some take any "+" for the end, others only one behind "{}".
    if (at < 0 || (words[at]!.value === '+' && told.at(-1)?.value !== '{}')) return undefined;
    // A file may be named like the end, and in a longer word the path may begin anything.
    if (told.some(({ value, isPattern }) => isPattern || HOLDS_FOUND.test(value))) return undefined;
    started.push(toCommand(told.map((word) => (word.value === '{}' ? FOUND : word))));
  }
  return started.length > 0 ? [toCommand(search), ...started] : undefined;
}

/** With a script that only changes the output, sed does no more than with "p". */
function partsOfSed({ words, text }: SimpleCommand): SimpleCommand[] | undefined {
  const files = wordsAfterScript(words.slice(1));
  const plain = files && toCommand([words[0]!, { value: 'p', text: 'p', isPattern: false }, ...files]);
  return plain && plain.text !== text ? [plain] : undefined;
}

function findParts(command: SimpleCommand): SimpleCommand[] | undefined {
  if (command.name === 'find') return partsOfFind(command);
  if (command.name === 'sed') return partsOfSed(command);
  const program = behindTimeout(command);
  return program === command ? undefined : [program];
}

/**
 * The simpler commands that one comes down to: it only reads where each of them does. Not with git, which is kept from
 * starting a repository's programs only where the shell itself starts it.
 */
export function partsOf(command: SimpleCommand): SimpleCommand[] | undefined {
  const parts = findParts(command);
  return parts?.some(({ name, words }) => commandBaseName(name) === 'git' || words[0]?.isPattern) ? undefined : parts;
}
