/*
 * Runs the application's windows as pages of Chromium browsers, one browser for each page profile,
 * and answers the shell's calls for dialogs, notifications, links, proxy rules and quitting.
 * open() creates a page and hands it to the BrowserHost of its profile, which #host() builds at
 * first use and then keeps. Pages report back through the one #context they share, and listeners
 * hear about it through #events. What needs a page of the application itself, such as a dialog,
 * finds one through #parent(). quit() runs its steps once, in a fixed order, and finishes with the
 * exit callback.
 */
import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { BrowserSettings } from '../claim.ts';
import { Emitter } from '../emitter.ts';
import type { InstanceLock } from '../instance-lock.ts';
import type { PageServer } from '../page-server.ts';
import { KeepAwake } from '../system/keep-awake.ts';
import { type Launcher, registerLinkScheme } from '../system/link-scheme.ts';
import { notifyWithSystem } from '../system/notify.ts';
import { openWithSystem, showInFolder } from '../system/open.ts';
import type {
  MessageBoxSpec,
  OpenDialogResult,
  OpenDialogSpec,
  OpenPageOptions,
  Page,
  PageProfile,
  ProxyRules,
  Shell,
  ShellEvents,
} from '../types.ts';
import { browserFlags, startAddress } from './browser-flags.ts';
import { BrowserHost } from './browser-host.ts';
import type { EarlyBrowser } from './browser-process.ts';
import { ChromiumPage, type PageContext } from './chromium-page.ts';
import { askForPaths, askWithBox } from './dialogs.ts';
import { DrawingProcess } from './drawing-process.ts';
import { allowDictation, notifyFromPage, wakeFromPage } from './page-services.ts';
import { preparePreferences } from './profile-preferences.ts';
import type { ServeImage } from './request-guard.ts';

export interface ChromiumShellOptions extends BrowserSettings {
  /** Holds the browser's profiles. */
  folder: string;
  /** The first window shows it until its own page loads. */
  startUrl: string;
  servedAt: PageServer['servedAt'];
  /** Completes when a browser asks for this address. */
  nextRequest: PageServer['nextRequest'];
  /**
   * Besides shaping the browser's flags, false rules out the system's folder chooser and
   * notifications shown by a page. hasDisplay reports this value.
   */
  visible: boolean;
  /** Where an invisible browser saves downloads, if not in the user's folder for them. */
  downloadDir?: string;
  launcher: Launcher;
  lock: InstanceLock;
  /** Ends the process, after everything else has ended. */
  exit(): void;
  log(level: 'info' | 'warn' | 'error', message: string, ...values: unknown[]): void;
}

export class ChromiumShell implements Shell {
  readonly #options: ChromiumShellOptions;
  readonly #events: Emitter<ShellEvents>;
  /**
   * In order of creation, which #parent() relies on when it falls back to the first page. A page
   * is in here before its browser has opened it, so code that needs a live page has to check
   * hasTarget.
   */
  readonly #pages: ChromiumPage[] = [];
  readonly #hosts = new Map<PageProfile, BrowserHost>();
  /**
   * The entry has to exist before #host() first runs for the profile, since the host looks its
   * gate up once. `address` stays undefined until prepareProfile has awaited open().
   */
  readonly #gates = new Map<PageProfile, { open: () => Promise<string>; address?: string }>();
  readonly #imageSchemes = new Map<string, ServeImage>();
  readonly #context: PageContext;
  readonly #keepAwake: KeepAwake;
  #proxy: ProxyRules | null;
  #dark = false;
  #lastId = 0;
  #quitting: Promise<void> | null = null;
  #wantsAwake = false;
  #releaseWake: (() => void) | null = null;
  #relaunch = false;

  constructor(options: ChromiumShellOptions) {
    this.#options = options;
    this.#proxy = options.proxy ?? null;
    const report = (error: unknown) => options.log('error', '[shell]', error);
    this.#events = new Emitter(report);
    this.#keepAwake = new KeepAwake(() => void this.#wakeFromPage().catch(report));
    // Shared by all pages, popups included. The proxy and the hosts are reached through functions,
    // so a page gets the state at the time of its call, not that of its creation.
    this.#context = {
      imageSchemes: this.#imageSchemes,
      proxy: () => this.#proxy,
      startUrl: options.startUrl,
      visible: options.visible,
      drawing: new DrawingProcess((method) => this.#host('app').send(method)),
      report,
      onDark: (dark) => this.#setDark(dark),
      onClosed: (page) => this.#closed(page),
      onInterrupted: (page) => void this.#events.emit('writer-interrupted', page),
      closeTarget: (targetId) => this.#send('Target.closeTarget', { targetId }).catch(() => {}),
      openDevTools: async (targetId) => {
        // Goes to every browser through #send, because the caller passes only a target id and not
        // the profile it belongs to.
        const answer = (await this.#send('Target.openDevTools', { targetId })) as { targetId: string };
        return answer.targetId;
      },
      sendingsOf: ({ profile }) => this.#host(profile).sendings,
    };
  }

  /** The browser's window becomes that of the first page. */
  takeOver(browser: EarlyBrowser): void {
    this.#host('app').takeOver(browser);
  }

  async open(options: OpenPageOptions): Promise<Page> {
    const { profile, gate } = options;
    // The first gate given for a profile stays; a later one is ignored. This has to come before
    // #host(), which would otherwise build the browser without a gate and keep it that way.
    if (gate && !this.#gates.has(profile)) this.#gates.set(profile, { open: gate });
    const page = this.#createPage(options);
    options.onCreated?.(page);
    if (options.profile === 'app') allowDictation(page, options.url, this.#grant, this.#context.report);
    await this.#host(options.profile).open(page, options);
    return page;
  }

  get hasDisplay(): boolean {
    return this.#options.visible;
  }

  /**
   * A copy, so that a caller can go through it while pages close and #closed() shortens the list
   * itself.
   */
  pages = (): Page[] => [...this.#pages];
  /** A pane that has left its start page tells nothing any more, not even that it has lost the focus. */
  focused = (): Page | null => this.#pages.find((page) => page.profile === 'app' && page.isFocused) ?? null;

  messageBox(spec: MessageBoxSpec, parent?: Page): Promise<number> {
    return askWithBox(this.#parent(parent), spec);
  }

  openDialog(spec: OpenDialogSpec, parent?: Page): Promise<OpenDialogResult> {
    return askForPaths(this.#parent(parent), spec, this.#options.visible);
  }

  async openExternal(url: string): Promise<void> {
    const error = await openWithSystem(url);
    if (error) throw new Error(error);
  }

  openPath = (path: string): Promise<string> => openWithSystem(path);
  showItem = (path: string): Promise<void> => showInFolder(path);

  notify(title: string, body: string, onClick: () => void): void {
    // Tries the system first, then a page if the browser is visible, and at last only writes to
    // the log. It runs on its own: the caller gets no promise, and a failure goes to the report
    // function.
    const show = async () => {
      const page = this.#parent(undefined);
      const shown =
        (await notifyWithSystem(title, body, onClick)) ||
        (page && this.#options.visible && (await notifyFromPage(page, this.#grant, { title, body, onClick })));
      if (!shown) this.#options.log('info', `[shell] Notification: ${title}: ${body}`);
    };
    show().catch(this.#context.report);
  }

  /** No badge exists outside of an installed application. */
  setBadge(): void {}

  keepAwake(on: boolean): void {
    this.#wantsAwake = on;
    this.#keepAwake.set(on);
    if (!on) this.#releaseWake?.();
    this.#releaseWake = null;
  }

  darkMode = (): boolean => this.#dark;

  setProxy(rules: ProxyRules | null): void {
    // Nothing is sent to a running browser from here. The rules count from the next time that
    // flags are built or a page asks the context for its proxy.
    this.#proxy = rules;
  }

  registerScheme(name: string): Promise<void> {
    return registerLinkScheme(name, this.#options.launcher);
  }

  serveImages(scheme: string, serve: ServeImage): void {
    this.#imageSchemes.set(scheme, serve);
  }

  quit(): Promise<void> {
    // The promise is kept, so a second call, for instance from onGivenUp during a quit, waits for
    // the same ending and does not run the steps twice. It also serves as the sign that the shell
    // is ending, for secondInstance() and #closed().
    this.#quitting ??= this.#quit();
    return this.#quitting;
  }

  relaunch(): Promise<void> {
    // Only read near the end of #quit(), so a relaunch still takes effect when a quit is already
    // under way but has not got that far.
    this.#relaunch = true;
    return this.quit();
  }

  on<E extends keyof ShellEvents>(event: E, listener: (...args: ShellEvents[E]) => void | Promise<void>) {
    return this.#events.on(event, listener);
  }

  /** Another start of the application hands its arguments over. Not taken when it has to wait for our end. */
  secondInstance(argv: string[]): boolean {
    if (!this.#quitting) this.#events.emit('second-instance', argv);
    return !this.#quitting;
  }

  #createPage(options: OpenPageOptions): ChromiumPage {
    const page = new ChromiumPage(++this.#lastId, options, this.#context);
    this.#pages.push(page);
    return page;
  }

  async #quit(): Promise<void> {
    for (const host of this.#hosts.values()) host.letGo();
    // Has to happen while the browsers can still answer, and before the listeners of 'before-quit'
    // run, so that they find the bounds up to date.
    await Promise.all(this.#pages.map((page) => page.refreshBounds()));
    // Waits for what the listeners return. Their work may need the pages, so the browsers close
    // only afterwards.
    await Promise.all(this.#events.emit('before-quit'));
    await Promise.all([...this.#hosts.values()].map((host) => host.close()));
    this.#keepAwake.set(false);
    // Comes after the browsers have closed and before #startAgain(): the new process needs the
    // lock, and would otherwise meet one that is still held by this process.
    this.#options.lock.release();
    if (this.#relaunch) this.#startAgain();
    this.#options.exit();
  }

  #startAgain(): void {
    const [program, ...args] = this.#options.launcher.command;
    // Detached, without shared streams and unreferenced, so that the new process neither ends with
    // this one nor keeps it from ending.
    spawn(program!, args, { detached: true, stdio: 'ignore' }).unref();
  }

  #host(profile: PageProfile): BrowserHost {
    const known = this.#hosts.get(profile);
    if (known) return known;
    const { executable, folder, visible, debugPort, servedAt, nextRequest } = this.#options;
    // The same address goes into the flags and into nextRequest(), so the wait for the start ends
    // when the browser asks for exactly the page it was told to show.
    const startUrl = startAddress(this.#options.startUrl, profile);
    const profileDir = join(folder, profile);
    const gate = this.#gates.get(profile);
    const downloads = this.#options.downloadDir ?? join(homedir(), 'Downloads');
    const host = new BrowserHost({
      executable,
      visible,
      hasOwnWindows: profile === 'app',
      whenStarted: () => nextRequest(startUrl),
      // A function, not a finished list: the proxy and the gate's address are read at each call,
      // so a browser that is started again gets the current ones. The gate's address is there only
      // once prepareProfile has stored it.
      flags: (firstWindow, withoutWindow) =>
        browserFlags({
          profile,
          firstWindow,
          withoutWindow,
          startUrl,
          servedAt,
          profileDir,
          visible,
          asRoot: process.getuid?.() === 0,
          debugPort,
          // By itself the browser goes straight to this machine, where the application's pages and server are.
          proxy: this.#proxy,
          gate: gate?.address,
        }),
      prepareProfile: async () => {
        if (profile === 'app') preparePreferences(profileDir);
        if (gate) gate.address = await gate.open();
      },
      createPopup: () => this.#createPage({ url: 'about:blank', bounds: { width: 800, height: 600 }, profile }),
      onPopup: (page, opener) => this.#events.emit('pane-opened', page, opener),
      // When emit returns an empty list, no listener will decide about the sending, so it is
      // allowed here and does not wait for an answer forever.
      onSending: (sending) => {
        if (this.#events.emit('pane-sending', sending).length === 0) sending.answer(true);
      },
      isForOthers: gate !== undefined,
      downloadDir: gate ? join(downloads, `Velto ${profile}`) : downloads,
      report: this.#context.report,
      // Without this browser there are no windows left to work with, so the whole application ends
      // in the usual order.
      onGivenUp: () => {
        this.#options.log('error', 'The browser that shows the windows ended again and again.');
        void this.quit();
      },
    });
    // Stored without any await since the lookup above, so two calls for one profile can't build
    // two hosts.
    this.#hosts.set(profile, host);
    return host;
  }

  async #send(method: string, params: object): Promise<unknown> {
    // Target ids are unique over both browsers, so the one that knows the target answers.
    return await Promise.any([...this.#hosts.values()].map((host) => host.send(method, params)));
  }

  /** One right at a time: `Browser.grantPermissions` would refuse all that it does not name. */
  readonly #grant = (origin: string, name: string): Promise<unknown> =>
    this.#host('app').send('Browser.setPermission', { origin, permission: { name }, setting: 'granted' });

  /**
   * Asking the page takes time, and keepAwake(false) may come meanwhile. So #wantsAwake is read
   * after the wait: if it is false by then, the release that has just arrived is called at once.
   */
  async #wakeFromPage(): Promise<void> {
    const page = this.#parent(undefined);
    const release = page && (await wakeFromPage(page, this.#grant));
    if (!release) this.#options.log('info', '[shell] This system offers no way to keep the display awake');
    else if (this.#wantsAwake) this.#releaseWake = release;
    else release();
  }

  /** The page that a dialog belongs to; none while no page could show it. */
  #parent(wanted: Page | undefined): Page | undefined {
    // Panes of other profiles are left out even when they are the wanted page. The order is the
    // wanted page, then the focused one, then the oldest; with `undefined` as wanted, the first
    // search finds nothing.
    const shown = this.#pages.filter((page) => page.hasTarget && page.profile === 'app');
    return shown.find((page) => page === wanted) ?? shown.find((page) => page.isFocused) ?? shown[0];
  }

  #setDark(dark: boolean): void {
    // Several pages can report the same change, and only the first report is passed on. As #dark
    // begins as false, a first report of false emits nothing.
    if (dark === this.#dark) return;
    this.#dark = dark;
    this.#events.emit('dark', dark);
  }

  #closed(page: ChromiumPage): void {
    this.#pages.splice(this.#pages.indexOf(page), 1);
    this.#hosts.get(page.profile)?.closed(page);
    // Panes don't count: with one 'app' page and two panes, closing the 'app' page already emits
    // 'all-closed'. During a quit it stays silent, as the ending is already under way.
    if (!this.#quitting && this.#pages.every((other) => other.profile !== 'app')) this.#events.emit('all-closed');
  }
}
