import { useIsNarrowerThan } from '../../lib/use-window-width.ts';

/** Whether the window is too narrow for a list beside a chat. */
export const useCompactMode = (): boolean => useIsNarrowerThan(768);
