import { atom, createStore, useAtomValue, type Atom } from 'jotai';
import { createContext, useContext } from 'react';
import { storedBox, type Box, type Card } from './cards.ts';
import { isDistant } from './node-lod.ts';

export const NO_IDS: ReadonlySet<string> = new Set();

/** How one canvas is being looked at and handled. None of it is part of the canvas. */
export function createPlaneState() {
  const cards = atom<readonly Card[]>([]);
  const selection = atom(NO_IDS);
  /** Where a drag or a resize has cards right now. The canvas learns of it on release. */
  const live = atom<ReadonlyMap<string, Partial<Box>>>(new Map());
  const heights = atom<ReadonlyMap<string, number>>(new Map());
  const scale = atom(1);
  return {
    store: createStore(),
    cards,
    selection,
    live,
    heights,
    /** What was moved last lies above the rest. */
    raised: atom(NO_IDS),
    zoomedId: atom<string | undefined>(undefined),
    /** The block whose prompt is being written. */
    editingId: atom<string | undefined>(undefined),
    /** The card that one was led to last, where Tab goes on. */
    lastId: atom<string | undefined>(undefined),
    /** The blocks that a search has found. */
    matches: atom(NO_IDS),
    folderId: atom<string | undefined>(undefined),
    /** The zoom in coarse steps, for what keeps its size on screen. */
    scale,
    isDistant: atom((get) => isDistant(get(scale), get(cards).length)),
    selectedCards: atom((get) => get(cards).filter(({ id }) => get(selection).has(id))),
    boxes: atom(
      (get): ReadonlyMap<string, Box> =>
        new Map(
          get(cards).map((card) => [
            card.id,
            { ...storedBox(card, get(heights).get(card.id)), ...get(live).get(card.id) },
          ]),
        ),
    ),
  };
}

export type PlaneState = ReturnType<typeof createPlaneState>;

export const PlaneStateContext = createContext<PlaneState | null>(null);

export function usePlaneState(): PlaneState {
  const state = useContext(PlaneStateContext);
  if (!state) throw new Error('This can only be used on the plane');
  return state;
}

export function usePlaneValue<T>(pick: (state: PlaneState) => Atom<T>): T {
  const state = usePlaneState();
  return useAtomValue(pick(state), { store: state.store });
}
