import {
  applyCanvasChanges,
  canvasChanges,
  withRunFields,
  type AirBlock,
  type AirCanvas,
} from '@velto/shared/air/spec';
import { compact } from '@velto/shared/utils/compact';
import { isSameJson, isSameList } from '@velto/shared/utils/same';

/** One canvas three times. What differs between two of them is what the engine has yet to confirm, or to be told. */
export interface CanvasDraft {
  stored: AirCanvas;
  /** With the changes that are on their way. */
  sent: AirCanvas;
  /** With all of the user's changes. */
  edited: AirCanvas;
}

export const draftOf = (canvas: AirCanvas): CanvasDraft => ({ stored: canvas, sent: canvas, edited: canvas });

function keepRecords<T extends { id: string }>(next: T[] | undefined, known: T[] = []): T[] | undefined {
  const byId = new Map(known.map((record) => [record.id, record]));
  const kept = next?.map((record) => {
    const old = byId.get(record.id);
    return old && isSameJson(old, record) ? old : record;
  });
  return kept && isSameList(kept, known) ? known : kept;
}

/** What came over the wire is all new objects; what didn't change must not be drawn again. */
function keepUnchanged(next: AirCanvas, known: AirCanvas): AirCanvas {
  return compact({
    ...next,
    blocks: keepRecords(next.blocks, known.blocks) ?? [],
    edges: isSameJson(next.edges, known.edges) ? known.edges : next.edges,
    groups: keepRecords(next.groups, known.groups),
    frames: keepRecords(next.frames, known.frames),
    folders: keepRecords(next.folders, known.folders),
  });
}

const carryOver = (before: AirCanvas, after: AirCanvas, onto: AirCanvas) =>
  before === after ? onto : applyCanvasChanges(onto, canvasChanges(before, after));

/** The engine's canvas, with the user's unconfirmed changes on top. */
export function withStored(draft: CanvasDraft, incoming: AirCanvas): CanvasDraft {
  const stored = keepUnchanged(incoming, draft.edited);
  const sent = carryOver(draft.stored, draft.sent, stored);
  return { stored, sent, edited: carryOver(draft.sent, draft.edited, sent) };
}

/** What was on its way has arrived. A push that overtook the answer holds it already. */
export function withConfirmed(draft: CanvasDraft, answer: AirCanvas): CanvasDraft {
  const newest = answer.updatedAt < draft.stored.updatedAt ? draft.stored : answer;
  return withStored({ ...draft, stored: draft.sent }, newest);
}

export function withRun(draft: CanvasDraft, pushed: AirBlock): CanvasDraft {
  const take = (canvas: AirCanvas): AirCanvas => ({
    ...canvas,
    blocks: canvas.blocks.map((block) => (block.id === pushed.id ? withRunFields(block, pushed) : block)),
  });
  const stored = take(draft.stored);
  const sent = draft.sent === draft.stored ? stored : take(draft.sent);
  return { stored, sent, edited: draft.edited === draft.sent ? sent : take(draft.edited) };
}
