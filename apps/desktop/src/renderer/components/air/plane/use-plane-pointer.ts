import { takeFocus } from '@velto/ui/focus';
import { useReactFlow, type FinalConnectionState } from '@xyflow/react';
import { useMemo, type DOMAttributes, type DragEvent, type MouseEvent as ReactMouseEvent } from 'react';
import { leaveMessage } from '../../../lib/focus/interrupted-message.ts';
import { showFailure } from '../../ui/show-failure.ts';
import { useAirActions } from '../air-context.ts';
import { folderUnder } from '../frames/folder-under.ts';
import { storeDroppedFiles } from '../node/node-input.ts';
import type { AirOperations, Point } from '../use-air-canvas.ts';
import { blockIdsOf } from './cards.ts';
import type { Viewport } from './geometry.ts';
import { usePlaneCommands } from './plane-commands.ts';
import { usePlaneState, type PlaneState } from './plane-state.ts';
import { planeElement } from './plane-view.ts';

/** A new block's left port comes to lie about where the line was dropped. */
const PORT_OFFSET_Y = 80;

type ClickHandler = 'onMouseDownCapture' | 'onClickCapture' | 'onDoubleClickCapture';

const pointOf = (event: { clientX: number; clientY: number }): Point => ({ x: event.clientX, y: event.clientY });
const isGround = (target: EventTarget | null) => (target as Element | null)?.matches('.react-flow__pane') ?? false;
const cardIdAt = ({ x, y }: Point) =>
  document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-drag-id]')?.dataset.dragId;

/**
 * The first click of a double click can move the view. The second is meant for the same thing, and would hit what has
 * come under the pointer: the button that removes a file, or the ground, which makes a new chat for what is typed next.
 * A busy window takes the second before the view has moved, but has drawn the card anew already.
 */
export function ignoreStrayClicks(readView: () => Viewport): Pick<DOMAttributes<Element>, ClickHandler> {
  let clicked = '';
  let pressesGround = false;
  const check = (event: ReactMouseEvent) => {
    const view = JSON.stringify(readView());
    const isFirst = event.detail < 2;
    if (isFirst) clicked = view;
    if (isFirst && event.type === 'mousedown') pressesGround = isGround(event.target);
    if (view === clicked && (isFirst || isGround(event.target) === pressesGround)) return;
    // The field that the first one has opened keeps the focus.
    event.preventDefault();
    event.stopPropagation();
  };
  return { onMouseDownCapture: check, onClickCapture: check, onDoubleClickCapture: check };
}

/** A whole drag is one step of undo and one save. */
export function commitDrag({ store, ...atoms }: PlaneState, air: AirOperations): void {
  const live = store.get(atoms.live);
  const boxes = new Map([...store.get(atoms.boxes)].filter(([id]) => live.has(id)));
  const cards = store.get(atoms.cards);
  const moved = cards.filter(({ id, folder }) => live.has(id) && !folder);
  const folder = folderUnder(
    cards.flatMap((card) => card.folder ?? []),
    boxes.get(moved[0]?.id ?? ''),
  );
  if (folder) air.fileBlocks(blockIdsOf(moved), folder.id);
  else air.placeNodes(boxes);
  if (live.size > 0) store.set(atoms.raised, new Set(live.keys()));
  store.set(atoms.live, new Map());
}

/** What drags, drops and double clicks do on the plane. */
export function usePlanePointer() {
  const flow = useReactFlow();
  const state = usePlaneState();
  const plane = usePlaneCommands();
  const air = useAirActions();
  return useMemo(
    () => ({
      guards: ignoreStrayClicks(flow.getViewport),
      /** With Shift the message would keep the focus and be selected up to here, for Delete to take instead of the cards. */
      leaveText({ target, shiftKey }: ReactMouseEvent): void {
        if (!shiftKey || !(isGround(target) || (target as Element).matches('header'))) return;
        getSelection()?.removeAllRanges();
        takeFocus(planeElement());
      },
      /** Delete is then meant for the card, also for one that was selected before and so does not change. */
      leaveForCard({ target }: ReactMouseEvent): void {
        if ((target as Element).closest('header, button')?.matches('header')) leaveMessage();
      },
      endDrag: () => commitDrag(state, air),
      /** All of a card takes the line, not only its port. */
      endConnection(event: MouseEvent | TouchEvent, { fromNode }: FinalConnectionState): void {
        const source = plane.cardOf(fromNode?.id);
        const pointer = 'changedTouches' in event ? event.changedTouches[0] : event;
        if (!source || !pointer) return;
        const target = plane.cardOf(cardIdAt(pointOf(pointer)));
        const { x, y } = flow.screenToFlowPosition(pointOf(pointer));
        if (target) plane.connectCards(source, target);
        else plane.continueFrom(source, 'block', { x, y: y - PORT_OFFSET_Y });
      },
      createChat(event: ReactMouseEvent): void {
        if (isGround(event.target)) plane.createAt(flow.screenToFlowPosition(pointOf(event)), 'chat');
      },
      dropFiles(event: DragEvent): void {
        const files = [...event.dataTransfer.files];
        if (files.length === 0 || event.defaultPrevented) return;
        event.preventDefault();
        const card = plane.cardOf(cardIdAt(pointOf(event)));
        const point = flow.screenToFlowPosition(pointOf(event));
        storeDroppedFiles(air, files, card, () => plane.createAt(point, 'block')).catch(showFailure);
      },
    }),
    [flow, state, plane, air],
  );
}
