import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';

/** "orphaned": the turn that owned the task ended first. */
export type BackgroundTaskStatus = 'running' | 'completed' | 'failed' | 'stopped' | 'orphaned';

export interface BackgroundTask {
  /** Of the task, or of the shell. */
  id: string;
  type: 'agent' | 'shell' | 'workflow';
  /** The tool call that started it. */
  toolUseId: string;
  workflowId?: string;
  agentsCompleted?: number;
  agentTypesCompleted?: string[];
  startTime: number;
  /** When the server last named it among what still runs. */
  toldAt?: number;
  elapsedSeconds: number;
  intent?: string;
  status: BackgroundTaskStatus;
  completedAt?: number;
  outputFile?: string;
  summary?: string;
}

export const backgroundTasksAtomFamily = atomFamily((_sessionId: string) => atom<readonly BackgroundTask[]>([]));

export interface BackgroundFinishedEntry {
  sessionId: string;
  title: string;
  finishedAt: number;
  /** Without one it has simply finished. */
  outcome?: 'failed' | 'asks';
}

/** Sessions that finished while no panel showed them, oldest first. */
export const backgroundFinishedAtom = atom<readonly BackgroundFinishedEntry[]>([]);

export const dismissBackgroundFinishedAtom = atom(null, (get, set, sessionId: string) => {
  const queue = get(backgroundFinishedAtom);
  const rest = queue.filter((entry) => entry.sessionId !== sessionId);
  if (rest.length < queue.length) set(backgroundFinishedAtom, rest);
});

export const pushBackgroundFinishedAtom = atom(null, (get, set, entry: BackgroundFinishedEntry) => {
  set(dismissBackgroundFinishedAtom, entry.sessionId);
  set(backgroundFinishedAtom, [...get(backgroundFinishedAtom), entry]);
});
