import { applyCanvasChanges, canvasChanges, hasChanges } from './changes.ts';
import type { AirCanvas } from './types.ts';

/** The canvas right before and right after one edit. Only what differs between the two is ever taken back. */
export interface HistoryStep {
  before: AirCanvas;
  after: AirCanvas;
  /** Edits of one gesture that follow each other are one step. */
  gesture?: string;
}

export interface History {
  past: HistoryStep[];
  future: HistoryStep[];
}

export interface HistoryMove {
  history: History;
  canvas: AirCanvas;
}

export const emptyHistory = (): History => ({ past: [], future: [] });

export function remember(history: History, step: HistoryStep, limit: number): History {
  const changes = canvasChanges(step.before, step.after);
  if (!hasChanges(changes)) return history;
  const last = history.past.at(-1);
  if (!last || step.gesture === undefined || last.gesture !== step.gesture) {
    return { past: [...history.past, step].slice(-limit), future: [] };
  }
  // Not `step.after`, which also holds what others did during the gesture.
  const joined = { ...last, after: applyCanvasChanges(last.after, changes) };
  return { past: history.past.with(-1, joined), future: [] };
}

/** The step that leads back is made anew, so that a block returns as it was when it went, with its run's state. */
function reverse(step: HistoryStep, current: AirCanvas): HistoryStep {
  return { before: current, after: applyCanvasChanges(current, canvasChanges(step.after, step.before)) };
}

export function stepBack({ past, future }: History, current: AirCanvas): HistoryMove | undefined {
  const step = past.at(-1);
  if (!step) return undefined;
  const undone = reverse(step, current);
  return { canvas: undone.after, history: { past: past.slice(0, -1), future: [...future, undone] } };
}

export function stepForward({ past, future }: History, current: AirCanvas): HistoryMove | undefined {
  const step = future.at(-1);
  if (!step) return undefined;
  const redone = reverse(step, current);
  return { canvas: redone.after, history: { past: [...past, redone], future: future.slice(0, -1) } };
}
