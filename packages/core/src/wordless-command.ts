/** Of Claude's program. It lists its commands, but doesn't say which of them are no prompts. */
export const WORDLESS_COMMANDS: readonly string[] = [
  'compact clear reset new',
  'model effort config settings',
  'usage cost stats context recap reload-skills reload-plugins',
].flatMap((names) => names.split(' '));
const WORDLESS_COMMAND = new RegExp(`^\\s*/(${WORDLESS_COMMANDS.join('|')})(\\s|$)`);

/**
 * Whether nothing may be added behind what the user typed: in "/clear" it would vanish, and yet count as sent, and
 * "/model haiku" would name a model that doesn't exist.
 */
export const isWordlessCommand = (message: string): boolean => WORDLESS_COMMAND.test(message);
