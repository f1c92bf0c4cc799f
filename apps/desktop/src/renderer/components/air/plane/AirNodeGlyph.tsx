/*
 * Draws the small form of a card: a frame with its title, cost and state, and in it a cover image
 * or a preview of its text. `CardGlyph` derives the text size from the plane's scale and leaves
 * the body out where the text would be too small to read. `GlyphBody` then chooses between the
 * image, bare text for a block and Markdown for a chat.
 */
import { isWaiting } from '@velto/shared/air/spec';
import { AirNodeCard, cn, Markdown, screenSize } from '@velto/ui';
import { memo, useDeferredValue } from 'react';
import { useTranslation } from 'react-i18next';
import { nodeTitle } from '../node/node-input.ts';
import { fmtCost } from '../node/usage/format.ts';
import { nodeUsage } from '../node/usage/usage.ts';
import { isStarred, type Card, type Size } from './cards.ts';
import { glyphPreview } from './node-lod.ts';
import { usePlaneValue } from './plane-state.ts';

const PANEL = 'bg-fill-1 min-h-0 flex-1 overflow-clip rounded-lg';
/**
 * Padding is in em, so it grows and shrinks with the font size set on the element.
 */
const TEXT_PANEL = cn(PANEL, 'text-muted px-[0.87em] py-[0.7em] leading-[1.45] wrap-anywhere');
const PREVIEW_TEXT_SIZE = 11.5;
/**
 * Compared with the size on the screen, after scaling: a font size of 20 at scale 0.2 comes to 4,
 * and the body is left out.
 */
const SMALLEST_READABLE = 5;
const BLOCK_PREVIEW_LENGTH = 160;
/** Of headings, quotes, lists, emphasis, code and tables. */
const MARKS = /^ *(?:#{1,6}|>|[-*+]) |^\|[-: |]+$|\*\*|[`|]/gm;

function GlyphBody({ card: { group, blocks, outputs }, fontSize }: { card: Card; fontSize: number }) {
  if (group?.cover?.startsWith('data:')) return <img alt="" src={group.cover} className={cn(PANEL, 'object-cover')} />;
  const preview = glyphPreview(blocks, outputs);
  if (!preview) return null;
  // There may be hundreds of blocks in view, each a few pixels tall: too many for Markdown.
  if (!group) {
    // Marks are removed before the cut, so they don't use up the 160 characters.
    return (
      <p className={TEXT_PANEL} style={{ fontSize }}>
        {preview.replace(MARKS, '').slice(0, BLOCK_PREVIEW_LENGTH)}
      </p>
    );
  }
  return (
    <div inert className={cn(TEXT_PANEL, 'mask-b-from-[calc(100%-2.4em)]')} style={{ fontSize }}>
      <Markdown mode="minimal" className="text-[1em]/[1.45]!">
        {preview}
      </Markdown>
    </div>
  );
}

/** A card seen from afar: its name, its state, and the last thing said in it. */
export const CardGlyph = memo(function CardGlyph(props: Size & { card: Card; isBare: boolean }) {
  const { card, width, height, isBare } = props;
  const { t } = useTranslation();
  // Deferred, so that zooming stays fluid while many glyphs catch up with the new scale.
  const scale = useDeferredValue(usePlaneValue((state) => state.scale));
  const { group, blocks } = card;
  // Keeps the card's full size, so nothing shifts when its content follows.
  if (isBare) return <div className="bg-paper border-line rounded-xl border" style={{ width, height }} />;
  const fontSize = screenSize(PREVIEW_TEXT_SIZE, scale, width);
  const cost = nodeUsage(blocks)?.cost;
  // Only the last block's error colours the border, so a later block that went well clears it,
  // while running or waiting counts in any block. A chat's cost of zero is still shown.
  return (
    <AirNodeCard
      title={nodeTitle(card) || t(group ? 'menu.newChat' : 'air.block')}
      width={width}
      height={height}
      scale={scale}
      color={group?.color}
      cost={group && cost !== undefined ? fmtCost(cost) : undefined}
      starred={isStarred(blocks)}
      running={blocks.some(({ status }) => status === 'running')}
      className={cn(
        blocks.at(-1)?.status === 'error' && 'border-destructive',
        blocks.some(({ status }) => isWaiting(status)) && 'border-info',
      )}
    >
      {fontSize * scale >= SMALLEST_READABLE && <GlyphBody card={card} fontSize={fontSize} />}
    </AirNodeCard>
  );
});
