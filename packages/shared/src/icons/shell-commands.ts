import { basename } from 'node:path';
import { parse } from 'shell-quote';

/** These run another command, which is the one worth showing. */
const PREFIX_COMMANDS = new Set([
  'sudo',
  'time',
  'nice',
  'nohup',
  'env',
  'timeout',
  'strace',
  'ltrace',
  'ionice',
  'taskset',
  'watch',
  'caffeinate',
]);
const SHELLS = new Set(['bash', 'zsh', 'sh']);

/** The commands of a line in order, such as "git" and "make" for `sudo git pull && make`. */
export function extractCommandNames(commandStr: string): string[] {
  return splitCommands(commandStr)
    .map(extractCommandName)
    .filter((name) => name !== undefined);
}

const QUOTED_OR_CHARACTER = /'[^']*'?|"(?:\\"|[^"])*"?|\\"|&&|\|\||[^]/g;
const SEPARATORS = new Set(['&&', '||', '|', ';']);

/** Splits at the separators outside quotes. */
export function splitCommands(commandStr: string): string[] {
  const commands = [''];
  for (const [piece] of commandStr.matchAll(QUOTED_OR_CHARACTER)) {
    if (SEPARATORS.has(piece)) commands.push('');
    else commands[commands.length - 1] += piece;
  }
  return commands.map((command) => command.trim()).filter(Boolean);
}

export function extractCommandName(subCommand: string): string | undefined {
  const words = shellWords(subCommand);
  let at = words.findIndex((word) => !isEnvAssignment(word));
  if (at < 0) return undefined;
  for (let name = commandOf(words[at]); name && PREFIX_COMMANDS.has(name); name = commandOf(words[at])) {
    at++;
    while (words[at]?.startsWith('-')) at++;
    if (name === 'timeout' && /^\d/.test(words[at] ?? '')) at++;
  }
  const name = commandOf(words[at]);
  const script = name && SHELLS.has(name) ? inlineScript(words.slice(at + 1)) : undefined;
  return script ? extractCommandName(script) : name;
}

function shellWords(command: string): string[] {
  try {
    // Variables stay as written, so that "$HOME/bin/tool" still ends in "tool".
    return parse(command, (name) => `$${name}`).filter((token) => typeof token === 'string');
  } catch {
    return [];
  }
}

function isEnvAssignment(word: string): boolean {
  return /^[a-z_]\w*=/i.test(word);
}

function commandOf(word: string | undefined): string | undefined {
  return word && basename(word);
}

function inlineScript(args: string[]): string | undefined {
  const flag = args.findIndex((arg) => arg.startsWith('-') && arg.includes('c'));
  return flag < 0 ? undefined : args[flag + 1];
}
