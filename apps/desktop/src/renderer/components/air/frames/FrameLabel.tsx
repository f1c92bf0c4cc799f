/*
 * Draws a frame's label with its name, marks and actions, and makes it the handle for dragging the
 * frame. A frame's place follows from its cards, so a drag moves the member cards: their new
 * places go to the plane's live state with each move, and commitDrag finishes it. Run, stop and
 * the source marks work on the members' blocks too, while name, star, copy and removal go to the
 * air actions by the frame's id.
 */
import { isBusy, type AirFrame } from '@velto/shared/air/spec';
import {
  DropdownMenu,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem as Item,
  StyledDropdownMenuSeparator,
} from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { useReactFlow } from '@xyflow/react';
import { useAtomValue, useSetAtom } from 'jotai';
import { CalendarClock, Copy, Pencil, Play, Square, SquareDashed, Star } from 'lucide-react';
import { memo, useState, type FocusEvent, type PointerEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { airSchedulesAtom, airSchedulingAtom } from '../../../atoms/air.ts';
import { sourcesAtom } from '../../../atoms/entities/workspace-entities.ts';
import { describeCron } from '../../../lib/automations/cron.ts';
import { takeFirstClick } from '../../../lib/take-first-click.ts';
import { SourceAvatar } from '../../entities/avatars/SourceAvatar.tsx';
import { Button } from '../../ui/button.tsx';
import { MoreMenuTrigger } from '../../ui/lists/more-menu-trigger.tsx';
import { followDrag } from '../../ui/resize/follow-drag.ts';
import { useAirActions } from '../air-context.ts';
import { blockIdsOf, type Card } from '../plane/cards.ts';
import { usePlaneCommands } from '../plane/plane-commands.ts';
import { usePlaneState } from '../plane/plane-state.ts';
import { planeElement } from '../plane/plane-view.ts';
import { commitDrag } from '../plane/use-plane-pointer.ts';
import { FrameColour, FrameInstructions } from './frame-panels.tsx';
import { NameField } from './NameField.tsx';

interface FrameLabelProps {
  frame: AirFrame;
  /**
   * The cards that hold the frame's blocks, from which the label takes what to drag, run and stop.
   */
  members: readonly Card[];
}

/**
 * Gives the label's pointer-down handler. It notes where the cards stand at the press and reckons
 * each move from there, so no error adds up from one move to the next.
 */
function useFrameDrag(members: readonly Card[]) {
  const state = usePlaneState();
  const air = useAirActions();
  const flow = useReactFlow();
  return (press: PointerEvent<HTMLElement>) => {
    const target = press.target as Element;
    // React bubbles events out of portals too, so a press on content drawn elsewhere can arrive
    // here, and contains turns it away. Presses on a button or in the name field have to stay
    // theirs.
    if (!press.currentTarget.contains(target) || target.closest('button, input')) return;
    // The boxes are read once from the store, not subscribed to, so the label doesn't render again
    // with each move. A member without a box is left out.
    const starts = [...state.store.get(state.boxes)].filter(([id]) => members.some((card) => card.id === id));
    const move = (x: number, y: number) => {
      const zoom = flow.getZoom();
      // The pointer moves in screen pixels and the boxes are in plane units. At a zoom of 0.5, 100
      // pixels to the right take a card from x 40 to 240. The zoom is read with each move, as it
      // may change during the drag.
      const places = starts.map(([id, start]) => [id, { x: start.x + x / zoom, y: start.y + y / zoom }] as const);
      state.store.set(state.live, new Map(places));
    };
    // A drag leaves the focus where it is. In a text the next undo would take back words, and not the move.
    takeFocus(planeElement());
    // Until the drag ends, the new places are only in live.
    followDrag(press, move, () => commitDrag(state, air));
  };
}

/**
 * The menu only asks for a rename, because the label holds that state and shows the field in place
 * of the name. Scheduling is offered only when airSchedulesAtom has a value, and starts by setting
 * airSchedulingAtom to the frame's id and name.
 */
function FrameMenu({ frame, onRename }: { frame: AirFrame; onRename: () => void }) {
  const { t } = useTranslation();
  const air = useAirActions();
  const schedules = useAtomValue(airSchedulesAtom);
  const schedule = useSetAtom(airSchedulingAtom);
  const { id, name, starred } = frame;
  return (
    <DropdownMenu>
      <MoreMenuTrigger tooltip={false} />
      <StyledDropdownMenuContent>
        <Item onClick={onRename}>
          <Pencil />
          {t('common.rename')}
        </Item>
        {schedules && (
          <Item onClick={() => schedule({ id, name })}>
            <CalendarClock />
            {t('air.frame.schedule')}
          </Item>
        )}
        <Item onClick={() => air.starFrame(id, !starred)}>
          <Star />
          {t(starred ? 'air.node.unstar' : 'air.node.star')}
        </Item>
        <Item onClick={() => air.duplicateFrame(id)}>
          <Copy />
          {t('air.node.duplicate')}
        </Item>
        <StyledDropdownMenuSeparator />
        <Item onClick={() => air.removeFrame(id)}>
          <SquareDashed />
          {t('air.frame.remove')}
        </Item>
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}

function FrameMarks({ frame: { id, name, starred }, members }: FrameLabelProps) {
  // Undefined both when no schedules are known and when this frame has none; the button is left
  // out either way.
  const cron = useAtomValue(airSchedulesAtom)?.crons[id];
  const schedule = useSetAtom(airSchedulingAtom);
  // A set, so a source that several blocks use gets one avatar. The avatars keep the order of
  // sourcesAtom, and a slug without a source there shows nothing.
  const slugs = new Set(members.flatMap(({ blocks }) => blocks.flatMap(({ sources = [] }) => sources)));
  const sources = useAtomValue(sourcesAtom).filter(({ config }) => slugs.has(config.slug));
  return (
    <>
      {starred && <Star className="text-info size-3.5 shrink-0 fill-current" />}
      {sources.map((source) => (
        <SourceAvatar key={source.config.slug} source={source} size="xs" />
      ))}
      {cron && (
        <Button variant="ghost" className="h-7 gap-1 px-1.5 text-sm" onClick={() => schedule({ id, name })}>
          <CalendarClock />
          {describeCron(cron)}
        </Button>
      )}
    </>
  );
}

/** A frame's name and actions. The frame is dragged by it. */
export const FrameLabel = memo(function FrameLabel({ frame, members }: FrameLabelProps) {
  const { t } = useTranslation();
  const air = useAirActions();
  const [isRenaming, setRenaming] = useState(false);
  const startDrag = useFrameDrag(members);
  const plane = usePlaneCommands();
  // The browser can't scroll the plane to what Tab has reached.
  const comeIntoView = ({ currentTarget, target }: FocusEvent<HTMLElement>) => {
    // React's focus events bubble, so the target can be a control in the label or one in a portal,
    // which contains rules out. Only what lies wholly outside the window counts: in one 1200 wide,
    // a left edge at 1210 does and one at 1190 doesn't.
    const { left, top, right, bottom } = target.getBoundingClientRect();
    const isOutside = right < 0 || bottom < 0 || left > innerWidth || top > innerHeight;
    if (isOutside && currentTarget.contains(target)) plane.showAll();
  };
  // A single busy block in the frame is enough to turn the button from run to stop.
  const busy = members.flatMap(({ blocks }) => blocks.filter(({ status }) => isBusy(status)));
  const name = frame.name?.trim() || t('air.frame.untitled');
  // Cancels from the last block to the first, without waiting for one before the next.
  const stop = () => busy.toReversed().forEach(({ id }) => void air.cancelBlock(id));
  // The frame around it takes no pointer, so the label has to turn that on again, and nopan keeps
  // React Flow from panning the plane under a drag. The double click counts only on the label's
  // own surface, so two quick clicks on a button don't start a rename.
  return (
    <div
      role="group"
      aria-label={name}
      data-air-frame-label
      className="nopan bg-paper pointer-events-auto absolute bottom-[calc(100%-48px)] left-7 flex origin-bottom-left scale-[min(var(--air-unit),3)] cursor-grab touch-none items-center gap-1 rounded-lg p-0.5 whitespace-nowrap shadow-xs ring-1 ring-(--tone)/45 select-none"
      onPointerDown={startDrag}
      onFocus={comeIntoView}
      onDoubleClick={({ target, currentTarget }) => target === currentTarget && setRenaming(true)}
    >
      <FrameColour frame={frame} />
      {isRenaming ? (
        <NameField
          name={frame.name}
          placeholder={t('air.frame.untitled')}
          onRename={(next) => air.renameFrame(frame.id, next)}
          onDone={() => setRenaming(false)}
        />
      ) : (
        <span className="mr-1 max-w-60 truncate font-semibold">{name}</span>
      )}
      <FrameMarks frame={frame} members={members} />
      <Button
        variant="secondary"
        className="h-7 gap-1.5 px-2.5 [&_svg]:size-3 [&_svg]:fill-current"
        onClickCapture={takeFirstClick}
        onClick={busy.length > 0 ? stop : () => void air.runFrame(blockIdsOf(members))}
      >
        {busy.length > 0 ? <Square /> : <Play />}
        {t(busy.length > 0 ? 'chat.stop' : 'air.node.run')}
      </Button>
      <FrameInstructions frame={frame} />
      <FrameMenu frame={frame} onRename={() => setRenaming(true)} />
    </div>
  );
});
