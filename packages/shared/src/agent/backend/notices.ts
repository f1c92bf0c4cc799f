/** The agent knows nothing of what stands before this notice. */
export const CONVERSATION_CLEARED = 'Memory cleared: the agent no longer knows the messages above.';
