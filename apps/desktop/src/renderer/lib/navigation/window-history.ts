import type { createStore } from 'jotai';
import { focusedPanelIndexAtom, panelStackAtom } from '../../atoms/panel-stack.ts';
import { settingsScopeAtom } from '../../atoms/shell.ts';
import { uncoverPage } from '../navigate.ts';
import { currentSeq, findEntry, writeEntry } from './history-entries.ts';
import { noteArrival } from './reading-places.ts';
import { KEYS, set } from '../storage.ts';
import { hasTypedDialog } from '../typed-forms.ts';
import { addressedWorkspaceId, writeAddress } from './window-address.ts';

type Store = ReturnType<typeof createStore>;

/** The browser ignores a page that rewrites its address with every move of a drag. */
const RESIZE_PAUSE_MS = 200;

function pushEntry(search: string): void {
  writeEntry('push', search);
  noteArrival('anew');
}

/** Begins the page anew at an address, from which Back leads to this one. */
export function loadAsNextEntry(search: string): void {
  pushEntry(search);
  location.reload();
}

function go(steps: number): void {
  // Without a step to take, this would load the page anew.
  if (steps !== 0) history.go(steps);
}

export interface WindowHistoryOptions {
  store: Store;
  workspaceId: string;
  workspaceSlug?: string;
  /** Another workspace needs a page of its own. */
  mayLeavePage: () => Promise<boolean>;
  /** Rebuilds the panels from a query text. */
  restore: (search: string) => void;
  /** Whether an address of this workspace names nothing that is still there. */
  isGone: (search: string) => boolean;
}

/** Keeps address and history in step with the panels: a changed route or focus is an entry, a new width is not. */
export class WindowHistory {
  readonly #options: WindowHistoryOptions;
  #recorded = '';
  /** The entry whose panels are shown. */
  #shownSeq = 0;
  #isLeaving = false;
  #isAmending = false;
  #resizeTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: WindowHistoryOptions) {
    this.#options = options;
  }

  /** How many steps lead to the next entry in a direction; none where there is no further one. */
  readonly #distance = (direction: 1 | -1): number => findEntry(direction, this.#isGone) ?? 0;

  readonly canGoBack = (): boolean => this.#distance(-1) !== 0;
  readonly canGoForward = (): boolean => this.#distance(1) !== 0;
  readonly goBack = (): void => go(this.#distance(-1));
  readonly goForward = (): void => go(this.#distance(1));

  /** Follows the panels and the user's steps until the returned function is called. */
  start(onMove: () => void): () => void {
    const { store } = this.#options;
    const record = () => {
      this.#record();
      onMove();
    };
    const travel = () => {
      this.#travel();
      onMove();
    };
    this.#write('replace');
    const unsubscribes = [store.sub(panelStackAtom, record), store.sub(focusedPanelIndexAtom, record)];
    window.addEventListener('popstate', travel);
    onMove();
    return () => {
      for (const unsubscribe of unsubscribes) unsubscribe();
      window.removeEventListener('popstate', travel);
      clearTimeout(this.#resizeTimer);
    };
  }

  /** For a change of the panels that the user did not ask for: it corrects the current entry and makes no new one. */
  amend(change: () => void): void {
    this.#isAmending = true;
    try {
      change();
    } finally {
      this.#isAmending = false;
    }
    this.#write('replace');
  }

  readonly #isGone = (search: string): boolean =>
    (addressedWorkspaceId(search) ?? this.#options.workspaceId) === this.#options.workspaceId &&
    this.#options.isGone(search);

  #key(): string {
    const { store } = this.#options;
    return [...store.get(panelStackAtom).map(({ route }) => route), store.get(focusedPanelIndexAtom)].join('|');
  }

  #record(): void {
    if (this.#isAmending) return;
    clearTimeout(this.#resizeTimer);
    if (this.#key() === this.#recorded) this.#resizeTimer = setTimeout(() => this.#write('replace'), RESIZE_PAUSE_MS);
    else this.#write('push');
  }

  #travel(): void {
    clearTimeout(this.#resizeTimer);
    // Steps that follow while the user is being asked only change where a yes leads.
    if (this.#isLeaving) return;
    // The keys for a step back do nothing over a dialog either; the browser's own don't know of it.
    if (hasTypedDialog()) return this.#stepBack();
    const addressed = addressedWorkspaceId(location.search);
    if (addressed && addressed !== this.#options.workspaceId) return void this.#leave();
    const steps = currentSeq() - this.#shownSeq;
    // The browser's own keys lead to every entry.
    if (steps !== 0 && this.#isGone(location.search)) return go(this.#distance(steps < 0 ? -1 : 1) || -steps);
    noteArrival('returning');
    uncoverPage();
    this.amend(() => this.#options.restore(location.search));
  }

  async #leave(): Promise<void> {
    this.#isLeaving = true;
    const isAgreed = await this.#options.mayLeavePage();
    this.#isLeaving = false;
    if (isAgreed) location.reload();
    else this.#stepBack();
  }

  /** To the entry of what is shown. */
  #stepBack(): void {
    go(this.#shownSeq - currentSeq());
  }

  #write(how: 'push' | 'replace'): void {
    // The address is the other workspace's.
    if (this.#isLeaving) return;
    const { store, workspaceId, workspaceSlug } = this.#options;
    const panels = store.get(panelStackAtom);
    const focusedIndex = store.get(focusedPanelIndexAtom);
    const settingsScope = store.get(settingsScopeAtom);
    const search = writeAddress(location.search, { workspaceId, workspaceSlug, panels, focusedIndex, settingsScope });
    this.#recorded = this.#key();
    if (how === 'push') pushEntry(search);
    else writeEntry('replace', search);
    this.#shownSeq = currentSeq();
    if (workspaceSlug) set(KEYS.workspaceUrl, search, workspaceSlug);
  }
}
