import { dispatchFocusInputEvent } from '../../../lib/focus/focus-input.ts';
import { goOnWriting, leaveMessage } from '../../../lib/focus/interrupted-message.ts';
import { draftIdOf } from '../node/node-input.ts';
import { cardsByBlock, type Box, type Size } from './cards.ts';
import {
  boundsOf,
  centredOn,
  CHAT_ZOOM,
  fitting,
  freeArea,
  grown,
  isInView,
  zoomedBox,
  type Viewport,
} from './geometry.ts';
import { coarseScale } from './node-lod.ts';
import { NO_IDS, type PlaneState } from './plane-state.ts';

const FLIGHT_MS = 320;
/** Room for a frame and its label. */
const OVERVIEW_MARGIN = 72;
const LARGEST_LABEL = 3;
const READABLE_ZOOM = 0.5;
const WRITING_ZOOM = 0.9;
const MIN_FREE_WIDTH = 240;
const REQUEST_MARGIN = 16;

export interface Camera {
  getViewport: () => Viewport;
  setViewport: (viewport: Viewport, options: { duration: number; interpolate: 'linear' }) => Promise<unknown>;
}

export const screenSize = (): Size => ({ width: window.innerWidth, height: window.innerHeight });
export const planeElement = () => document.querySelector<HTMLElement>('[data-air-plane]');

export function overviewOf(boxes: Iterable<Box>): Viewport {
  const bounds = boundsOf([...boxes]);
  return bounds ? fitting(grown(bounds, OVERVIEW_MARGIN), screenSize()) : { x: 0, y: 0, zoom: 1 };
}

/** Where the frames' labels will stand at another zoom: they grow from their lower left corner as the plane shrinks. */
function labelBoxes(now: Viewport, zoom: number): Box[] {
  const size = Math.min(1 / coarseScale(zoom), LARGEST_LABEL);
  return [...document.querySelectorAll<HTMLElement>('[data-air-frame-label]')].map((label) => {
    const { left, bottom } = label.getBoundingClientRect();
    const [width, height] = [label.offsetWidth * size, label.offsetHeight * size];
    return { x: (left - now.x) / now.zoom, y: (bottom - now.y) / now.zoom - height, width, height };
  });
}

/** The larger part of the window beside the open panel. */
function besidePanel(): Box {
  const { width, height } = screenSize();
  const panel = document.querySelector('[data-air-panel]')?.getBoundingClientRect();
  if (!panel) return { x: 0, y: 0, width, height };
  const [left, right] = [panel.left, width - panel.right];
  return left > right ? { x: 0, y: 0, width: left, height } : { x: panel.right, y: 0, width: right, height };
}

const hasRoomBesidePanel = (): boolean => besidePanel().width >= MIN_FREE_WIDTH;

/** In a narrow window a panel would hide the chat or prompt that has just been opened, and what is typed there. */
export function uncoverOpened({ store, zoomedId, editingId }: PlaneState, closePanel: () => void): () => void {
  const stops = [zoomedId, editingId].map((opened) =>
    store.sub(opened, () => {
      if (store.get(opened) && !hasRoomBesidePanel()) closePanel();
    }),
  );
  return () => stops.forEach((stop) => stop());
}

/** Moves the view, and with it the zoomed chat, the selection and the focus. */
export function createPlaneView({ store, ...atoms }: PlaneState, camera: Camera) {
  const boxOf = (id: string) => store.get(atoms.boxes).get(id);
  const fly = (viewport: Viewport, isInstant = matchMedia('(prefers-reduced-motion: reduce)').matches) =>
    camera.setViewport(viewport, { duration: isInstant ? 0 : FLIGHT_MS, interpolate: 'linear' });
  const select = (ids: readonly string[]) => store.set(atoms.selection, ids.length > 0 ? new Set(ids) : NO_IDS);
  const centreZoomed = (isInstant?: boolean) => {
    const box = boxOf(store.get(atoms.zoomedId) ?? '');
    if (box) void fly(centredOn(zoomedBox(box, screenSize()), screenSize(), CHAT_ZOOM), isInstant);
  };
  /** Moves only if the card can't be read as it is. */
  const reveal = async (id: string, minZoom = 0) => {
    const box = boxOf(id);
    const viewport = camera.getViewport();
    store.set(atoms.zoomedId, undefined);
    store.set(atoms.lastId, id);
    if (!box || (viewport.zoom >= minZoom && isInView(box, screenSize(), viewport))) return;
    await fly(fitting(grown(box, 24), screenSize(), viewport.zoom < minZoom ? 1 : viewport.zoom));
  };
  /**
   * The card has grown by what its user has to answer, mostly below the toolbar. Whoever looks elsewhere, writes, or is
   * about to answer another request stays where they are.
   */
  const uncoverRequest = (cardId: string) => {
    const asks = document.querySelectorAll('[data-air-plane] [data-asks]');
    const isBusy = asks.length !== 1 || store.get(atoms.zoomedId) || store.get(atoms.editingId);
    if (isBusy || !asks[0]!.closest(`[data-drag-id="${CSS.escape(cardId)}"]`)) return;
    const area = freeArea(screenSize());
    const { top, bottom, left, right } = asks[0]!.getBoundingClientRect();
    const covered = Math.ceil(Math.min(bottom + REQUEST_MARGIN - area.y - area.height, top - area.y));
    const isBeside = left > area.x + area.width || right < area.x;
    if (covered <= 0 || covered > area.height / 2 || isBeside) return;
    const { x, y, zoom } = camera.getViewport();
    void fly({ x, y: y - covered, zoom });
  };
  const showAll = () => {
    store.set(atoms.zoomedId, undefined);
    const cards = [...store.get(atoms.boxes).values()];
    void fly(overviewOf([...cards, ...labelBoxes(camera.getViewport(), overviewOf(cards).zoom)]));
  };
  const writeIn = (chatId = store.get(atoms.zoomedId)) => {
    // A touch keyboard would cover half of what one came to read.
    if (chatId && !matchMedia('(pointer: coarse)').matches) dispatchFocusInputEvent({ sessionId: draftIdOf(chatId) });
  };
  return {
    boxOf,
    select,
    reveal,
    showAll,
    centreZoomed,
    writeIn,
    uncoverRequest,
    /** After a look at a request: where one was, or else in the open chat, or in the one that has asked. */
    goOnWriting(askingId?: string): void {
      if (!goOnWriting()) writeIn(store.get(atoms.zoomedId) ?? askingId);
    },
    zoomToGroup(groupId: string): void {
      if (!boxOf(groupId)) return;
      store.set(atoms.zoomedId, groupId);
      store.set(atoms.lastId, groupId);
      store.set(atoms.editingId, undefined);
      select([]);
      centreZoomed();
      writeIn();
    },
    /** Back to where the chat can be seen among its neighbours. */
    leaveZoomed(): void {
      const box = boxOf(store.get(atoms.zoomedId) ?? '');
      if (!box) return;
      if (overviewOf(store.get(atoms.boxes).values()).zoom >= 0.3) return showAll();
      store.set(atoms.zoomedId, undefined);
      void fly(fitting(grown(box, 160), screenSize(), READABLE_ZOOM));
    },
    stopEditing: () => store.set(atoms.editingId, undefined),
    editBlock(blockId: string): void {
      store.set(atoms.editingId, blockId);
      // Not whenever its field is drawn: a card that comes back into view would take the focus from where one is by then.
      dispatchFocusInputEvent({ sessionId: draftIdOf(blockId) });
      select([]);
      void reveal(blockId, WRITING_ZOOM);
    },
    showBlock(blockId: string): void {
      const card = cardsByBlock(store.get(atoms.cards)).get(blockId);
      if (card) void reveal(card.id, READABLE_ZOOM);
    },
    /** For blocks that the user has asked a panel for. Whoever writes in a chat or a prompt meanwhile stays there. */
    showNewBlocks(blockIds: readonly string[]): void {
      const holders = cardsByBlock(store.get(atoms.cards));
      const boxes = blockIds.flatMap((id) => boxOf(holders.get(id)?.id ?? '') ?? []);
      const bounds = boundsOf(boxes);
      const area = besidePanel();
      const isInChat = store.get(atoms.zoomedId) && planeElement()?.contains(document.activeElement);
      if (!bounds || !hasRoomBesidePanel() || isInChat || store.get(atoms.editingId)) return;
      const { x, y, zoom } = camera.getViewport();
      if (isInView(bounds, area, { x: x - area.x, y, zoom })) return;
      store.set(atoms.zoomedId, undefined);
      const target = fitting(grown(bounds, OVERVIEW_MARGIN), area);
      void fly({ ...target, x: target.x + area.x });
    },
    goToBlock(blockId: string): void {
      const card = cardsByBlock(store.get(atoms.cards)).get(blockId);
      if (!card) return;
      leaveMessage();
      select([card.id]);
      void reveal(card.id, READABLE_ZOOM);
    },
  };
}

export type PlaneView = ReturnType<typeof createPlaneView>;
