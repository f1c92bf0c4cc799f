import type { AirBlockSettings } from '@velto/shared/air/spec';
import type { AirMade } from '@velto/shared/air/types';
import type { Workspace } from '@velto/shared/config/types';
import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import type { SettingsSubpage } from '../../shared/settings-pages.ts';
import { holdAirFocus, parseAirFocusRoute, requestAirFocus, type AirFocusTarget } from '../lib/air/air-focus.ts';
import { wantedRoute } from '../lib/navigation/window-address.ts';
import { persistedAtom } from './persisted.ts';

const OPEN_KEY = 'velto-air-open';

const isOpenAtom = atom<boolean | undefined>(undefined);

/** Whether the canvas covers the shell. It outlives the reload that a switch of workspace is. */
export const airOpenAtom = atom(
  (get) => get(isOpenAtom) ?? sessionStorage.getItem(OPEN_KEY) === 'true',
  (_get, set, isOpen: boolean) => {
    sessionStorage.setItem(OPEN_KEY, String(isOpen));
    set(isOpenAtom, isOpen);
  },
);

/** For a page that was opened for a chat, which the canvas would cover, or for a node of the canvas. */
export function beginWhereWanted(search: string): void {
  const route = wantedRoute(search);
  if (!route) return;
  const node = parseAirFocusRoute(route);
  if (node) holdAirFocus(node);
  sessionStorage.setItem(OPEN_KEY, String(node !== undefined));
}

/**
 * For a new page, before anything is drawn. After a reload the window stays where it was. Answers whether it is open.
 */
export function openAirAtStart(): boolean {
  if (sessionStorage.getItem(OPEN_KEY) === null) sessionStorage.setItem(OPEN_KEY, 'true');
  return sessionStorage.getItem(OPEN_KEY) === 'true';
}

/** Opens the canvas at a node. For one of another workspace the caller then switches to that. */
export const focusAirNodeAtom = atom(null, (_get, set, target: AirFocusTarget) => {
  holdAirFocus(target);
  set(airOpenAtom, true);
  requestAirFocus(target);
});

export type AirPanel = 'assistant' | 'runs' | 'chats' | 'connectors' | 'skills' | 'bin';

/** Only one is open at a time. */
export const airPanelAtom = atom<AirPanel | null>(null);
/** The page on which the settings open over the canvas. */
export const airSettingsAtom = atom<SettingsSubpage | null>(null);
/** The skill, source, flow or automation whose page lies over the canvas. */
export const airEntityAtom = atom<AirMade | null>(null);
/** The block whose chain is about to become a colleague. */
export const airCrystallisingAtom = atom<string | null>(null);
/** The frame whose schedule is being set. */
export const airSchedulingAtom = atom<{ id: string; name?: string } | null>(null);

interface AirSchedules {
  /** By frame id. */
  crons: Readonly<Record<string, string>>;
}

/** The schedules of the open canvas. Frames offer none while this is null. */
export const airSchedulesAtom = atom<AirSchedules | null>(null);

let copy = '';

/**
 * What is kept of a chat or block outside its canvas goes by its id, and a copied workspace has the ids of the original.
 * A window shows the cards of one workspace at a time.
 */
export const showCardsOf = (workspace: Workspace | null): void =>
  void (copy = workspace?.isCopy ? `${workspace.id}-` : '');

export const cardKey = (cardId: string): string => copy + cardId;

/**
 * By the key of a chat: what is chosen for its next message. It lasts as long as the text that it is for, or a chat that was set
 * back to Explore would run in its last message's mode after a look at another page.
 */
export const nextSettingsAtomFamily = atomFamily((chatId: string) =>
  persistedAtom<AirBlockSettings>(`air-next-settings:${chatId}`, {}),
);

/** By chat or block: what was sent and waits for its files, in order. A chat shows it nowhere else until then. */
export const leavingTextsAtomFamily = atomFamily((_chatId: string) => atom<readonly { text: string }[]>([]));
