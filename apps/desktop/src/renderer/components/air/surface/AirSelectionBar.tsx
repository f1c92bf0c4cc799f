/*
 * Draws the floating toolbar for the cards selected on the plane, and turns its buttons into
 * changes of the canvas. The bar takes the selected cards from the plane state, leaves folder
 * cards out, and hands the rest down to groups of actions. Plane commands get whole cards, while
 * canvas operations get the block ids that blockIdsOf gathers from them. Moving to another canvas
 * goes through the desktop API instead, so that path flushes first and reloads afterwards. No
 * state is kept here: labels and disabled reasons are derived from the current selection on
 * render.
 */
import { cn, Hint, IconButton, PopupMenu, StyledDropdownMenuItem as Item } from '@velto/ui';
import { useSetAtom } from 'jotai';
import {
  BookOpenText,
  Copy,
  EyeOff,
  FolderInput,
  Play,
  Spline,
  SquareArrowOutUpRight,
  SquareDashed,
  Star,
  Trash2,
  UserRoundPlus,
  X,
  type LucideIcon,
} from 'lucide-react';
import { orderForThread } from '@velto/shared/air/spec';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { airCrystallisingAtom } from '../../../atoms/air.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { failWith } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';
import { useAir, useCanvasList } from '../air-context.ts';
import { nameOf } from '../node/node-input.ts';
import { nodeViewerAtom } from '../node/viewers/node-viewer.ts';
import { blockIdsOf, FOLDERS_ENABLED, isStarred, withBinned, type Card } from '../plane/cards.ts';
import { usePlaneCommands } from '../plane/plane-commands.ts';
import { usePlaneValue } from '../plane/plane-state.ts';
import { BAR, BAR_BUTTON, BarDivider } from './AirToolbar.tsx';

interface ActionProps {
  Icon: LucideIcon;
  label: string;
  onClick?: () => void;
  /** Items that it opens in place of a click. */
  menu?: ReactNode;
  destructive?: boolean;
  /**
   * A text disables the button and takes the label's place in the hint. Callers write "condition
   * && text", so false has to be allowed and leaves the button enabled.
   */
  disabledReason?: string | false;
}

/**
 * The button's own tooltip is off because the Hint around it shows the text; with both on, there
 * would be two. Given a menu, the button serves as the trigger of a popup and needs no onClick.
 */
function Action({ Icon, label, onClick, menu, destructive, disabledReason }: ActionProps) {
  const button = (
    <IconButton
      icon={<Icon />}
      label={label}
      tooltip={false}
      disabled={Boolean(disabledReason)}
      className={cn(BAR_BUTTON, 'text-muted', destructive && 'hover:text-destructive')}
      onClick={onClick}
    />
  );
  return (
    // On a wrapper, since a disabled button gets no pointer events and still has to tell its reason.
    <Hint label={disabledReason || label}>
      <span className={cn('flex', disabledReason && 'cursor-not-allowed')}>
        {menu ? (
          <PopupMenu trigger={button} side="top">
            {menu}
          </PopupMenu>
        ) : (
          button
        )}
      </span>
    </Hint>
  );
}

function MoveActions({ ids }: { ids: string[] }) {
  const { t } = useTranslation();
  const air = useAir();
  const list = useCanvasList();
  const others = list.canvases.filter(({ id }) => id !== air.canvasId);
  // Hides the imported nameOf, which takes a card, within this component. This one takes the raw
  // name of a canvas, and a missing or blank name becomes the untitled label.
  const nameOf = (name?: string) => name?.trim() || t('air.canvases.untitled');
  const move = async (targetId: string, name: string) => {
    // The API call below carries ids and no content, so the edits held here have to be flushed
    // before it runs.
    await air.flush();
    // Adds binned blocks that would otherwise stay behind in a chat or frame with nothing else
    // left in it. If a chat holds a and the binned b, moving a gives [a, b].
    const moving = withBinned(air.canvas, ids);
    const count = await desktopApi().moveAirBlocksToCanvas(air.workspaceId, air.canvasId, targetId, moving);
    // The move did not pass through the local canvas state, so both the open canvas and the list
    // are read again before the toast reports the count that the call returned.
    await Promise.all([air.reload(), list.refresh()]);
    toast.success(t('air.selection.movedToCanvas', { count, name }));
  };
  // Catches a rejection from the flush, the move or the reload alike, so the success toast appears
  // only when all of them went through.
  const fail = failWith(t('air.canvases.moveFailed'));
  const canvases = others.map(({ id, name }) => (
    <Item key={id} onClick={() => void move(id, nameOf(name)).catch(fail)}>
      {nameOf(name)}
    </Item>
  ));
  // Calling fileBlocks without a folder id is what the "new folder" item does; with an id it files
  // into that existing folder.
  const folders = (
    <>
      <Item onClick={() => air.unfileBlocks(ids)}>{t('air.folders.none')}</Item>
      {air.canvas.folders?.map(({ id, name }) => (
        <Item key={id} onClick={() => air.fileBlocks(ids, id)}>
          {name.trim() || t('air.folders.untitled')}
        </Item>
      ))}
      <Item onClick={() => air.fileBlocks(ids)}>{t('air.folders.new')}</Item>
    </>
  );
  return (
    <>
      {FOLDERS_ENABLED && <Action Icon={FolderInput} label={t('air.selection.moveToFolder')} menu={folders} />}
      <Action
        Icon={SquareArrowOutUpRight}
        label={t('air.selection.moveToCanvas')}
        menu={canvases}
        disabledReason={others.length === 0 && t('air.selection.noOtherCanvas')}
      />
    </>
  );
}

function ProcessActions({ cards }: { cards: Card[] }) {
  const { t } = useTranslation();
  const air = useAir();
  const plane = usePlaneCommands();
  const ids = blockIdsOf(cards);
  // The leftmost card becomes the source of a connection, whatever the order of selection: cards
  // at x 500 and x 100 connect from 100 to 500. A card without a box counts as x 0. toSorted works
  // on a copy, so the selected cards keep their order.
  const [source, target] = cards.toSorted((a, b) => (plane.boxOf(a.id)?.x ?? 0) - (plane.boxOf(b.id)?.x ?? 0));
  // True only if every block of every card is disabled. A mixed selection therefore counts as not
  // muted, and the first click mutes all of it; the next one enables all of it.
  const isMuted = cards.every(({ blocks }) => blocks.every(({ enabled }) => !enabled));
  // Wrapped as one step, so that a change to several blocks is undone together and not block by
  // block.
  const toggle = () => air.asOneStep(() => ids.forEach((id) => air.updateBlock(id, { enabled: isMuted })));
  // Run and mute disappear as soon as one selected card has a group. Connecting stays visible but
  // needs exactly two cards, since source and target are just the first two of the sorted list.
  return (
    <>
      {!cards.some(({ group }) => group) && (
        <>
          <Action Icon={Play} label={t('air.node.run')} onClick={() => void air.runFrame(ids)} />
          <Action Icon={EyeOff} label={t(isMuted ? 'air.node.unmute' : 'air.node.mute')} onClick={toggle} />
        </>
      )}
      <Action Icon={SquareDashed} label={t('air.selection.frame')} onClick={() => plane.frameCards(cards)} />
      <Action
        Icon={Spline}
        label={t('air.selection.connect')}
        disabledReason={cards.length !== 2 && t('air.selection.needsTwo')}
        onClick={() => source && target && plane.connectCards(source, target)}
      />
    </>
  );
}

function SelectionActions({ cards }: { cards: Card[] }) {
  const { t } = useTranslation();
  const air = useAir();
  const plane = usePlaneCommands();
  const crystallise = useSetAtom(airCrystallisingAtom);
  const show = useSetAtom(nodeViewerAtom);
  const ids = blockIdsOf(cards);
  const blocks = cards.flatMap((card) => card.blocks);
  const starred = isStarred(blocks);
  // A function, so that the order is worked out on a click and not on each render. Reading uses
  // all the ids in thread order, while crystallising takes only the last block, or null if the
  // thread is empty.
  const thread = () => orderForThread(ids, air.canvas);
  return (
    <>
      <ProcessActions cards={cards} />
      <Action
        Icon={BookOpenText}
        label={t('air.selection.readAsColumn')}
        disabledReason={!ids.some((id) => air.outputs[id]) && t('air.selection.noAnswers')}
        onClick={() => show({ kind: 'answers', blockIds: thread().map(({ id }) => id) })}
      />
      <Action
        Icon={UserRoundPlus}
        label={t('air.node.crystallise')}
        disabledReason={!blocks.some(({ prompt }) => prompt.trim()) && t('air.selection.noPrompts')}
        onClick={() => crystallise(thread().at(-1)?.id ?? null)}
      />
      <BarDivider />
      <Action Icon={Copy} label={t('air.node.duplicate')} onClick={() => plane.duplicateCards(cards)} />
      <Action
        Icon={Star}
        label={t(starred ? 'air.node.unstar' : 'air.node.star')}
        onClick={() => air.starBlocks(ids, !starred)}
      />
      <MoveActions ids={ids} />
      <Action destructive Icon={Trash2} label={t('air.node.bin')} onClick={() => plane.askAndBin(cards)} />
      <BarDivider />
      <Action Icon={X} label={t('air.selection.clear')} onClick={() => plane.select([])} />
    </>
  );
}

/** The one control that a selection adds. A chat counts once, however many blocks it holds. */
export function AirSelectionBar() {
  const { t } = useTranslation();
  // Folder cards are dropped before anything is counted, so a selection of folders alone shows no
  // bar, and no action below ever receives one.
  const cards = usePlaneValue((state) => state.selectedCards).filter(({ folder }) => !folder);
  // The actions rely on at least one card: with an empty list, the every() behind isMuted would be
  // true. It also makes the cards[0] below certain to exist.
  if (cards.length === 0) return null;
  const label = t('air.selection.count', { count: cards.length });
  return (
    <div
      role="toolbar"
      aria-label={label}
      className={cn(BAR, 'bottom-15 max-w-[calc(100%-24px)] animate-[rise-in_0.15s] flex-wrap justify-center')}
    >
      <span role="status" className="text-accent-ink tabular px-2 font-medium whitespace-nowrap">
        {/* Tab goes from card to card, and the focus stays on the plane. */}
        {cards.length === 1 && <span className="sr-only">{nameOf(cards[0]!)}</span>} {label}
      </span>
      <SelectionActions cards={cards} />
    </div>
  );
}
