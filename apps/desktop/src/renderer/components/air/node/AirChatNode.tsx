/*
 * Draws a card's chain of blocks as one conversation: a header, a scrolling thread and a composer
 * that goes on from the last block. The thread shows the card's sent blocks and, after them, the
 * texts still on their way, which come from an atom keyed by the card's id and not from the card.
 * Being zoomed or selected makes the node active, which gives its thread the wheel and, once it
 * has content, a place in the tab order. The whole section is laid out CHAT_ZOOM times too large
 * and scaled back by the same factor, so it fills just the size it was given.
 */
import { isBusy, type AirBlock, type AirGroup } from '@velto/shared/air/spec';
import { cn, DrawGuard, VeltoMark } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { memo, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { leavingTextsAtomFamily } from '../../../atoms/air.ts';
import { readByKeys } from '../../chat/read-by-keys.ts';
import { useStickToEnd } from '../../chat/use-stick-to-end.ts';
import type { Card, Size } from '../plane/cards.ts';
import { CHAT_ZOOM } from '../plane/geometry.ts';
import { BlockFiles, BlockRunState } from './BlockRunState.tsx';
import { CONTROL_MARKS } from './control-marks.ts';
import { draftIdOf, isUnsent, nodeTitle } from './node-input.ts';
import { ChatComposer, NodeRequest } from './NodeComposer.tsx';
import { NodeControls } from './NodeControls.tsx';
import { HeaderSlot, PromptSlot, RailsSlot, ReplySlot } from './slots.tsx';

const nothing = () => undefined;

/**
 * Shared by sent prompts and those still leaving, so a text keeps its look when it turns into a
 * block.
 */
const BUBBLE = 'bg-bubble text-md flex max-w-[85%] flex-col gap-1.5 self-end rounded-xl px-3.5 py-2';

/**
 * The memo compares props one by one, so while one answer grows, the other exchanges are not
 * rendered again as long as their block objects stay the same.
 */
const Exchange = memo(function Exchange(props: { block: AirBlock; output: string | undefined; isActive: boolean }) {
  const { block, output } = props;
  return (
    <article className={cn('flex flex-col gap-3', !block.enabled && 'opacity-45')}>
      <div className={BUBBLE}>
        <PromptSlot text={block.prompt} />
        <BlockFiles block={block} />
      </div>
      <DrawGuard text={output ?? ''} resetKey={block}>
        <ReplySlot {...props} kind="chat" />
      </DrawGuard>
      <BlockRunState block={block} kind="chat" />
    </article>
  );
});

function Thread({ card, isZoomed, isActive }: { card: Card; isZoomed: boolean; isActive: boolean }) {
  const { t } = useTranslation();
  // A card with nothing but unsent blocks has an empty thread: their text belongs to the composer
  // below, not to a bubble.
  const blocks = card.blocks.filter((block) => !isUnsent(block));
  const leaving = useAtomValue(leavingTextsAtomFamily(card.id));
  // With three sent blocks and one leaving text this is 4. If the text becomes a block in the same
  // render, 4 + 0 is still 4, and the effect below does not scroll again.
  const count = blocks.length + leaving.length;
  // All blocks are rendered at once, so reaching either end of the thread has nothing more to
  // load.
  const options = {
    sessionId: card.id,
    isFocusedPanel: true,
    visibleCount: 0,
    onReachStart: nothing,
    onReachEnd: nothing,
  };
  const { viewport, setContent, scrollToEnd } = useStickToEnd(options);
  // Runs on mount and when a message is added or removed. An answer that merely grows leaves the
  // count as it is and does not set this off.
  useEffect(scrollToEnd, [count, scrollToEnd]);
  return (
    <div
      ref={viewport}
      tabIndex={isActive && count > 0 ? 0 : -1}
      role="log"
      aria-label={t('chat.conversation')}
      onKeyDown={(event) => readByKeys(event, draftIdOf(card.id))}
      // Only the chat in hand keeps the wheel, or a plane full of chats could not be panned.
      className={cn(
        'flex min-h-0 flex-1 flex-col overflow-x-hidden overflow-y-auto outline-offset-[-2px] [scrollbar-gutter:stable_both-edges]',
        isActive && 'nowheel',
        isZoomed && 'nodrag cursor-auto select-text',
      )}
    >
      {count === 0 && (
        <div className="text-faint m-auto flex max-w-80 flex-col items-center gap-3 p-6 text-center text-balance">
          <VeltoMark className="text-accent size-8" />
          {t('air.node.emptyChat')}
        </div>
      )}
      <div ref={setContent} className="mx-auto flex w-full max-w-[760px] flex-col gap-6 px-5 py-3">
        {blocks.map((block) => (
          <Exchange key={block.id} block={block} output={card.outputs[block.id]} isActive={isActive} />
        ))}
        {leaving.map(({ text }, index) => (
          <div key={index} className="flex flex-col gap-3">
            <div className={BUBBLE}>
              <PromptSlot text={text} />
            </div>
            <p className="text-faint text-sm">{t('chat.sending')}</p>
          </div>
        ))}
      </div>
    </div>
  );
}

interface AirChatNodeProps {
  card: Card;
  group: AirGroup;
  /**
   * The room the node takes on the plane, before the section inside is enlarged and scaled back.
   */
  size: Size;
  isZoomed: boolean;
  isSelected: boolean;
}

/** A chain of blocks shown as one conversation. */
export function AirChatNode({ card, group, size, isZoomed, isSelected }: AirChatNodeProps) {
  const { t } = useTranslation();
  const { blocks, outputs } = card;
  const title = nodeTitle(card) || t('menu.newChat');
  // Undefined for a card without blocks, which then gets no composer.
  const last = blocks.at(-1);
  // The first busy block decides. If it has no session yet, no request is shown, even when a later
  // busy block has one.
  const sessionId = blocks.find(({ status }) => isBusy(status))?.sessionId;
  // Were CHAT_ZOOM 2, a width of 400 would be laid out as 800 and drawn at half scale, from the
  // top left corner, as 400 again. The rails stand outside the section, because it clips what
  // overflows and would scale them too.
  return (
    <div className="relative" style={size}>
      <section
        aria-label={title}
        data-air-node="chat"
        className="bg-paper ring-line-strong absolute flex origin-top-left flex-col overflow-clip rounded-lg shadow-sm ring-1"
        style={{ width: size.width * CHAT_ZOOM, height: size.height * CHAT_ZOOM, scale: 1 / CHAT_ZOOM }}
      >
        <HeaderSlot
          group={group}
          blocks={blocks}
          outputs={outputs}
          title={title}
          controls={<NodeControls card={card} />}
        />
        <Thread card={card} isZoomed={isZoomed} isActive={isZoomed || isSelected} />
        <div
          {...CONTROL_MARKS}
          className="nowheel mx-auto flex w-full max-w-[760px] cursor-auto flex-col gap-2 p-3 pt-1 select-text"
        >
          {sessionId && <NodeRequest sessionId={sessionId} chatId={card.id} />}
          {last && <ChatComposer card={card} last={last} isZoomed={isZoomed} />}
        </div>
      </section>
      <RailsSlot group={group} blocks={blocks} outputs={outputs} />
    </div>
  );
}
