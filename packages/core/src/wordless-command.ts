const WORDLESS_COMMANDS =
  'compact|clear|reset|new|model|effort|config|settings|usage|cost|stats|context|recap|reload-skills|reload-plugins';
const WORDLESS_COMMAND = new RegExp(`^\\s*/(${WORDLESS_COMMANDS})(\\s|$)`);

/**
 * Whether nothing may be added behind what the user typed: in "/clear" it would vanish, and yet count as sent, and
 * "/model haiku" would name a model that doesn't exist.
 */
export const isWordlessCommand = (message: string): boolean => WORDLESS_COMMAND.test(message);
