/** Older files tell it by these words alone. */
const CLEARED_BEFORE = 'Memory cleared: the agent no longer knows the messages above.';

interface Notice {
  role?: string;
  /** The role in a file. */
  type?: string;
  content: string;
  statusType?: string;
}

/** The agent knows nothing of what stands before such a notice. */
export const tellsOfClearing = ({ role, type = role, content, statusType }: Notice): boolean =>
  statusType === 'memory_cleared' || (type === 'info' && content === CLEARED_BEFORE);
