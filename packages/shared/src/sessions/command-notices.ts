/** The agent knows nothing of what stands before this notice. */
export const CONVERSATION_CLEARED = 'Memory cleared: the agent no longer knows the messages above.';

export const COMMAND_REFUSED = 'This command was not run: it could change the agent in ways that the chat cannot show.';
