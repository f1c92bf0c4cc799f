/** Of Claude's program. It lists its commands, but doesn't say which of them are no prompts. */
export const WORDLESS_COMMANDS: readonly string[] = [
  'compact clear reset new',
  'model effort config settings',
  'usage cost stats context recap reload-skills reload-plugins',
].flatMap((names) => names.split(' '));
const WORDLESS_COMMAND = new RegExp(`^\\s*/(${WORDLESS_COMMANDS.join('|')})(\\s|$)`);

/** Whether who writes this passes over a question that waits, instead of answering it. */
export const beginsWithWordlessCommand = (message: string): boolean => WORDLESS_COMMAND.test(message);

/** A message that empties the agent's memory, and what it asks after that; nothing for any other. */
export function readClearing(message: string): { command: string; question: string } | undefined {
  const [, command, question = ''] = /^\s*(\/(?:clear|reset|new))(?:\s+([^]*))?$/.exec(message) ?? [];
  return command === undefined ? undefined : { command, question };
}

/**
 * Whether nothing may be added behind what the user typed: in "/clear" it would vanish, and yet count as sent, and
 * "/model haiku" would name a model that doesn't exist.
 */
export const isWordlessCommand = (message: string): boolean =>
  beginsWithWordlessCommand(message) && !readClearing(message)?.question;
