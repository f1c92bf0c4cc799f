/*
 * Draws the canvas as seen from far away, with one plain element for a card and one SVG path for
 * the connections. Both parts read the shared plane state: the card gets its size and match flag
 * through its node data, while the lines are worked out from the same cards and boxes. A double
 * click hands control to the plane commands, which move the view in.
 */
import { isWaiting } from '@velto/shared/air/spec';
import { i18n } from '@velto/shared/i18n/instance';
import { escapeToLine } from '@velto/ui';
import { ViewportPortal, type NodeProps } from '@xyflow/react';
import { memo } from 'react';
import { useAir } from '../air-context.ts';
import { nodeTitle } from '../node/node-input.ts';
import { linksOf, type Card } from './cards.ts';
import { usePlaneCommands } from './plane-commands.ts';
import { usePlaneValue } from './plane-state.ts';
import type { CardNode } from './use-flow-elements.ts';

/**
 * A crowded canvas from far away. Each port, clipped box and drawing of its own is sorted into the browser's layers
 * anew in every frame of a move, so here a card is one element and all connections are one line.
 */

const TITLE_SIZES_PER_WIDTH = 11;

/**
 * Waiting outranks running, wherever in the card it occurs. An error counts only in the last
 * block, so one followed by a finished block shows no state.
 */
function stateOf({ blocks }: Card): string | undefined {
  if (blocks.some(({ status }) => isWaiting(status))) return 'waiting';
  if (blocks.some(({ status }) => status === 'running')) return 'running';
  return blocks.at(-1)?.status === 'error' ? 'failed' : undefined;
}

export const DistantCard = memo(function DistantCard({ data, selected }: NodeProps<CardNode>) {
  const { card, width, height, isMatch } = data;
  const plane = usePlaneCommands();
  const approach = () => (card.group ? plane.zoomToGroup(card.id) : void plane.reveal(card.id, 1));
  return (
    <div
      className="air-card air-distant"
      data-drag-id={card.id}
      data-selected={selected || undefined}
      data-match={isMatch || undefined}
      onDoubleClick={approach}
      data-state={stateOf(card)}
      style={{ width, height, fontSize: width / TITLE_SIZES_PER_WIDTH, color: card.group?.color }}
    >
      {escapeToLine(nodeTitle(card)) || i18n.t(card.group ? 'menu.newChat' : 'air.block')}
    </div>
  );
});

export function DistantLinks() {
  const { edges } = useAir().canvas;
  const cards = usePlaneValue((state) => state.cards);
  const boxes = usePlaneValue((state) => state.boxes);
  const lines = linksOf(edges, cards).map(({ source, target }) => {
    const [from, to] = [boxes.get(source), boxes.get(target)];
    // Runs from the middle of the right side to the middle of the left. Boxes of 340 by 260 at x 0
    // and x 600, both at y 0, give M340 130L600 130. Each piece starts with its own M, so joining
    // them draws no line between two links.
    return from && to ? `M${from.x + from.width} ${from.y + from.height / 2}L${to.x} ${to.y + to.height / 2}` : '';
  });
  return (
    <ViewportPortal>
      <svg aria-hidden className="pointer-events-none absolute -z-1 size-px overflow-visible">
        <path className="air-edge-line" d={lines.join('')} />
      </svg>
    </ViewportPortal>
  );
}
