import type { HandlerWindowManager } from '@velto/server-core/handlers/deps';
import type { EventSink } from '@velto/server-core/transport/types';
import type { BroadcastChannel, BroadcastEventMap } from '@velto/shared/protocol/broadcast';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { classifyExternalUrl, formatBlockedUrlError } from '@velto/shared/utils/network/url-safety';
import type { Workspace } from '@velto/shared/config/types';
import { askToOpen } from '../links/ask-to-open.ts';
import { parseDeepLink } from '../links/deep-link.ts';
import { FirstFew } from '../links/first-few.ts';
import { type ClientResolver, handleDeepLink } from '../links/handle-deep-link.ts';
import { windowLog } from '../logger/index.ts';
import type { Page, Shell } from '../shell/types.ts';
import { CloseNegotiation } from './close-negotiation.ts';
import { PageLoader } from './page-loader.ts';
import { freshPageAddress, isSameOrigin, restoredPageAddress } from './page-address.ts';
import { SHORTCUTS } from './shortcuts.ts';
import type { SavedWindow, WindowBounds } from './window-state-file.ts';

export interface ManagedWindow {
  window: Page;
  /** Empty for an onboarding window. */
  workspaceId: string;
}

export interface CreateWindowOptions {
  workspaceId: string;
  /** A smaller window whose page shows no sidebars. */
  focused?: boolean;
  /** What the window shows first. */
  route?: string;
  initialDeepLink?: string;
  /** The address that a window of an earlier run showed. */
  restoreUrl?: string;
  bounds?: WindowBounds;
  maximised?: boolean;
  /** Absent: that of the window in which the user works. */
  zoom?: number;
}

interface WindowManagerOptions {
  shell: Shell;
  appName: string;
  /** The built main page. */
  pageUrl: string;
  /** A development server that serves the same page from source. */
  devPageUrl?: string;
  bridge: (pageId: number) => string;
  findWorkspace(nameOrId: string): Pick<Workspace, 'id' | 'name'> | null;
  /** Registers what the page's bridge may ask of the main process. */
  serveBridge(page: Page): void;
}

const delay = (ms: number) => new Promise((done) => setTimeout(done, ms));

const SIZE = { width: 1400, height: 900 };
const FOCUSED_SIZE = { width: 900, height: 700 };
/** A page needs a moment after it has loaded until it listens to pushes. */
const LISTENING_DELAY_MS = 100;
const CONNECT_TIMEOUT_MS = 10_000;

/** The workspace windows of the application. */
export class WindowManager implements HandlerWindowManager {
  readonly #options: WindowManagerOptions;
  readonly #windows = new Map<number, ManagedWindow>();
  readonly #focusedMode = new Set<number>();
  readonly #closing: CloseNegotiation;
  readonly #openedByLinks = new FirstFew();
  #eventSink: EventSink | undefined;
  #clientResolver: ClientResolver | undefined;
  #changeListener: (() => void) | undefined;

  constructor(options: WindowManagerOptions) {
    this.#options = options;
    this.#closing = new CloseNegotiation((page, request) =>
      this.pushToWindow(page, RPC_CHANNELS.window.CLOSE_REQUESTED, request),
    );
    options.shell.on('dark', (dark) => {
      for (const { window } of this.getAllWindows()) this.pushToWindow(window, RPC_CHANNELS.theme.SYSTEM_CHANGED, dark);
    });
  }

  /** Told when a window shows another workspace in place, and before one may close, which is still counted then. */
  setChangeListener(listener: () => void): void {
    this.#changeListener = listener;
  }

  setRpcEventSink(sink: EventSink, resolver: ClientResolver): void {
    this.#eventSink = sink;
    this.#clientResolver = resolver;
  }

  getRpcEventSink = (): EventSink | undefined => this.#eventSink;
  getClientIdForWindow = (pageId: number): string | undefined => this.#clientResolver?.(pageId);

  pushToWindow<K extends BroadcastChannel>(window: Page, channel: K, ...args: BroadcastEventMap[K]): void {
    const clientId = this.getClientIdForWindow(window.id);
    if (this.#eventSink && clientId) this.#eventSink(channel, { to: 'client', clientId }, ...args);
    else window.send(channel, ...args);
  }

  isRendererAppUrl(address: string): boolean {
    const { pageUrl, devPageUrl } = this.#options;
    return isSameOrigin(address, pageUrl) || (devPageUrl !== undefined && isSameOrigin(address, devPageUrl));
  }

  /** Routes an address that a page tried to open: never into the window itself. */
  openExternalFromRenderer(address: string, context: string, source?: Page): void {
    const classified = classifyExternalUrl(address);
    const failed = (error: unknown) => windowLog.warn(`[${context}] Failed to open`, address, error);
    if (this.isRendererAppUrl(address)) {
      // A relative link in a text, say: our pages mean nothing outside of our windows.
      windowLog.warn(`[${context}] Not a page of its own:`, address);
    } else if (classified.kind === 'dangerous') {
      windowLog.warn(`[${context}]`, formatBlockedUrlError(classified), address);
    } else if (classified.kind === 'safe-external') {
      this.#options.shell.openExternal(address).catch(failed);
    } else if (source) {
      const clientId = this.getClientIdForWindow(source.id);
      handleDeepLink(address, this, this.#eventSink, this.#clientResolver, clientId).then((result) => {
        if (!result.success) failed(result.error);
      }, failed);
    } else {
      windowLog.warn(`[${context}] A deep link without a window:`, address);
    }
  }

  mayOpenByLink = (url: string): Promise<boolean> =>
    this.#openedByLinks.allows(() =>
      askToOpen(this.#options.shell, 'shell.openWindow', url, this.getLastActiveWindow() ?? undefined),
    );

  /** One window bears the application's name; several are told apart by their workspaces. */
  refreshWindowTitles(): void {
    const { appName, findWorkspace } = this.#options;
    const windows = this.getAllWindows();
    for (const { window, workspaceId } of windows) {
      const name = windows.length > 1 && workspaceId ? findWorkspace(workspaceId)?.name : undefined;
      window.setTitle(name || appName);
    }
  }

  async createWindow(options: CreateWindowOptions): Promise<Page> {
    const { workspaceId, focused = false, bounds } = options;
    const { shell, bridge, serveBridge } = this.#options;
    const zoom = options.zoom ?? this.getLastActiveWindow()?.zoom() ?? 1;
    const page = await shell.open({
      url: this.#address(options),
      bounds: bounds ?? (focused ? FOCUSED_SIZE : SIZE),
      maximised: options.maximised,
      profile: 'app',
      bridge,
      onCreated: (created) => {
        // The page asks for its workspace while it loads, so it is registered before.
        if (focused) this.#focusedMode.add(created.id);
        created.zoom(zoom);
        serveBridge(created);
        this.#watch(created);
        this.registerWindow(created, workspaceId);
      },
    });
    if (options.initialDeepLink) void this.#followInitialLink(page, options.initialDeepLink);
    windowLog.info(`Created window for workspace ${workspaceId} (${focused ? 'focused' : 'full'} mode)`);
    return page;
  }

  /** Binds a window to a workspace; a known window keeps its place in the order. */
  registerWindow(window: Page, workspaceId: string): void {
    this.#windows.set(window.id, { window, workspaceId });
    this.refreshWindowTitles();
    windowLog.info(`Registered window ${window.id} for workspace ${workspaceId}`);
  }

  adoptWindow(pageId: number, workspaceId: string): void {
    const window = this.#options.shell.pages().find((page) => page.id === pageId);
    if (window) this.registerWindow(window, workspaceId);
  }

  getWindowByWebContentsId = (pageId: number): Page | null => this.#windows.get(pageId)?.window ?? null;
  getWindowByWorkspace = (workspaceId: string): Page | null => this.#ofWorkspace(workspaceId)[0] ?? null;

  getAllWindowsForWorkspace(workspaceId: string): Page[] {
    const found = this.#ofWorkspace(workspaceId);
    if (found.length === 0 && this.#windows.size > 0) {
      const registered = [...this.#windows.values()].map((entry) => entry.workspaceId);
      windowLog.warn(`No windows found for workspace ${workspaceId}, registered: [${registered.join(', ')}]`);
    }
    return found;
  }

  findWorkspace = (nameOrId: string) => this.#options.findWorkspace(nameOrId);
  getWorkspaceForWindow = (pageId: number): string | null => this.#windows.get(pageId)?.workspaceId ?? null;

  /** From then on windows close without asking their pages. */
  setAppQuitting(quitting: boolean): void {
    this.#closing.setQuitting(quitting);
  }

  /** Before every quit or restart that the user asks for: they may have forgotten an editor in some window. */
  async mayQuit(): Promise<boolean> {
    for (const window of this.#connected()) {
      if (!window.isDestroyed() && !(await this.#closing.agreesToLeave(window))) return false;
    }
    return true;
  }

  answerLeaving = (pageId: number, agrees: boolean): void => this.#closing.answerLeaving(pageId, agrees);

  /** Unless its user would rather keep what the page has not saved. */
  async reload(page: Page, options?: { ignoreCache: boolean }): Promise<void> {
    if (!this.getClientIdForWindow(page.id) || (await this.#closing.agreesToLeave(page))) await page.reload(options);
  }

  async closeAllForQuit(): Promise<void> {
    await Promise.all(this.#connected().map((window) => this.#closing.closeForQuit(window)));
  }

  closeWindow(pageId: number): void {
    this.#live(pageId)?.close();
  }

  forceCloseWindow(pageId: number): void {
    this.#closing.cancel(pageId);
    this.#live(pageId)?.destroy();
  }

  cancelPendingClose(pageId: number): void {
    this.#closing.cancel(pageId);
    // The question of the closing window may lie behind the window in which the user quit.
    if (this.#closing.isAskedToLeave(pageId)) this.#live(pageId)?.focus();
  }

  closeWindowForWorkspace(workspaceId: string): void {
    this.getWindowByWorkspace(workspaceId)?.close();
  }

  updateWindowWorkspace(pageId: number, workspaceId: string): boolean {
    const entry = this.#windows.get(pageId);
    if (!entry) {
      const known = [...this.#windows.keys()].join(', ');
      windowLog.warn(`Cannot update workspace for unknown window ${pageId}, registered: [${known}]`);
      return false;
    }
    const changed = entry.workspaceId !== workspaceId;
    entry.workspaceId = workspaceId;
    this.refreshWindowTitles();
    windowLog.info(`Window ${pageId} now shows workspace ${workspaceId}`);
    // A reload runs the bridge script as it was registered last, with the old workspace or its old server in it.
    for (const window of this.getAllWindowsForWorkspace(workspaceId)) {
      window.refreshBridge().catch((error) => windowLog.error('Failed to refresh the bridge:', error));
    }
    if (changed) this.#changeListener?.();
    return true;
  }

  getAllWindows = (): ManagedWindow[] => [...this.#windows.values()].filter(({ window }) => !window.isDestroyed());

  async focusOrCreateWindow(workspaceId: string): Promise<Page> {
    const window = this.getWindowByWorkspace(workspaceId);
    window?.focus();
    return window ?? (await this.createWindow({ workspaceId }));
  }

  getWindowStates(): SavedWindow[] {
    return this.getAllWindows().map(({ window, workspaceId }) => ({
      type: 'main',
      workspaceId,
      bounds: window.bounds(),
      ...(window.state() === 'maximised' ? { maximised: true } : {}),
      ...(window.zoom() === 1 ? {} : { zoom: window.zoom() }),
      ...(this.#focusedMode.has(window.id) ? { focused: true } : {}),
      ...(window.url() ? { url: window.url() } : {}),
    }));
  }

  /** The address of a window names the chats in all its panels. */
  isShown = (sessionId: string, exceptWebContentsId?: number): boolean =>
    this.getAllWindows().some(({ window }) => window.id !== exceptWebContentsId && window.url()?.includes(sessionId));

  hasWindows = (): boolean => this.getAllWindows().length > 0;
  /** Any window of the application, also one that shows no workspace. */
  getFocusedWindow = (): Page | null => this.#options.shell.focused();
  getLastActiveWindow = (): Page | null => this.getFocusedWindow() ?? this.getAllWindows()[0]?.window ?? null;

  /** Waits until a page listens to pushes, or is gone, or plainly never connects. */
  async whenReady(page: Page): Promise<void> {
    const until = Date.now() + CONNECT_TIMEOUT_MS;
    const isWaiting = () => page.isLoading() || (this.#clientResolver && !this.getClientIdForWindow(page.id));
    if (!isWaiting()) return;
    while (isWaiting() && !page.isDestroyed() && Date.now() < until) await delay(20);
    await delay(LISTENING_DELAY_MS);
  }

  #address({ restoreUrl, workspaceId, focused, route }: CreateWindowOptions): string {
    const page = this.#options.devPageUrl ?? this.#options.pageUrl;
    if (!restoreUrl) return freshPageAddress(page, { workspaceId, focused, route });
    const restored = restoredPageAddress(page, restoreUrl);
    if (!restored) windowLog.warn('The saved address of a window is none:', restoreUrl);
    return restored ?? freshPageAddress(page, { workspaceId });
  }

  #watch(page: Page): void {
    const loader = new PageLoader(page, {
      page: () => freshPageAddress(this.#options.pageUrl, { workspaceId: this.getWorkspaceForWindow(page.id) ?? '' }),
      devPage: this.#options.devPageUrl,
    });
    page.on('will-leave', (url, how) => this.openExternalFromRenderer(url, how, page));
    page.on('close-request', (source) => {
      this.#changeListener?.();
      // Without a connection the page hears of no request, and its user would only wait.
      if (this.getClientIdForWindow(page.id)) this.#closing.request(page, source);
      else page.destroy();
    });
    page.on('shortcut', (shortcut) => SHORTCUTS[shortcut](page, this));
    page.on('focus', () => this.pushToWindow(page, RPC_CHANNELS.window.FOCUS_STATE, true));
    page.on('blur', () => this.pushToWindow(page, RPC_CHANNELS.window.FOCUS_STATE, false));
    page.on('closed', () => {
      loader.dispose();
      this.#closing.cancel(page.id);
      const workspaceId = this.getWorkspaceForWindow(page.id);
      this.#windows.delete(page.id);
      this.#focusedMode.delete(page.id);
      this.refreshWindowTitles();
      windowLog.info(`Window closed for workspace ${workspaceId}`);
    });
  }

  async #followInitialLink(page: Page, url: string): Promise<void> {
    const target = parseDeepLink(url);
    if (!target?.view && !target?.action) return;
    await this.whenReady(page);
    const { view, action, actionParams } = target;
    this.pushToWindow(page, RPC_CHANNELS.deeplink.NAVIGATE, { view, action, actionParams });
  }

  #connected(): Page[] {
    return this.getAllWindows().flatMap(({ window }) => (this.getClientIdForWindow(window.id) ? [window] : []));
  }

  #live(pageId: number): Page | null {
    const window = this.getWindowByWebContentsId(pageId);
    return window && !window.isDestroyed() ? window : null;
  }

  #ofWorkspace(workspaceId: string): Page[] {
    return this.getAllWindows()
      .filter((entry) => entry.workspaceId === workspaceId)
      .map((entry) => entry.window);
  }
}
