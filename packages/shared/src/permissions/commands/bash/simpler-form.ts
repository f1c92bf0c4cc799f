import { wordsAfterScript } from './sed-script.ts';
import { commandBaseName, toCommand, type SimpleCommand } from './simple-command.ts';

const TIMEOUT = /^timeout \d+(?:\.\d+)?[smh]? /;

/** The program that it gives its time to, or the command itself. */
export function behindTimeout(command: SimpleCommand): SimpleCommand {
  const [program, ...args] = command.words.slice(2);
  return program && !program.isPattern && TIMEOUT.test(command.text) ? toCommand([program, ...args]) : command;
}

/** The program that "uv run", "bundle exec" and their like start, as "bun run rm -r a" does; otherwise the command itself. */
export function behindRun(command: SimpleCommand): SimpleCommand {
  const [, action, ...args] = command.words;
  const start = /^(?:run|exec)$/.test(action?.value ?? '') ? args.findIndex(({ value }) => !value.startsWith('-')) : -1;
  return start < 0 ? command : toCommand(args.slice(start));
}

/** With a script that only changes the output, sed does no more than with "p". */
function withPlainScript(command: SimpleCommand): SimpleCommand {
  const [sed, ...args] = command.words;
  const files = wordsAfterScript(args);
  return sed && files ? toCommand([sed, { value: 'p', text: 'p', isPattern: false }, ...files]) : command;
}

/**
 * The simpler command that one comes down to: it only reads where the other does. Not git, which is kept from starting
 * a repository's programs only where the shell itself starts it.
 */
export function simplerForm(command: SimpleCommand): SimpleCommand | undefined {
  const simpler = command.name === 'sed' ? withPlainScript(command) : behindTimeout(command);
  return simpler.text === command.text || commandBaseName(simpler.name) === 'git' ? undefined : simpler;
}
