import type { Ground } from '../ground.ts';
import { SessionHistory } from './history.ts';
import { SessionProperties } from './properties.ts';
import { ReadState } from './read-state.ts';

/** A session's record: what was said in it, what it is, and what of it was read. */
export function createRecords(ground: Ground) {
  const history = new SessionHistory(ground);
  const readState = new ReadState({ ...ground, history });
  const properties = new SessionProperties({ ...ground, history, readState });
  return { ...ground, history, readState, properties };
}

export type SessionRecords = ReturnType<typeof createRecords>;
