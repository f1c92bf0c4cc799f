import { takeFocus } from '@velto/ui/focus';
import { useStore } from 'jotai';
import { useEffect } from 'react';
import { flushSync } from 'react-dom';
import { isOnCanvas, isTextField } from '../../../actions/keybinding-context.ts';
import { CANVAS_KEYS, findPlaceKey } from '../../../actions/place-keys.ts';
import { useAction } from '../../../actions/registry.tsx';
import { airPanelAtom } from '../../../atoms/air.ts';
import { goOnWriting } from '../../../lib/focus/interrupted-message.ts';
import { hasOpenOverlay } from '../../../lib/focus/overlays.ts';
import { useAirActions } from '../air-context.ts';
import type { AirOperations, Point } from '../use-air-canvas.ts';
import { SMALLEST, type Card } from './cards.ts';
import { enterCard, tabInto, tabOutOf, tabToNext, tabToTools } from './card-stops.ts';
import { usePlaneCommands, type PlaneCommands } from './plane-commands.ts';
import { usePlaneState, type PlaneState } from './plane-state.ts';
import { planeElement } from './plane-view.ts';

const NUDGE = 16;
const FAR_NUDGE = 96;
const DIRECTIONS: Partial<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

interface Keyed {
  state: PlaneState;
  plane: PlaneCommands;
  air: AirOperations;
}

function nudge({ plane, air }: Keyed, cards: Card[], { x, y }: Point, distance: number): void {
  const places = cards.flatMap(({ id }) => {
    const box = plane.boxOf(id);
    return box ? [[id, { x: box.x + x * distance, y: box.y + y * distance }] as const] : [];
  });
  air.placeNodes(new Map(places), `nudge:${cards.map(({ id }) => id).join()}`);
}

function resize({ plane, air }: Keyed, cards: Card[], { x, y }: Point, distance: number): void {
  const gesture = `resize:${cards.map(({ id }) => id).join()}`;
  for (const { id, group, folder } of cards) {
    const box = plane.boxOf(id);
    if (!box || folder) continue;
    const smallest = SMALLEST[group ? 'chat' : 'block'];
    const width = Math.max(smallest.width, Math.round(box.width) + x * distance);
    const height = Math.max(smallest.height, Math.round(box.height) + y * distance);
    if (group) air.resizeGroup(id, { width, height }, gesture);
    else air.updateBlock(id, { width }, gesture);
  }
}

function open({ state, plane }: Keyed, card: Card): void {
  if (card.group) plane.zoomToGroup(card.id);
  else if (card.folder) state.store.set(state.folderId, card.id);
  else plane.editBlock(card.id);
}

type Command = (keyed: Keyed, selected: Card[], event: KeyboardEvent) => unknown;

/** Commands that need a selection leave the key alone without one. */
const NEEDS_CARDS: Partial<Record<keyof typeof CANVAS_KEYS, true>> = {
  move: true,
  resize: true,
  duplicate: true,
  frame: true,
  bin: true,
};

/** A command that answers false has left the key to the browser. */
const COMMANDS: Record<keyof typeof CANVAS_KEYS, Command> = {
  next: (keyed, selected, { shiftKey }) =>
    (!shiftKey && tabInto(keyed, selected)) ||
    tabToNext(keyed, selected.at(-1), shiftKey) ||
    (!shiftKey && tabToTools()),
  open(keyed, selected) {
    const { state, plane } = keyed;
    const card = selected[0] ?? plane.cardOf(state.store.get(state.zoomedId));
    if (card) open(keyed, card);
    return card !== undefined;
  },
  move: (keyed, selected, { key, shiftKey }) => nudge(keyed, selected, DIRECTIONS[key]!, shiftKey ? FAR_NUDGE : NUDGE),
  resize: (keyed, selected, { key, shiftKey }) =>
    resize(keyed, selected, DIRECTIONS[key]!, shiftKey ? FAR_NUDGE : NUDGE),
  selectAll: ({ state, plane }) => plane.select(state.store.get(state.cards).map(({ id }) => id)),
  duplicate: ({ plane }, selected) => plane.duplicateCards(selected),
  frame: ({ plane }, selected) => plane.frameCards(selected),
  bin: ({ plane }, selected) => plane.askAndBin(selected),
};

/** Buttons are pressed and left by these. */
const KEYS_OF_A_BUTTON = new Set<unknown>(['next', 'open']);
/** What has keys of its own. A panel's list has the arrows. */
const OWN_KEYS =
  'iframe, [data-air-panel], [role=log], [role=radio], [role=tab], [role=slider], [role=separator], [role=option]';

/** What a key means on the canvas. Whoever has pressed a button there goes on with the cards. */
function findCommand(event: KeyboardEvent): keyof typeof CANVAS_KEYS | undefined {
  const target = event.target as Element;
  const isOnPlane = target === document.body || target === planeElement();
  if (!isOnPlane && (isTextField(target) || !target.closest('#air') || target.closest(OWN_KEYS))) return undefined;
  const command = findPlaceKey(CANVAS_KEYS, event);
  return isOnPlane || !KEYS_OF_A_BUTTON.has(command) ? command : undefined;
}

/** The keys of the plane, while nothing in which one writes or chooses has the focus. */
export function usePlaneKeys(): void {
  const state = usePlaneState();
  const plane = usePlaneCommands();
  const air = useAirActions();
  useAction('nav.focusChat', () => enterCard({ state, plane }, (card) => open({ state, plane, air }, card)), {
    enabled: isOnCanvas,
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      if (!event.defaultPrevented && tabOutOf({ state, plane }, event)) event.preventDefault();
      const command = findCommand(event);
      if (!command || event.defaultPrevented || hasOpenOverlay()) return;
      const selected = state.store.get(state.selectedCards);
      if (NEEDS_CARDS[command] && selected.length === 0) return;
      if (COMMANDS[command]({ state, plane, air }, selected, event) !== false) event.preventDefault();
    };
    // On the window it would be too late: there the keys that the browser has its own use for are made void.
    document.addEventListener('keydown', listen);
    return () => document.removeEventListener('keydown', listen);
  }, [state, plane, air]);
}

/** Escape takes one thing away at a time, and the canvas itself last. */
export function useEscapeOrder(stepBack: () => boolean, leave: (() => void) | undefined): void {
  const store = useStore();
  useEffect(() => {
    // A popup has closed by the time that its Escape has bubbled up to the window.
    let wasCovered = false;
    const note = () => void (wasCovered = hasOpenOverlay());
    const closePanel = (): boolean => {
      const isOpen = Boolean(store.get(airPanelAtom));
      // At once: the panel's own field would else still be there to go on in.
      flushSync(() => store.set(airPanelAtom, null));
      if (isOpen) goOnWriting();
      return isOpen;
    };
    const escape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.repeat || event.isComposing || wasCovered) return;
      if (isTextField(event.target)) {
        // A panel is left together with its search.
        const isSearch = (event.target as HTMLInputElement).type === 'search';
        if (isSearch) store.set(airPanelAtom, null);
        // The next keys are for the card: its menu, the arrows, or Enter to write on.
        if (event.target.closest('[data-air-node=block] [data-composer]')) stepBack();
        if (!isSearch || !goOnWriting()) takeFocus(planeElement());
      } else if (event.defaultPrevented) return;
      // Whoever has just opened a panel means that, and not the chat below it.
      else if (!planeElement()?.contains(event.target as Node) && closePanel()) return;
      else if (stepBack()) takeFocus(planeElement());
      else if (!closePanel()) leave?.();
    };
    const noteEscape = (event: KeyboardEvent) => event.key === 'Escape' && note();
    window.addEventListener('keydown', noteEscape, { capture: true });
    window.addEventListener('keydown', escape);
    return () => {
      window.removeEventListener('keydown', noteEscape, { capture: true });
      window.removeEventListener('keydown', escape);
    };
  }, [store, stepBack, leave]);
}
