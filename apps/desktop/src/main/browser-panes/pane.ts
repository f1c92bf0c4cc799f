import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { callPageOperation } from '@velto/server-core/sessions/browser/types';
import { isAppAddress } from '@velto/server-core/transport/window-origin';
import type { PageOperations } from '@velto/session-tools-core/browser-pane-fns';
import { looksLikeRiskyAction } from '@velto/session-tools-core/browser/guards';
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import { TimeLimitError, withinLimit } from '@velto/shared/utils/within-limit';
import { TOOLBAR_CHANNELS } from '../../shared/browser-toolbar.ts';
import type { Page, PageDialog } from '../shell/types.ts';
import { actOf } from './acts.ts';
import { assertMayOpen, assertMayRead, resolveAddress } from './addresses.ts';
import type { DrivenPane } from './driven-pane.ts';
import { freePage } from './free-page.ts';
import type { PaneDriver } from './pane-driver.ts';
import { PaneFocus } from './pane-focus.ts';
import { PaneLogs } from './pane-logs.ts';
import type { InputType, PageLook } from './pane-world.ts';
import type { Chat } from './sending/chat.ts';
import type { SendGate } from './sending/send-gate.ts';
import { NAVIGATION_LIMIT_MS, waitLimit } from './time-limit.ts';

interface PaneSetting {
  /** The session that the window is opened for. */
  startedFor?: string;
  /** The address of the remote server that the window is for. */
  server?: string;
  gate: SendGate;
  hasDisplay: boolean;
  /** Where our own pages come from. */
  pageOrigin: string;
  onChange(pane: Pane): void;
  onInteracted(pane: Pane): void;
  openLink(link: string): void;
  /** The window of the application that the user is in. */
  findUsersWindow(): Page | null;
}

type Operation = keyof PageOperations;

const OPERATION_LIMIT_MS = 15_000;
const WINDOW_CHECK_MS = 1000;
/** A link brings a window to the front, and a page must not keep it there. */
const LINK_PAUSE_MS = 2000;
/** In which the system brings a window to the front; faster than anybody turns to another one. */
const FRONT_MS = 200;
/** In which somebody who writes notices that another window has come. */
const REACTION_MS = 1000;
const HEARING_MS = 200;
const LEAVING: Operation[] = ['navigate', 'goBack', 'goForward'];
const WAITING: Operation[] = ['waitFor', 'getDownloads'];
/** The start page can begin chats, so an agent only looks at it. */
const LOOKING = /^(get|screenshot|detect|waitFor|windowResize)/;

function limitOf(name: Operation, args: unknown[]): number {
  if (LEAVING.includes(name)) return NAVIGATION_LIMIT_MS + 5000;
  const { timeoutMs, waitFor } = (args.at(-1) ?? {}) as { timeoutMs?: number; waitFor?: string };
  return OPERATION_LIMIT_MS + (waitFor || WAITING.includes(name) ? waitLimit(timeoutMs) : 0);
}

/** One browser window: its public state, and the operations on its page. */
export class Pane implements DrivenPane {
  readonly window: Page;
  readonly hasDisplay: boolean;
  readonly logs = new PaneLogs();
  readonly focus: PaneFocus;
  info: BrowserInstanceInfo;
  lastAction: DrivenPane['lastAction'];
  lastLaunch: string | undefined;
  /** What a job that is begun on its start page names it by: no page can guess that, and so claim a user's window. */
  readonly claim: string = randomUUID();
  /** The session that the window was opened for, or whose job was begun in it. */
  startedFor: string | undefined;
  readonly isOpenedByUser: boolean;
  /** The user has done something in it since the last command of an agent. */
  isUsers = false;
  readonly #setting: PaneSetting;
  readonly #opened: Promise<unknown>;
  #driver: Promise<PaneDriver> | undefined;
  /** Left to the user, who may never have answered it. */
  #openDialog: PageDialog | undefined;
  refusedQuestion: string | undefined;
  readonly #closed = Promise.withResolvers<never>();
  #running = 0;
  #ranAt = -Infinity;
  #shownOrHiddenAt = Date.now();
  #lastLinkAt = 0;
  /** A script that an agent has left in the page goes on when the agent has let go. */
  #wasAgentLast = false;
  /** A key that follows a link or presses a button ends in a click. */
  #isWriting = false;
  #isMenuOpen = false;

  constructor(window: Page, opened: Promise<unknown>, info: BrowserInstanceInfo, setting: PaneSetting) {
    this.window = window;
    this.info = info;
    this.hasDisplay = setting.hasDisplay;
    this.#setting = setting;
    this.startedFor = setting.startedFor;
    this.isOpenedByUser = setting.startedFor === undefined;
    this.focus = new PaneFocus(setting.findUsersWindow);
    this.#opened = opened;
    window.on('download', (download) => this.logs.addDownload(download));
    // Over the page of a failed load the browser asks for the name and password that a site wants.
    for (const event of ['dialog-opening', 'dialog-closed', 'load-failed'] as const) {
      window.on(event, () => this.focus.keepUsersWindow());
    }
    window.on('dialog', (dialog) => this.#answerDialog(dialog));
    // A command's own presses are no user's. In an invisible browser nobody presses anything.
    window.on('pressed', () => {
      if (!this.hasDisplay || this.#hasJustRun) return;
      this.isUsers = true;
      setting.gate.noteUsersPress(window);
    });
    window.on('opened', (isByPage) => {
      const isUsers = !this.#isDriven && (!isByPage || setting.gate.isUsers(window));
      setting.gate.noteOpened(window, isUsers);
    });
    window.on('closed', () => {
      setting.gate.forget(window);
      this.#closed.reject(new Error('The window is closed'));
    });
    this.#closed.promise.catch(() => {});
    window.on('dialog-closed', () => (this.#openDialog = undefined));
    window.on('loading', (isLoading) => this.update({ isLoading }));
    window.on('navigated', () => {
      // The browser's own address bar tells of no press.
      if (this.info.isVisible && !this.#isDriven && !this.#hasJustRun && !this.#showsStartPage) this.isUsers = true;
      void this.#readHistory();
    });
    // A page that has only just arrived refuses to tell its history.
    window.on('loaded', () => void this.#readHistory().then(() => this.#tellStartPage()));
    window.on('crashed', () => this.logs.addConsole('error', 'The page crashed and is loaded again.'));
    if (this.hasDisplay) {
      const timer = setInterval(() => void this.#checkWindow(), WINDOW_CHECK_MS).unref();
      window.on('closed', () => clearInterval(timer));
    }
    // The first operation tries again, and tells its failure.
    this.#attached().catch(() => {});
  }

  get server(): string | undefined {
    return this.#setting.server;
  }

  get #showsStartPage(): boolean {
    return URL.parse(this.window.url())?.origin === this.#setting.pageOrigin;
  }

  get #isDriven(): boolean {
    return this.info.agentControlActive || this.#running > 0;
  }

  get #hasJustRun(): boolean {
    return this.#running > 0 || Date.now() - this.#ranAt < REACTION_MS;
  }

  get mayTakeKeys(): boolean {
    return this.#running > 0 || this.focus.hasActed;
  }

  update(changes: Partial<BrowserInstanceInfo>): void {
    const before = this.info;
    if (Object.entries(changes).every(([field, value]) => Reflect.get(before, field) === value)) return;
    this.info = { ...before, ...changes };
    const { agentControlActive, isVisible } = this.info;
    if (agentControlActive !== before.agentControlActive) {
      this.#driver?.then(({ world }) => world.call('showFrame', agentControlActive)).catch(() => {});
    }
    if (isVisible !== before.isVisible) this.#keepPainting();
    if (before.isVisible && !isVisible) this.setMenuOpen(false, 'window-hidden');
    this.#tellStartPage();
    this.#setting.onChange(this);
  }

  readonly onLook = ({ title, ...look }: PageLook): void =>
    this.update({ ...look, title: title || (this.window.url() === 'about:blank' ? 'New Tab' : '') });

  readonly onFocus = (): void => {
    if (this.#running === 0) this.#allowFileDialogs(true);
    if (this.info.isVisible) this.#setting.onInteracted(this);
  };

  readonly onScriptPress = (label: string): void => {
    if (looksLikeRiskyAction(label)) this.#setting.gate.noteRiskyPress(this.window);
  };

  readonly onPrint = (): void => this.focus.keepUsersWindow();

  readonly onInput = (type: InputType): void => {
    this.#wasAgentLast = this.#isDriven;
    this.#isWriting = type === 'keydown';
    this.isUsers ||= this.#running === 0;
    if (this.focus.noteInput(type, this.#running > 0)) this.#allowFileDialogs(true);
  };

  /** Only for the user: through a link an agent could act in the application past its permissions. */
  readonly onLink = (link: string): void => {
    if (this.#isDriven || this.#wasAgentLast) {
      return this.logs.addConsole('warn', `Only the user opens links of the application: ${link}`);
    }
    // The rest of the sentence would go on in the application, and its Enter would send what the link has written
    // there.
    if (this.#isWriting) return this.logs.addConsole('warn', `Only a click opens links of the application: ${link}`);
    if (Date.now() - this.#lastLinkAt < LINK_PAUSE_MS) return;
    this.#lastLinkAt = Date.now();
    this.#setting.openLink(link);
  };

  /** The start page fills its window, so its menu needs no room made for it. */
  setMenuOpen(isOpen: boolean, reason = 'renderer-close'): void {
    if (this.#isMenuOpen && !isOpen) this.window.send(TOOLBAR_CHANNELS.FORCE_CLOSE_MENU, { reason });
    this.#isMenuOpen = isOpen;
  }

  async setShown(isVisible: boolean): Promise<void> {
    await this.#opened;
    this.#shownOrHiddenAt = Date.now();
    if (isVisible) {
      this.window.focus();
      this.focus.noteRaised();
    }
    // An invisible browser takes seconds for each picture of a minimised window.
    else if (this.hasDisplay) this.window.minimise();
    this.update({ isVisible });
  }

  async isInFront(): Promise<boolean> {
    const { world } = await this.#attached();
    return this.focus.isReal(this.info.isVisible && (await world.call('hasFocus')) === true);
  }

  freeForm(): void {
    this.#driver?.then(({ world }) => world.call('freeForm')).catch(() => {});
  }

  /** Completes when what the page has told before has arrived, unless it is busy. */
  async hear(): Promise<void> {
    const heard = this.#attached().then(({ world }) => world.call('hasFocus'));
    await withinLimit(HEARING_MS, 'The page is busy', heard).catch(() => {});
  }

  /** For an agent: what the user is just writing elsewhere must not go on in this page, which can send it anywhere. */
  async comeForward({ isNew = false } = {}): Promise<void> {
    const isInFront = this.info.isVisible && !isNew && (await this.isInFront());
    if (isInFront || !this.hasDisplay) return this.setShown(true);
    await this.#opened;
    const ignoreInput = (ignore: boolean) => this.window.cdp('Input.setIgnoreInputEvents', { ignore }).catch(() => {});
    await ignoreInput(true);
    await this.setShown(true);
    await delay(FRONT_MS);
    // Together with the keys the page has missed that it has the focus. Told later, it would come back before a user
    // who has turned away from it; and between these three no key gets in.
    void ignoreInput(false);
    this.window.focus();
    await ignoreInput(true);
    await delay(REACTION_MS);
    await ignoreInput(false);
  }

  /** Without a chat it is the user who acts. */
  async run(name: Operation, args: unknown[], isRemote: boolean, chat?: Chat): Promise<unknown> {
    const { gate } = this.#setting;
    const limit = limitOf(name, args);
    this.#running++;
    this.#allowFileDialogs(false);
    this.#wasAgentLast = true;
    if (this.#openDialog) this.#answerDialog(this.#openDialog);
    this.refusedQuestion = undefined;
    let succeeded = false;
    const act = actOf(name, args);
    try {
      if (chat) await gate.begin(this.window, chat, act);
      else gate.noteUsersPress(this.window);
      // What was pressed before has nothing to do with where the agent goes now.
      if (chat && LEAVING.includes(name)) chat.act.isRisky = chat.act.isScript = false;
      const complaint = `The page did not answer within ${Math.round(limit / 1000)}s (${name}).`;
      const result = await this.#withinLimit(limit, complaint, this.#perform(name, args, isRemote));
      succeeded = true;
      return result;
    } catch (error) {
      if (this.window.isDestroyed())
        throw new Error(`Browser window was closed (instance: ${this.info.id})`, { cause: error });
      if (error instanceof TimeLimitError) await this.#freePage();
      throw error;
    } finally {
      if (act) gate.end(this.window);
      this.#ranAt = Date.now();
      this.#running--;
      // The page may still be telling of the command's own presses.
      void this.hear().then(() => (this.isUsers = chat === undefined));
      this.focus.noteAct();
      if (/^(click|fill|select)/.test(name)) this.lastAction = { name, succeeded };
    }
  }

  /** The time in which the page waits for the user's answer doesn't count. */
  async #withinLimit(limit: number, complaint: string, work: Promise<unknown>): Promise<unknown> {
    for (;;) {
      try {
        return await withinLimit(limit, complaint, Promise.race([work, this.#closed.promise]));
      } catch (error) {
        if (!(error instanceof TimeLimitError) || !this.#setting.gate.isWaiting(this.window)) throw error;
      }
    }
  }

  async #perform(name: Operation, args: unknown[], isRemote: boolean): Promise<unknown> {
    const reach = { workspaceId: this.info.workspaceId ?? null, isRemote };
    const { page, operations } = await this.#attached();
    if (name === 'navigate') {
      const address = resolveAddress(String(args[0]));
      await assertMayOpen(address, reach);
      return operations.navigate(address);
    }
    if (!LEAVING.includes(name)) {
      await assertMayRead(
        page.frames().map((frame) => frame.url()),
        reach,
      );
      // The server takes a token from every page of that name, whoever serves it.
      if (isAppAddress(this.window.url()) && !LOOKING.test(name))
        throw new Error('No web page is open. Use "navigate" first.');
    }
    return callPageOperation(operations, name, args);
  }

  /** After the browser was started again, the window has a new page. */
  async #attached(): Promise<PaneDriver> {
    const known = this.#driver;
    const driver = await known?.catch(() => undefined);
    if (driver?.page.browser().connected && !driver.page.isClosed()) return driver;
    if (!this.#driver || this.#driver === known) this.#driver = this.#attach();
    return this.#driver;
  }

  async #attach(): Promise<PaneDriver> {
    const [{ attachDriver }] = await Promise.all([import('./pane-driver.ts'), this.#opened]);
    this.#keepPainting();
    const driver = await attachDriver(this);
    void driver.world.call('showFrame', this.info.agentControlActive);
    void this.#readHistory();
    return driver;
  }

  async #freePage(): Promise<void> {
    const driver = await withinLimit(1000, 'No driver', Promise.resolve(this.#driver)).catch(() => undefined);
    const frames = driver?.frameSessions() ?? [];
    const isKept = await freePage((method, params) => this.window.cdp(method, params), frames);
    if (!isKept) this.logs.addConsole('error', 'The page kept hanging and was closed.');
  }

  /** Only for the user: the system's dialog takes the keys, and who writes elsewhere would choose a file for the page. */
  #allowFileDialogs(areAllowed: boolean): void {
    this.window.cdp('Page.setInterceptFileChooserDialog', { enabled: !areAllowed, cancel: true }).catch(() => {});
  }

  /** A minimised page gets no animation frames, unless it believes that it has the focus. */
  #keepPainting(): void {
    const enabled = !this.hasDisplay || !this.info.isVisible;
    this.window.cdp('Emulation.setFocusEmulationEnabled', { enabled }).catch(() => {});
  }

  /** Nothing tells when the user minimises a window or brings it back. */
  async #checkWindow(): Promise<void> {
    const found = await this.window.cdp('Browser.getWindowForTarget').catch(() => undefined);
    if (!found || Date.now() - this.#shownOrHiddenAt < 2 * WINDOW_CHECK_MS) return;
    this.update({ isVisible: (found as { bounds: { windowState: string } }).bounds.windowState !== 'minimized' });
  }

  async #readHistory(): Promise<void> {
    this.update({ url: this.#showsStartPage ? 'about:blank' : this.window.url() });
    const history = await this.window.cdp('Page.getNavigationHistory').catch(() => undefined);
    if (!history) return;
    const { currentIndex, entries } = history as { currentIndex: number; entries: unknown[] };
    this.update({ canGoBack: currentIndex > 0, canGoForward: currentIndex < entries.length - 1 });
  }

  /**
   * An open dialog stops every operation on the page. One that the user brought about is the user's until a command
   * comes.
   */
  #answerDialog(dialog: PageDialog): void {
    // "Really delete?", asked after a press that the user has allowed, is theirs to answer.
    if (dialog.type === 'confirm' && this.#running > 0 && this.#setting.gate.isActAllowed(this.window))
      return this.#setting.gate.holdDialog(this.window, dialog);
    const isLeftOpen = this.hasDisplay && !this.#isDriven;
    this.#openDialog = isLeftOpen ? dialog : undefined;
    if (isLeftOpen) return;
    const { type, message, answer } = dialog;
    this.logs.addConsole('warn', `${type} dialog (${type === 'alert' ? 'accepted' : 'dismissed'}): ${message}`);
    answer(type === 'alert');
    if (type !== 'alert') this.refusedQuestion = message;
    // The dialog has brought it to the front, and what the user types in another program would go on in this page.
    if (this.hasDisplay && !this.info.isVisible) this.window.minimise();
  }

  #tellStartPage(): void {
    if (!this.#showsStartPage) return;
    const { url, title, isLoading, canGoBack, canGoForward, themeColor } = this.info;
    this.window.send(TOOLBAR_CHANNELS.STATE_UPDATE, { url, title, isLoading, canGoBack, canGoForward, themeColor });
    this.window.send(TOOLBAR_CHANNELS.THEME_COLOR, themeColor);
  }
}
