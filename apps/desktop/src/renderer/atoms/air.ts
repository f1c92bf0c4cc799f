import type { AirMade } from '@velto/shared/air/types';
import { atom } from 'jotai';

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

export type AirPanel = 'assistant' | 'runs' | 'chats' | 'connectors' | 'skills' | 'bin';

/** Only one is open at a time. */
export const airPanelAtom = atom<AirPanel | null>(null);
/** The skill, source, flow or automation whose page lies over the canvas. */
export const airEntityAtom = atom<AirMade | null>(null);
/** The block whose chain is about to become a colleague. */
export const airCrystallisingAtom = atom<string | null>(null);
/** The frame whose schedule is being set. */
export const airSchedulingAtom = atom<{ id: string; name?: string } | null>(null);

export interface AirSchedules {
  /** By frame id. */
  crons: Readonly<Record<string, string>>;
  stop: (frameId: string) => Promise<void>;
}

/** Those of the open canvas. Frames offer no schedule while it is null. */
export const airSchedulesAtom = atom<AirSchedules | null>(null);
