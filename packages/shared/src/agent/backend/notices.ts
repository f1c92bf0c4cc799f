export const REPEATED_CALL_IDS =
  "The model's server gives several tool calls the same id, so the model cannot see all of their results and may be wrong. Choose another connection for this work.";

export const CUT_OFF = 'The answer was cut off at the output limit. Ask the agent to go on.';

export const EMPTY_ANSWER = 'The model gave an empty answer. Ask again, or choose another model.';

/** Cursor's program has no way to ask, so a chat in Ask mode would promise what doesn't happen. */
export const ASKS_NOBODY = 'The Cursor agent does not ask before it changes something. It decides that by itself.';

/** The provider names a number of tools, and users know only what brings them. */
export const tooManyTools = (reason: string): string =>
  `This chat's connectors bring more tools than the model takes. Switch off those that you don't need here.\n\n${reason}`;
