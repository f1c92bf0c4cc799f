/*
 * Keeps the catalog in shared atoms: mounting a reader loads the catalog at hand, then a refreshed
 * one replaces it.
 */
import type { Catalog } from '@velto/shared/catalog/types';
import { atom, useAtomValue } from 'jotai';
import { desktopApi } from '../../lib/desktop-api.ts';

const stateAtom = atom<{ catalog?: Catalog; loading: boolean }>({ loading: true });
const isRefreshedAtom = atom(false);

const catalogAtom = atom(
  (get) => get(stateAtom),
  async (get, set) => {
    // A failed read keeps the catalog that is already there and only ends the loading.
    const read = (asking: Promise<Catalog>) =>
      asking.then(
        (catalog) => set(stateAtom, { catalog, loading: false }),
        () => set(stateAtom, (state) => ({ ...state, loading: false })),
      );
    await read(desktopApi().getCatalog());
    if (get(isRefreshedAtom)) return;
    // Set before the await, so that a mount during the refresh does not start a second one.
    set(isRefreshedAtom, true);
    await read(desktopApi().refreshCatalog());
  },
);
catalogAtom.onMount = (load) => void load();

/** What is at hand comes at once; the network is asked once for each window. */
export const useCatalog = () => useAtomValue(catalogAtom);
