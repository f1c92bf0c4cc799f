/*
 * Frames a card on the plane and handles its clicks, its arrival, its ports and its resizing.
 * Inside the frame, `CardContent` shows a folder, a glyph, or the whole chat or block, depending
 * on the scale and on `useInTurn`. A resize goes through the shared `live` state until the pointer
 * lets go, and only then to the canvas actions. If the content fails to draw, a plain text card
 * takes its place within the same frame.
 */
import { DrawGuard, PlainText } from '@velto/ui';
import { Handle, NodeResizeControl, Position, type NodeProps, type ResizeParams } from '@xyflow/react';
import { memo, useCallback, useState, type MouseEvent } from 'react';
import { useAirActions } from '../air-context.ts';
import { AirFolderCard } from '../frames/AirFolderCard.tsx';
import { AirBlockCard } from '../node/AirBlockCard.tsx';
import { AirChatNode } from '../node/AirChatNode.tsx';
import { ARRIVAL_STEP_MS } from '../state/canvas-store.ts';
import { CardGlyph } from './AirNodeGlyph.tsx';
import { SMALLEST } from './cards.ts';
import { isInView } from './geometry.ts';
import { isSimplified } from './node-lod.ts';
import { usePlaneCommands } from './plane-commands.ts';
import { usePlaneState, usePlaneValue } from './plane-state.ts';
import { screenSize } from './plane-view.ts';
import type { CardData, CardNode } from './use-flow-elements.ts';
import { useInTurn } from './use-in-turn.ts';

/**
 * A chat's editor is exempt from these in `handleClick`, so that a click into it can still bring a
 * covered composer into view.
 */
const CONTROLS = '[data-node-control="true"], button, a, input, textarea';

/** By a bar or the edge of the window. Whoever selects text there is not about to write. */
function isComposerCovered(card: Element): boolean {
  const composer = card.querySelector('[data-composer]')?.getBoundingClientRect();
  // The rectangle is already in window pixels, hence a viewport without shift or zoom. A card
  // without a composer never counts as covered.
  const isCovered = composer && !isInView(composer, screenSize(), { x: 0, y: 0, zoom: 1 });
  return Boolean(isCovered && getSelection()?.isCollapsed);
}

function Resizer({ data: { card } }: { data: CardData }) {
  const { store, live } = usePlaneState();
  const air = useAirActions();
  const { id } = card;
  const isChat = card.group !== undefined;
  const smallest = SMALLEST[isChat ? 'chat' : 'block'];
  // Each step replaces the whole map, so it holds this card alone. A block passes on only its
  // width, here and in `commit`.
  const follow = useCallback(
    (_event: unknown, { width, height }: ResizeParams) =>
      store.set(live, new Map([[id, isChat ? { width, height } : { width }]])),
    [store, live, id, isChat],
  );
  const commit = useCallback(
    (_event: unknown, { width, height }: ResizeParams) => {
      // Pointer moves give fractions at most zoom levels, so 412.6 is stored as 413.
      if (isChat) air.resizeGroup(id, { width: Math.round(width), height: Math.round(height) });
      else air.updateBlock(id, { width: Math.round(width) });
      // Cleared after the new size is handed over; the other way round, the card could fall back
      // to its old size in between.
      store.set(live, new Map());
    },
    [store, live, id, isChat, air],
  );
  return (
    <NodeResizeControl
      minWidth={smallest.width}
      minHeight={smallest.height}
      className="size-4 border-0 bg-transparent"
      onResize={follow}
      onResizeEnd={commit}
    />
  );
}

const CardContent = memo(function CardContent({ data, isSelected }: { data: CardData; isSelected: boolean }) {
  const { card, width, height, isZoomed, isEditing } = data;
  const isFar = isSimplified(
    usePlaneValue((state) => state.scale),
    isZoomed || isEditing,
  );
  const isWhole = useInTurn(!isFar, isZoomed || isEditing);
  // A card that comes into view nearby would show its glyph only for a moment.
  const [hasGlyph, setHasGlyph] = useState(isFar);
  // Setting state while rendering makes React start this component over at once, and the check
  // keeps that from looping. It is never set back, so a card once seen from afar keeps its glyph
  // while it waits to be drawn whole.
  if (isFar && !hasGlyph) setHasGlyph(true);
  const [block] = card.blocks;
  if (card.folder) return <AirFolderCard folder={card.folder} />;
  // A card without blocks ends here at any scale, as there is nothing to draw whole.
  if (!isWhole || !block) return <CardGlyph card={card} width={width} height={height} isBare={!hasGlyph} />;
  return (
    <>
      {card.group ? (
        <AirChatNode
          card={card}
          group={card.group}
          size={{ width, height }}
          isZoomed={isZoomed}
          isSelected={isSelected}
        />
      ) : (
        <AirBlockCard card={card} block={block} isEditing={isEditing} isSelected={isSelected} />
      )}
      {!isZoomed && <Resizer data={data} />}
    </>
  );
});

/** Instead of one that can't be drawn. It still moves, and can be deleted. */
function PlainCard({ card: { blocks, outputs }, width, height }: CardData) {
  // `join` makes text even of a prompt that isn't a string, so the fallback doesn't trip over the
  // same bad value: `['broken']` becomes "broken".
  const text = blocks.flatMap(({ id, prompt }) => [prompt, outputs[id] ?? '']).join('\n\n');
  return (
    <div className="bg-paper border-line overflow-auto rounded-xl border p-3" style={{ width, height }}>
      <PlainText text={text} />
    </div>
  );
}

/** What every card stands in. A drag redraws this, and never the card inside it. */
export const DraggableBlock = memo(function DraggableBlock({ data, selected }: NodeProps<CardNode>) {
  const { card, isZoomed, isMatch, arrivalIndex } = data;
  const plane = usePlaneCommands();
  const handleClick = (event: MouseEvent) => {
    const target = event.target as Element;
    const isWriting = card.group && target.closest('[data-editor]');
    // The clicks of a card's menus come here too, though they are drawn elsewhere.
    const isElsewhere = !event.currentTarget.contains(target) || (target.closest(CONTROLS) && !isWriting);
    // With its composer covered, even an open chat lets the click through to `zoomToGroup` below.
    const isInPlace = (isZoomed || isWriting) && !isComposerCovered(event.currentTarget);
    // Stopped here, the click doesn't reach the node around the card, nor the `onNodeClick` that
    // the plane sets.
    if (isElsewhere || isInPlace) return event.stopPropagation();
    // `detail` counts clicks in quick succession: the first on a header selects, the second goes
    // on to open the card.
    const isSelecting =
      event.shiftKey || event.metaKey || event.ctrlKey || (target.closest('header') && event.detail < 2);
    // Left to bubble, so that the library can do the selecting.
    if (card.folder || isSelecting) return undefined;
    // A chat opens at the first click, a block only at the second.
    if (card.group) plane.zoomToGroup(card.id);
    else if (event.detail > 1) void plane.reveal(card.id, 1);
    return card.group && event.stopPropagation();
  };
  // An index of 0 still marks an arrival, just without delay, hence the comparison with undefined.
  // The handles stand outside the guard, so a card that fails to draw keeps its connections.
  return (
    <div
      className="air-card relative"
      data-drag-id={card.id}
      data-selected={selected || undefined}
      data-match={isMatch || undefined}
      data-arriving={arrivalIndex}
      style={arrivalIndex === undefined ? undefined : { animationDelay: `${arrivalIndex * ARRIVAL_STEP_MS}ms` }}
      onClick={handleClick}
    >
      <DrawGuard text="" resetKey={card} fallback={<PlainCard {...data} />}>
        <CardContent data={data} isSelected={selected} />
      </DrawGuard>
      {!card.folder && (
        <>
          <Handle type="target" position={Position.Left} isConnectable={false} className="invisible" />
          <Handle type="source" position={Position.Right} className="air-port" />
        </>
      )}
    </div>
  );
});
