import { frameDepth, type AirCanvas, type AirFrame } from '@velto/shared/air/spec';
import { railsOf } from '../node/slots.tsx';
import { cardsByBlock, type Box, type Card } from '../plane/cards.ts';
import { boundsOf, grown, holds } from '../plane/geometry.ts';
import type { Point } from '../state/edit-operations.ts';

const PAD = 28;
const HEADER = 34;
const NEST_STEP = 44;
const GROUP_LEFT_RAIL = 52;
const GROUP_SIDE_RAIL = 188;

type Boxes = ReadonlyMap<string, Box>;

export interface FramePlace {
  frame: AirFrame;
  members: Card[];
  bounds: Box;
}

/** Finding the rails reads a chat's answers, and frames are placed anew with each move of a drag. */
const knownRails = new WeakMap<Card, ReturnType<typeof railsOf>>();

function withRails(card: Card, box: Box): Box {
  if (!card.group) return box;
  const rails = knownRails.get(card) ?? railsOf(card);
  knownRails.set(card, rails);
  const left = rails.left ? GROUP_LEFT_RAIL : 0;
  return { ...box, x: box.x - left, width: box.width + left + (rails.right ? GROUP_SIDE_RAIL : 0) };
}

export function frameBounds(members: readonly Card[], boxes: Boxes, depth: number): Box | undefined {
  const around = boundsOf(
    members.flatMap((card) => {
      const box = boxes.get(card.id);
      return box ? [withRails(card, box)] : [];
    }),
  );
  const padded = around && grown(around, PAD + depth * NEST_STEP);
  return padded && { ...padded, y: padded.y - HEADER, height: padded.height + HEADER };
}

/** What of a frame's place doesn't change during a drag. */
export function frameMembers(canvas: AirCanvas, cards: readonly Card[]) {
  const holders = cardsByBlock(cards);
  return (canvas.frames ?? []).map((frame) => ({
    frame,
    members: [...new Set(frame.blockIds.flatMap((id) => holders.get(id) ?? []))],
    depth: frameDepth(frame, canvas),
  }));
}

/** A frame's rectangle follows from its cards and is never stored; without any it has none. */
export const placeFrames = (frames: ReturnType<typeof frameMembers>, boxes: Boxes): FramePlace[] =>
  frames.flatMap(({ frame, members, depth }) => {
    const bounds = frameBounds(members, boxes, depth);
    return bounds ? [{ frame, members, bounds }] : [];
  });

/** The innermost frame around a point. */
export function frameAt(point: Point, canvas: AirCanvas, cards: readonly Card[], boxes: Boxes): AirFrame | undefined {
  const around = placeFrames(frameMembers(canvas, cards), boxes).filter(({ bounds }) => holds(bounds, point));
  return around.toSorted((a, b) => a.bounds.width - b.bounds.width)[0]?.frame;
}
