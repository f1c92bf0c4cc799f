import { persistedAtom } from './persisted.ts';

/** Outlives its shell: after a restart the same record gets a fresh one. */
export interface TerminalEntry {
  id: string;
  title: string;
  /** The home folder when absent. */
  cwd?: string;
  projectId?: string;
  createdAt: number;
}

export const terminalsByWorkspaceAtom = persistedAtom<Record<string, TerminalEntry[]>>('terminals', {});
