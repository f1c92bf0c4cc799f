/*
 * Keeps the open browser windows and passes on to them what agents, the user, the shell and the
 * send gate want. A window comes in through `open`, or as a popup that the shell reports; both
 * paths end in `#add`, which registers the pane and then announces it. It leaves through `#drop`,
 * whether `destroyInstance` or the page's own closing comes first. The map of panes is the state
 * that nearly all of this shares, and its order is the order of use, so searches by page or claim
 * begin with the window used last.
 */
import { hash } from 'node:crypto';
import {
  type BrowserPaneHost,
  type BrowserPanes,
  type PaneOwner,
  routePageOperations,
} from '@velto/server-core/sessions/browser/types';
import type { PageOperations } from '@velto/session-tools-core/browser-pane-fns';
import { i18n } from '@velto/shared/i18n/instance';
import { getPermissionMode, subscribeModeChanges } from '@velto/shared/permissions/mode-manager';
import type { BrowserInstanceInfo, BrowserLaunchRequest, BrowserLaunchResult } from '@velto/shared/protocol/host';
import type { GuestRights } from './browser-panes/guests/guest-rights.ts';
import { Pane } from './browser-panes/pane.ts';
import { Chat } from './browser-panes/sending/chat.ts';
import { SendGate } from './browser-panes/sending/send-gate.ts';
import { createSessionPanes, type NewPane } from './browser-panes/session-panes.ts';
import { serveToolbar, TOOLBAR_BRIDGE } from './browser-panes/toolbar-bridge.ts';
import { Emitter } from './shell/emitter.ts';
import type { Page, Shell } from './shell/types.ts';
import { writingPause } from './windows/writing-pause.ts';

interface BrowserPaneManagerOptions {
  shell: Pick<Shell, 'open' | 'on' | 'hasDisplay' | 'focused'>;
  pageOrigin: string;
  guests: Pick<GuestRights, 'assertMayBrowse' | 'assertMayOpen' | 'gateOf'>;
  /** Leads a window of the application to a route. */
  openRoute(route: string, workspaceId: string | null): void;
  /** For a link of the application's own scheme that a page opened. */
  openLink(link: string): void;
  /**
   * Gets the error of a window that failed to open, and is handed to the emitter of the events as
   * well.
   */
  report(error: unknown): void;
}

interface PaneEvents {
  /**
   * Also sent for a window that has just been added; opening has no event of its own.
   */
  changed: [info: BrowserInstanceInfo];
  removed: [id: string];
  interacted: [id: string];
}

const SIZE = { width: 1200, height: 720 };

/**
 * Doubles as the mark of a popup without a known opener: `#adoptPopup` compares with this very
 * object, so a copy would not do there.
 */
const FRESH: Omit<BrowserInstanceInfo, 'id'> = {
  url: 'about:blank',
  title: 'New Tab',
  favicon: null,
  isLoading: false,
  canGoBack: false,
  canGoForward: false,
  boundSessionId: null,
  ownerType: 'manual',
  ownerSessionId: null,
  isVisible: false,
  agentControlActive: false,
  themeColor: null,
  workspaceId: null,
};

/** Session ids are unique only on one server. */
export const chatKey = (...parts: (string | null | undefined)[]): string => JSON.stringify(parts);

/** All browser windows that agents or people have opened. The driver is loaded with the first of them. */
export class BrowserPaneManager implements BrowserPaneHost {
  readonly drivingSessions = new Set<string>();
  /** The modes of chats on other servers, which tell them with each call. */
  readonly remoteModes = new Map<string, string | undefined>();
  /**
   * The callbacks read `#panes`, which is set further down, so they work only once the manager is
   * constructed.
   */
  readonly #gate = new SendGate({
    hear: async (page) => this.#paneOf(page)?.hear(),
    freeForm: (page) => this.#paneOf(page)?.freeForm(),
    close: (page) => this.destroyInstance(this.#paneOf(page)?.info.id ?? ''),
  });
  readonly #chats = new Map<string, Chat>();
  readonly #options: BrowserPaneManagerOptions;
  readonly #events: Emitter<PaneEvents>;
  /** The one that was used last is the last. */
  readonly #panes = new Map<string, Pane>();
  #count = 0;

  constructor(options: BrowserPaneManagerOptions) {
    this.#options = options;
    this.#events = new Emitter(options.report);
    options.shell.on('pane-opened', (page, opener) => this.#adoptPopup(page, opener));
    options.shell.on('pane-sending', this.#gate.take);
    // Full screen, a passkey, a sign-in, another program: a list of what pages open would never be whole.
    options.shell.on('writer-interrupted', (page) =>
      this.byLastUse()
        .find((pane) => pane.mayTakeKeys)
        ?.focus.keepWriter(page),
    );
  }

  get hasDisplay(): boolean {
    return this.#options.shell.hasDisplay;
  }

  on<E extends keyof PaneEvents>(event: E, listener: (...args: PaneEvents[E]) => void) {
    return this.#events.on(event, listener);
  }

  panesOf(owner: PaneOwner, server?: string): BrowserPanes {
    return createSessionPanes(this, owner, server);
  }

  /** An agent's window that comes to the front takes the keys: who is writing in another one finishes first. */
  writingPause = (): Promise<void> =>
    writingPause(this.#options.shell.focused() ?? this.byLastUse().find(({ focus }) => focus.isUsers)?.window);
  listInstances = (): BrowserInstanceInfo[] => [...this.#panes.values()].map(({ info }) => info);
  /**
   * A reversed copy, so panes may be dropped while a caller goes through it. With A, B and C
   * opened in turn and then A used, it gives A, C, B.
   */
  byLastUse = (): Pane[] => [...this.#panes.values()].toReversed();

  noteUse(pane: Pane): void {
    // Setting a key that a map already holds leaves it in its old place, so it is deleted first. A
    // pane that was dropped meanwhile gives false here and is not put back.
    if (this.#panes.delete(pane.info.id)) this.#panes.set(pane.info.id, pane);
  }

  /** Answers when the window is there, or with the reason why the browser could not open it. */
  async createInstance(options: NewPane = {}): Promise<string> {
    // A window that is already there is returned as it stands; `show` and the other options change
    // nothing about it.
    const known = this.#panes.get(options.id ?? '');
    if (known) return known.info.id;
    const pane = this.open(options);
    await pane.setShown(options.show ?? false);
    return pane.info.id;
  }

  /**
   * Returns the pane at once, while the window may still be loading; a later failure takes the
   * pane out again.
   */
  open({ id = this.#nextId(), show = false, workspaceId = null, startedFor, server }: NewPane): Pane {
    const { shell, pageOrigin, report, guests } = this.#options;
    // Only a hidden window that is started for a session goes without the start page, and so
    // without the toolbar bridge.
    const hasStartPage = show || !startedFor;
    const query = new URLSearchParams({ instanceId: id, language: i18n.language ?? 'en' });
    // Assigned in `onCreated`, which has to run before `shell.open` returns, since the lines after
    // that call use the page.
    let page!: Page;
    // Windows of one server share a profile, named by the first 16 hex digits of the hash, and go
    // through that server's gate. Local windows share the profile `pane` and get no gate.
    const opened = shell.open({
      url: hasStartPage ? `${pageOrigin}/browser-start.html?${query}` : 'about:blank',
      bounds: SIZE,
      minimised: !show && this.hasDisplay,
      profile: server === undefined ? 'pane' : `pane-${hash('sha256', server).slice(0, 16)}`,
      gate: server === undefined ? undefined : () => guests.gateOf(server),
      bridge: hasStartPage ? () => TOOLBAR_BRIDGE : undefined,
      onCreated: (created) => (page = created),
    });
    if (hasStartPage) serveToolbar(page, id, this);
    // The handler can't run before this method has returned, so the pane is registered by then and
    // `destroyInstance` finds it.
    opened.catch((error: unknown) => {
      report(error);
      this.destroyInstance(id);
    });
    return this.#add(page, opened, { ...FRESH, id, isVisible: show, workspaceId }, { server, startedFor });
  }

  /** Without a chat it is the user who acts. */
  page(id: string, isRemote = false, chat?: Chat): PageOperations {
    return routePageOperations(async (name, args) => {
      // Looked up anew for each operation, so one that comes after the window has closed is
      // rejected instead of reaching an old pane.
      const pane = this.#get(id);
      // The pane's own server decides here, not `isRemote`: a window that belongs to a server
      // stays under its rights whoever navigates.
      if (name === 'navigate' && pane.server !== undefined) {
        await this.#options.guests.assertMayOpen(pane.server, String(args[0]));
      }
      return pane.run(name, args, isRemote, chat);
    });
  }

  assertMayBrowse = (server: string): Promise<void> => this.#options.guests.assertMayBrowse(server);

  chatOf({ sessionId, workspaceId }: PaneOwner, server: string | undefined): Chat {
    // JSON keeps the parts apart and writes undefined as null: session `s1` without workspace or
    // server gives `["s1",null,null]`.
    const key = chatKey(sessionId, workspaceId, server);
    // An older server tells no mode, and puts no question that could be answered.
    const modeOf = () => (server === undefined ? getPermissionMode(sessionId) : this.remoteModes.get(key));
    const known = this.#chats.get(key);
    if (known) return known;
    // The mode is read at each call, not kept, so a chat that is already known follows a later
    // change.
    const chat = new Chat(() => ['safe', 'ask'].includes(modeOf() ?? ''));
    this.#chats.set(key, chat);
    // Reached only when the chat is new, so a session is not subscribed again for the same key.
    // Modes of remote chats are read from `remoteModes` instead.
    if (server === undefined) subscribeModeChanges(sessionId, () => this.#gate.modeChanged(chat));
    return chat;
  }

  async focus(id: string): Promise<void> {
    await this.#panes.get(id)?.setShown(true);
  }

  async hide(id: string): Promise<void> {
    await this.#panes.get(id)?.setShown(false);
  }

  /**
   * Rejects for an unknown id, as `stop` does, whereas `focus` and `hide` pass over it.
   */
  async reload(id: string): Promise<void> {
    await this.#get(id).window.reload();
  }

  async stop(id: string): Promise<void> {
    await this.#get(id).window.cdp('Page.stopLoading');
  }

  setMenuOpen(id: string, isOpen: boolean): void {
    this.#panes.get(id)?.setMenuOpen(isOpen);
  }

  destroyInstance(id: string): void {
    const pane = this.#panes.get(id);
    if (!pane) return;
    // Dropped before it is destroyed: the `closed` event that may follow finds the pane gone, and
    // `removed` is sent once.
    this.#drop(pane);
    pane.window.destroy();
  }

  launchFromStartPage(pageId: number | undefined, { route, token }: BrowserLaunchRequest): BrowserLaunchResult {
    const pane = this.byLastUse().find(({ window }) => window.id === pageId);
    if (!pane) return { ok: false, handled: false, reason: 'instance_not_found' };
    if (!route.trim()) return { ok: false, handled: false, reason: 'missing_route' };
    // Only the latest launch is remembered, by its token or else by its route. The same one twice
    // in a row opens nothing more, but A, B, A without tokens leads to a route three times.
    if (pane.lastLaunch === (token ?? route)) return { ok: true, handled: false, reason: 'duplicate' };
    pane.lastLaunch = token ?? route;
    // The claim travels in the route, and `give` finds the window by it later. A route `new`
    // becomes `new?browser=…`, and `new?a=1` becomes `new?a=1&browser=…`.
    const claim = `${route.includes('?') ? '&' : '?'}browser=${pane.claim}`;
    this.#options.openRoute(route.trim() + claim, pane.info.workspaceId ?? null);
    return { ok: true, handled: true };
  }

  /** To the chat of a job that was begun on the window's start page. */
  async give(claim: string, { sessionId, workspaceId }: PaneOwner): Promise<string> {
    const pane = this.byLastUse().find((one) => one.claim === claim);
    if (!pane) throw new Error('The browser window is closed');
    // The session becomes the owner only here; until then the window has no tie to the job.
    pane.startedFor = sessionId;
    pane.update({ workspaceId, ownerSessionId: sessionId });
    return pane.info.id;
  }

  #paneOf(page: Page): Pane | undefined {
    return this.byLastUse().find(({ window }) => window === page);
  }

  #get(id: string): Pane {
    const pane = this.#panes.get(id);
    if (!pane) throw new Error(`Browser instance not found: ${id}`);
    return pane;
  }

  #nextId(): string {
    const id = `browser-${++this.#count}`;
    // Callers of `open` may bring ids of their own. If one has taken `browser-1`, the first count
    // is skipped and `browser-2` is given.
    return this.#panes.has(id) ? this.#nextId() : id;
  }

  #add(page: Page, opened: Promise<unknown>, info: BrowserInstanceInfo, origin: Pick<Pane, 'server' | 'startedFor'>) {
    const pane = new Pane(page, opened, info, {
      ...origin,
      gate: this.#gate,
      hasDisplay: this.hasDisplay,
      pageOrigin: this.#options.pageOrigin,
      openLink: this.#options.openLink,
      findUsersWindow: () => (this.hasDisplay ? this.#options.shell.focused() : null),
      onChange: (changed) => {
        // A pane that is not registered yet, or was dropped, is kept quiet, so listeners hear no
        // `changed` from it after its `removed`.
        if (this.#panes.get(info.id) === changed) this.#events.emit('changed', changed.info);
      },
      onInteracted: () => this.#events.emit('interacted', info.id),
    });
    // Registered before the event is sent, so a listener that asks for the list finds the new
    // window in it.
    this.#panes.set(info.id, pane);
    page.on('closed', () => this.#drop(pane));
    this.#events.emit('changed', info);
    return pane;
  }

  #drop(pane: Pane): void {
    const { id } = pane.info;
    // Compares the pane and not just the id: a second call does nothing, and an old pane that
    // closes late can't remove a newer one with its id.
    if (this.#panes.get(id) !== pane) return;
    this.#panes.delete(id);
    this.#events.emit('removed', id);
  }

  /** A popup belongs to whom its opener belongs, and the agent's next command goes to it. */
  #adoptPopup(page: Page, opener: Page | undefined): void {
    const source = this.byLastUse().find(({ window }) => window === opener);
    const { info: parent = FRESH, server, startedFor, isUsers = false } = source ?? {};
    const { boundSessionId, ownerType, ownerSessionId, agentControlActive, workspaceId } = parent;
    // Only ownership, agent control and workspace pass on; address, title and the rest begin as in
    // a fresh window.
    const inherited = { boundSessionId, ownerType, ownerSessionId, agentControlActive, workspaceId };
    // The window exists already, so the promise for its opening is a settled one. Being added last
    // also makes it the one used last.
    const pane = this.#add(
      page,
      Promise.resolve(),
      { ...FRESH, ...inherited, id: this.#nextId(), isVisible: true },
      { server, startedFor },
    );
    pane.isUsers = isUsers;
    // A popup of a hidden window is hidden too. Without a known opener it stays visible, although
    // `FRESH` itself says it is not.
    if (parent !== FRESH && !parent.isVisible) void pane.setShown(false);
    if (opener) this.#gate.inherit(page, opener);
    source?.focus.keepUsersWindow();
  }
}
