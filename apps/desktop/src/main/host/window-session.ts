import { ensureFirstWorkspace } from '@velto/shared/config/first-run';
import { getWorkspaces } from '@velto/shared/config/workspaces';
import { mainLog } from '../logger/index.ts';
import type { NamedServer } from './remote/named-server.ts';
import type { Shell } from '../shell/types.ts';
import type { CreateWindowOptions, WindowManager } from '../windows/window-manager.ts';
import { loadWindowState, saveWindowState } from '../windows/window-state.ts';

const SAVE_DELAY_MS = 800;

type SaveReason = 'before-quit' | 'navigate';

/** Keeps the windows of the application over its runs. */
export class WindowSession {
  readonly #shell: Shell;
  readonly #windows: WindowManager;
  readonly #named: NamedServer | undefined;
  #timer: NodeJS.Timeout | undefined;
  #quitting = false;

  constructor(shell: Shell, windows: WindowManager, named?: NamedServer) {
    this.#shell = shell;
    this.#windows = windows;
    this.#named = named;
    windows.setChangeListener(() => {
      if (!this.#quitting) this.save('navigate');
    });
  }

  /** Opens the windows of the last run whose workspaces still exist, else one for the first workspace. */
  async restore(): Promise<void> {
    const state = loadWindowState();
    if (!this.#named) ensureFirstWorkspace();
    const saved = state?.windows.filter(({ workspaceId }) => this.#mayShow(workspaceId)) ?? [];
    const options: CreateWindowOptions[] = saved.map(({ type: _type, url, zoom = 1, ...window }) => {
      return { ...window, zoom, restoreUrl: url };
    });
    if (options.length === 0) options.push({ workspaceId: this.#first() });
    await Promise.all(options.map((window) => this.#windows.createWindow(window)));
  }

  /** Brings the application back after its last window was closed, where the user left it. */
  async reopen(): Promise<void> {
    const state = loadWindowState();
    const wanted = state?.lastFocusedWorkspaceId || state?.windows[0]?.workspaceId;
    const workspaceId = wanted && this.#mayShow(wanted) ? wanted : this.#first();
    const last = state?.windows.find((window) => window.workspaceId === workspaceId);
    await this.#windows.createWindow({ workspaceId, restoreUrl: last?.url, zoom: last?.zoom });
  }

  /** Answers how many windows were saved. */
  save(reason: SaveReason): number {
    const windows = this.#windows.getWindowStates();
    const focused = this.#shell.focused();
    const lastFocusedWorkspaceId = (focused && this.#windows.getWorkspaceForWindow(focused.id)) ?? undefined;
    void saveWindowState({ windows, lastFocusedWorkspaceId });
    mainLog.info(`[WindowState] Saved ${windows.length} windows (${reason})`);
    return windows.length;
  }

  /** After a burst of navigations, so that the file is right also when the process is killed. */
  scheduleSave(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      if (!this.#quitting && this.#windows.hasWindows()) this.save('navigate');
    }, SAVE_DELAY_MS);
  }

  /** An empty snapshot would throw away the last good one: by now the windows may already be gone. */
  saveBeforeQuit(): void {
    this.#quitting = true;
    clearTimeout(this.#timer);
    if (this.#windows.hasWindows()) this.save('before-quit');
    else mainLog.warn('[WindowState] No windows at quit, keeping the last saved state');
  }
  /** Only the named server knows its workspaces; a window of one that is gone asks for another. */
  #mayShow(workspaceId: string): boolean {
    const { workspaceId: wanted } = this.#named ?? {};
    if (wanted !== undefined) return wanted === '' || wanted === workspaceId;
    return getWorkspaces().some(({ id }) => id === workspaceId);
  }

  readonly #first = (): string => this.#named?.workspaceId ?? getWorkspaces()[0]?.id ?? '';
}
