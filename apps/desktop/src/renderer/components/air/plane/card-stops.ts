import { takeFocus } from '@velto/ui/focus';
import { matchesHotkey } from '../../../actions/hotkeys.ts';
import { enterChat } from '../../../lib/focus/enter-chat.ts';
import { dispatchFocusInputEvent } from '../../../lib/focus/focus-input.ts';
import { stopsIn } from '../../../lib/focus/stops.ts';
import type { Card } from './cards.ts';
import type { PlaneCommands } from './plane-commands.ts';
import type { PlaneState } from './plane-state.ts';
import { planeElement } from './plane-view.ts';

interface Stops {
  state: PlaneState;
  plane: PlaneCommands;
}

/** Cards out of view are not in the page, so the browser's own Tab would never reach them. */
export function tabToNext({ state, plane }: Stops, from: Card | undefined, isBackwards: boolean): boolean {
  const boxes = [...state.store.get(state.boxes)].toSorted(([, a], [, b]) => a.x - b.x || a.y - b.y);
  const ids = isBackwards ? boxes.map(([id]) => id).toReversed() : boxes.map(([id]) => id);
  const last = ids.find((id) => id === state.store.get(state.lastId));
  const next = from ? ids[ids.indexOf(from.id) + 1] : (last ?? ids[0]);
  if (!next) return false;
  plane.select([next]);
  void plane.reveal(next);
  return true;
}

const cardElement = (id = '') => document.querySelector<HTMLElement>(`[data-drag-id="${CSS.escape(id)}"]`);

/** The card in hand: that of the control which has the focus, the selected one, or the one that fills the window. */
const idInHand = ({ store, selectedCards, zoomedId }: PlaneState): string | undefined =>
  document.activeElement?.closest<HTMLElement>('[data-drag-id]')?.dataset.dragId ??
  store.get(selectedCards).at(-1)?.id ??
  store.get(zoomedId);

/** Only what a card asks comes before the next card. To all else in it one goes by a key of its own. */
export function tabInto({ state }: Stops, selected: Card[]): boolean {
  const card = cardElement(idInHand(state));
  return Boolean(card && (selected.length === 0 || card.querySelector('[data-asks]')) && enterChat(card, true));
}

/** Each card can be gone through on its own: the frames and tools come next, and not the controls of all cards. */
export function tabToTools(): boolean {
  const plane = planeElement();
  const isBehind = (stop: Element) =>
    !stop.closest('[data-drag-id]') && plane!.compareDocumentPosition(stop) & Node.DOCUMENT_POSITION_FOLLOWING;
  const next = stopsIn(document.getElementById('air') ?? document.body).find(isBehind);
  takeFocus(next, { focusVisible: true });
  return next !== undefined;
}

/** Behind a card's last control comes the next card, and not the controls of whichever lies next in the page. */
export function tabOutOf(keyed: Stops, event: KeyboardEvent): boolean {
  const card = (event.target as Element).closest<HTMLElement>('[data-drag-id]');
  if (!card || !matchesHotkey(event, 'tab') || stopsIn(card).at(-1) !== event.target) return false;
  takeFocus(planeElement());
  return tabToNext(keyed, keyed.plane.cardOf(card.dataset.dragId), false) || tabToTools();
}

/** Leads to the message of the card in hand, or of the assistant, and from there to what one answers or reads. */
export function enterCard({ state, plane }: Stops, open: (card: Card) => void): void {
  const assistant = document.activeElement?.closest('[data-air-panel]:has([data-composer])');
  const card = assistant ? undefined : plane.cardOf(idInHand(state));
  const chat = assistant ?? cardElement(card?.id);
  if (!chat) return takeFocus(planeElement());
  if (enterChat(chat)) return undefined;
  const composer = chat.querySelector<HTMLElement>('[data-composer]');
  if (composer && !composer.contains(document.activeElement))
    return dispatchFocusInputEvent({ sessionId: composer.dataset.composer });
  if (card?.group && !composer) return open(card);
  return takeFocus(stopsIn(chat)[0], { focusVisible: true });
}
