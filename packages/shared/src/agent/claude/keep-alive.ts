export const DEFAULT_KEEP_ALIVE = true;

/** Whether sub-agents and shells go on in the background when a turn ends. */
export const resolveKeepBackgroundTasksAlive = (): boolean => DEFAULT_KEEP_ALIVE;
