import { BLOCK_WIDTH } from '@velto/shared/air/spec';
import { ROW_Y } from '@velto/shared/air/layout';
import { i18n } from '@velto/shared/i18n/instance';
import { takeFocus } from '@velto/ui/focus';
import { createContext, useContext } from 'react';
import { confirm } from '../../ui/confirm.ts';
import { toast } from '../../ui/toaster.tsx';
import type { NodeKind } from '../air-context.ts';
import { frameAt, frameMembers, placeFrames } from '../frames/frame-bounds.ts';
import type { AirOperations, Point } from '../use-air-canvas.ts';
import { blockIdsOf, cardsByBlock, NEW_CHAT_SIZE, UNMEASURED_BLOCK_HEIGHT, type Box, type Card } from './cards.ts';
import { CARD_GAP, centreOf, clearPlace } from './geometry.ts';
import type { PlaneState } from './plane-state.ts';
import { createPlaneView, planeElement, screenSize, type Camera, type PlaneView } from './plane-view.ts';

const SIZES = { chat: NEW_CHAT_SIZE, block: { width: BLOCK_WIDTH, height: UNMEASURED_BLOCK_HEIGHT } };
/** With the gap between two cards, as far apart as the steps that agents lay out. */
const ANSWERED_HEIGHT = ROW_Y - CARD_GAP / 2;
/** What a new card needs, a block also once it has answered. */
const ROOM = { chat: NEW_CHAT_SIZE, block: { width: BLOCK_WIDTH, height: ANSWERED_HEIGHT } };

interface Parts {
  state: PlaneState;
  air: AirOperations;
  view: PlaneView;
  camera: Camera;
}

/** A step that has yet to answer will grow. */
function takenBoxes({ state }: Parts): Box[] {
  const boxes = state.store.get(state.boxes);
  return state.store.get(state.cards).flatMap(({ id, group, folder, outputs }) => {
    const box = boxes.get(id);
    const grows = !group && !folder && !outputs[id];
    return box ? [grows ? { ...box, height: Math.max(box.height, ANSWERED_HEIGHT) } : box] : [];
  });
}

/** Clear of frames too: a card that lies in one without being its member would be left out of its runs. */
function freePlace(parts: Parts, kind: NodeKind): Point {
  const { state, air, view, camera } = parts;
  const { x, y, zoom } = camera.getViewport();
  const middle = centreOf({ x: -x, y: -y, ...screenSize() });
  const size = SIZES[kind];
  const centred = { x: middle.x / zoom - size.width / 2, y: middle.y / zoom - size.height / 2 };
  const start = view.boxOf(state.store.get(state.zoomedId) ?? '') ?? centred;
  const boxes = state.store.get(state.boxes);
  const frames = placeFrames(frameMembers(air.getState().canvas, state.store.get(state.cards)), boxes);
  return clearPlace({ ...start, ...ROOM[kind] }, [...takenBoxes(parts), ...frames.map(({ bounds }) => bounds)]);
}

function createAt(parts: Parts, point: Point | undefined, kind: NodeKind): string {
  const { state, air, view } = parts;
  const { store } = state;
  const place = point ? { x: Math.round(point.x), y: Math.round(point.y) } : freePlace(parts, kind);
  const frame = point && frameAt(point, air.getState().canvas, store.get(state.cards), store.get(state.boxes));
  const folderId = store.get(state.folderId);
  return air.asOneStep(() => {
    const { id } = air.addBlock(place);
    if (folderId) air.fileBlocks([id], folderId);
    if (frame) air.addToFrame(frame.id, [id]);
    // Once the caller has shaped the block, whose editor reads it only as it opens.
    if (kind === 'block') queueMicrotask(() => view.editBlock(id));
    else view.zoomToGroup(air.groupBlocks([id], NEW_CHAT_SIZE) ?? '');
    return id;
  });
}

/** A chat answers with its last message, and is fed at its first. */
function connectCards({ air }: Parts, source: Card, target: Card): void {
  const from = source.blocks.at(-1);
  const [to] = target.blocks;
  if (from && to && source !== target && !air.connect(from.id, to.id)) toast.info(i18n.t('air.edge.loop'));
}

function continueFrom(parts: Parts, source: Card, kind: NodeKind, point?: Point): void {
  const { air, view } = parts;
  const box = view.boxOf(source.id);
  const last = source.blocks.at(-1);
  if (!box || !last) return;
  const beside = { x: box.x + box.width + CARD_GAP, y: box.y, ...ROOM[kind] };
  const place = point ?? clearPlace(beside, takenBoxes(parts), 'y');
  air.asOneStep(() => air.connect(last.id, createAt(parts, place, kind)));
}

function binCards({ air, view }: Parts, cards: readonly Card[]): void {
  air.deleteBlocks(blockIdsOf(cards));
  view.select([]);
}

async function askAndBin(parts: Parts, cards: readonly Card[]): Promise<void> {
  const question = { title: i18n.t('air.selection.deleteQuestion'), confirmLabel: i18n.t('air.node.bin') };
  const hasChat = cards.some(({ group }) => group);
  if (!hasChat || (await confirm({ ...question, destructive: true }))) binCards(parts, cards);
}

function duplicateCards({ state, air, view }: Parts, cards: readonly Card[]): void {
  const copies = air.duplicateBlocks(blockIdsOf(cards));
  const holders = cardsByBlock(state.store.get(state.cards));
  const ids = copies.flatMap((id) => holders.get(id)?.id ?? []);
  view.select(ids);
  void view.reveal(ids[0] ?? '');
  // On the button that was pressed, Enter would make one more copy instead of opening this one.
  takeFocus(planeElement());
}

/** Splitting waits for a model's answer, during which the user goes on elsewhere: the view must not leave them. */
async function splitRequest({ air, view }: Parts, blockId: string): Promise<void> {
  const id = toast.loading(i18n.t('air.node.splitting'));
  const made = await air.fanOutBlock(blockId);
  if (!made) return toast.dismiss(id);
  const action = { label: i18n.t('common.show'), onClick: () => view.goToBlock(made.ids[0] ?? '') };
  toast.success(i18n.t('air.node.splitDone'), { id, action });
}

async function reviewAnswer({ air, view }: Parts, blockId: string): Promise<void> {
  const reviewer = await air.critiqueBlock(blockId);
  if (reviewer) view.goToBlock(reviewer.id);
}

/** What the toolbar, the menus, the keys and the pointer all do on the plane. */
export function createPlaneCommands(state: PlaneState, air: AirOperations, camera: Camera) {
  const view = createPlaneView(state, camera);
  const parts = { state, air, view, camera };
  return {
    ...view,
    cardOf: (id: string | undefined) => state.store.get(state.cards).find((card) => card.id === id),
    createAt: (point: Point | undefined, kind: NodeKind) => createAt(parts, point, kind),
    connectCards: (source: Card, target: Card) => connectCards(parts, source, target),
    continueFrom: (source: Card, kind: NodeKind, point?: Point) => continueFrom(parts, source, kind, point),
    binCards: (cards: readonly Card[]) => binCards(parts, cards),
    askAndBin: (cards: readonly Card[]) => void askAndBin(parts, cards),
    splitRequest: (blockId: string) => void splitRequest(parts, blockId),
    reviewAnswer: (blockId: string) => void reviewAnswer(parts, blockId),
    duplicateCards: (cards: readonly Card[]) => duplicateCards(parts, cards),
    frameCards(cards: readonly Card[]): void {
      air.frameBlocks(blockIdsOf(cards));
      view.select([]);
    },
  };
}

export type PlaneCommands = ReturnType<typeof createPlaneCommands>;

export const PlaneCommandsContext = createContext<PlaneCommands | null>(null);

export function usePlaneCommands(): PlaneCommands {
  const commands = useContext(PlaneCommandsContext);
  if (!commands) throw new Error('This can only be used on the plane');
  return commands;
}
