import { WORDLESS_COMMANDS } from '@velto/core/wordless-command';
import { isValidThinkingLevel, type ThinkingLevel } from '../../../config/models/thinking.ts';
import type { SlashCommand } from '../sdk-types.ts';

/** How a message goes to the program, which acts by itself on a leading "/name" and on every "@path". */
export type Delivery =
  | { as: 'text' | 'verbatim' | 'refused' }
  | { as: 'command'; text: string; changesModel?: boolean; thinkingLevel?: ThinkingLevel };

/** These commands only report, are followed by the session, or are prompts whose tool calls pass the gate. */
const HARMLESS = new Set(
  [
    ...WORDLESS_COMMANDS,
    'init code-review review security-review simplify verify debug batch run run-skill-generator',
    'deep-research dataviz claude-api workflow-authoring',
  ].flatMap((names) => names.split(' ')),
);
/** Those among them that the session follows: they run only with arguments that it can follow, too. */
const FOLLOWED = new Set(['model', 'effort', 'config', 'settings']);

const COMMAND = /^\s*\/(\S+)\s*([^]*)$/;
const MAY_BE_COMMAND = /^[\s\p{C}]*\//u;
/**
 * The program would attach the file: past the gate, and with no trace in the chat. Not every message is the user's.
 * Inside a word or a path, as in "node_modules/@types", it sees none.
 */
const MENTION = /(?<![\p{L}\p{N}/])@(?=\S)/gu;
const WORD_JOINER = '\u2060';

/** As a menu sends them, without arguments, these open a dialog of the program's own, and are refused. */
const isRefusedAlone = (name: string) => FOLLOWED.has(name) && name !== 'model';

const isOffered = ({ name, builtin }: SlashCommand) => !builtin || (HARMLESS.has(name) && !isRefusedAlone(name));

/** The names that no menu should show. */
export const withheldNames = (commands: SlashCommand[]): string[] =>
  commands.filter((command) => !isOffered(command)).map(({ name }) => name);

function followedCommand(name: string, argument: string, text: string): Delivery {
  if (name === 'model') return { as: 'command', text, changesModel: argument !== '' };
  if (name !== 'effort')
    return /^model=\S+$/.test(argument) ? { as: 'command', text, changesModel: true } : { as: 'refused' };
  const level = argument.toLowerCase();
  // The program knows no effort "off".
  if (isValidThinkingLevel(level) && level !== 'off') return { as: 'command', text, thinkingLevel: level };
  return { as: 'refused' };
}

/**
 * Of the program's own commands only the listed ones run. Any other, also a hidden one or one of a later version, could
 * change the agent or the user's settings while the session shows the old state.
 */
export async function decideDelivery(message: string, listCommands: () => Promise<SlashCommand[]>): Promise<Delivery> {
  if (!MAY_BE_COMMAND.test(message)) return { as: message.search(MENTION) === -1 ? 'text' : 'verbatim' };
  const [, name = '', argument = ''] = COMMAND.exec(message) ?? [];
  // A command can't be sent verbatim, so its mentions are spoilt instead.
  const text = message.replaceAll(MENTION, `${WORD_JOINER}@`);
  if (FOLLOWED.has(name)) return followedCommand(name, argument.trim(), text);
  if (HARMLESS.has(name)) return { as: 'command', text };
  const commands = await listCommands();
  const command = commands.find((one) => one.name === name) ?? commands.find((one) => one.aliases?.includes(name));
  if (!command) return { as: 'verbatim' };
  return command.builtin ? { as: 'refused' } : { as: 'command', text };
}
