import type { createStore } from 'jotai';
import { focusedPanelIndexAtom, panelStackAtom } from '../../atoms/panel-stack.ts';
import { settingsScopeAtom } from '../../atoms/shell.ts';
import { uncoverPage } from '../navigate.ts';
import { noteArrival } from './reading-places.ts';
import { KEYS, set } from '../storage.ts';
import { hasTypedDialog } from '../typed-forms.ts';
import { addressedWorkspaceId, writeAddress } from './window-address.ts';

type Store = ReturnType<typeof createStore>;

/** Kept by the window, not the page: the entries ahead outlive a reload. */
const NEWEST_ENTRY_KEY = 'velto-history-newest';
/** The browser ignores a page that rewrites its address with every move of a drag. */
const RESIZE_PAUSE_MS = 200;

const currentSeq = (): number => (history.state as { seq?: number } | null)?.seq ?? 0;

function pushEntry(search: string): void {
  const seq = currentSeq() + 1;
  history.pushState({ seq }, '', search);
  sessionStorage.setItem(NEWEST_ENTRY_KEY, String(seq));
  noteArrival('anew');
}

/** Begins the page anew at an address, from which Back leads to this one. */
export function loadAsNextEntry(search: string): void {
  pushEntry(search);
  location.reload();
}

export interface WindowHistoryOptions {
  store: Store;
  workspaceId: string;
  workspaceSlug?: string;
  /** Another workspace needs a page of its own. */
  mayLeavePage: () => Promise<boolean>;
  /** Rebuilds the panels from a query text. */
  restore: (search: string) => void;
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

  readonly canGoBack = (): boolean => currentSeq() > 0;
  readonly canGoForward = (): boolean => currentSeq() < Number(sessionStorage.getItem(NEWEST_ENTRY_KEY));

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
    if (history.state === null) sessionStorage.removeItem(NEWEST_ENTRY_KEY);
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
    const steps = this.#shownSeq - currentSeq();
    // Without a step to take, this would load the page anew.
    if (steps !== 0) history.go(steps);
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
    else history.replaceState({ seq: currentSeq() }, '', search);
    this.#shownSeq = currentSeq();
    if (workspaceSlug) set(KEYS.workspaceUrl, search, workspaceSlug);
  }
}
