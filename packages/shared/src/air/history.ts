import { applyCanvasChanges, canvasChanges, hasChanges } from './changes.ts';
import { chatNodeOf, isLive } from './canvas.ts';
import { CLEARANCE_X, rightEdge } from './layout.ts';
import type { AirCanvas } from './types.ts';

/** The canvas right before and right after one edit. Only what differs between the two is ever taken back. */
interface HistoryStep {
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

/** The step may be an old one, and out of sight. What was answered since is found in the bin, and not lost. */
function binAnswers(before: AirCanvas, after: AirCanvas): AirCanvas {
  const left = new Set(after.blocks.map(({ id }) => id));
  // The answer of a copy is older than the copy, and also in the original.
  const answered = before.blocks.filter(
    (block) => isLive(block) && !left.has(block.id) && block.status === 'done' && (block.ranAt ?? 0) > block.createdAt,
  );
  if (answered.length === 0) return after;
  const deletedAt = Date.now();
  // A message has no place of its own, and would come back on top of its chat.
  const free = rightEdge(after) + CLEARANCE_X;
  const binned = answered.map((block) => ({ ...block, deletedAt, x: chatNodeOf(before, block.id) ? free : block.x }));
  return { ...after, blocks: [...after.blocks, ...binned] };
}

/** The step that leads back is made anew, so that a block returns as it was when it went, with its run's state. */
function reverse(step: HistoryStep, current: AirCanvas): HistoryStep {
  const after = applyCanvasChanges(current, canvasChanges(step.after, step.before));
  return { before: current, after: binAnswers(current, after) };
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
