import { setTimeout as delay } from 'node:timers/promises';
import { Emitter } from '../emitter.ts';
import type {
  Bounds,
  EditCommand,
  MessageHandler,
  OpenPageOptions,
  Page,
  PageEvents,
  PageState,
  ProxyRules,
} from '../types.ts';
import { BridgeScript } from './bridge-script.ts';
import type { Target, TargetListener } from './browser.ts';
import type { CdpEvent } from './cdp-connection.ts';
import type { DrawingProcess } from './drawing-process.ts';
import { EarlyLoad, isSamePage } from './early-load.ts';
import { PageLine, type PageNotice } from './page-line.ts';
import { PageNavigation } from './page-navigation.ts';
import { ProxyLogin } from './proxy-login.ts';
import { answerRequest, decideRequest, type PausedRequest, type ServeImage, watchRequests } from './request-guard.ts';
import type { SendingWatch } from './sending-watch.ts';
import { WindowPlacement } from './window-placement.ts';
import { zoomTarget } from './zoom.ts';

/** What all pages share. */
export interface PageContext {
  imageSchemes: ReadonlyMap<string, ServeImage>;
  proxy(): ProxyRules | null;
  /** Windows begin with it. */
  startUrl: string;
  /** Nobody sees the dialogs of an invisible browser, so they must be answered. */
  visible: boolean;
  drawing: DrawingProcess;
  report(error: unknown): void;
  onDark(dark: boolean): void;
  onClosed(page: ChromiumPage): void;
  onInterrupted(page: ChromiumPage): void;
  closeTarget(id: string): void;
  openDevTools(id: string): Promise<string>;
  /** None for our own pages. */
  sendingsOf(page: ChromiumPage): SendingWatch | undefined;
}

const CRASHES_PER_MINUTE = 3;

/**
 * The composer keeps a history of its own. It hears the browser's "undo", after which the browser itself has nothing to
 * redo and says nothing; the key reaches every field.
 */
const REDO_KEY = {
  key: 'Z',
  code: 'KeyZ',
  windowsVirtualKeyCode: 90,
  /** Shift with Command or Control. */
  modifiers: 8 + (process.platform === 'darwin' ? 4 : 2),
};

export class ChromiumPage implements Page {
  readonly id: number;
  readonly profile: OpenPageOptions['profile'];
  readonly #context: PageContext;
  readonly #events: Emitter<PageEvents>;
  readonly #line: PageLine;
  readonly #navigation: PageNavigation;
  readonly #placement: WindowPlacement;
  readonly #script: BridgeScript;
  readonly #hasBridge: boolean;
  #target: Target | null = null;
  #title: string | undefined;
  #zoom = 1;
  #focused = false;
  #destroyed = false;
  #devTools: string | null = null;
  #early: EarlyLoad | undefined;
  #crashes: number[] = [];
  /** To the browser's crash page, which would keep them. */
  #lostKeys = false;
  /** Addresses of windows that the shell opens through this page. */
  readonly #ownWindows = new Set<string>();

  constructor(id: number, options: OpenPageOptions, context: PageContext) {
    this.id = id;
    this.profile = options.profile;
    this.#context = context;
    this.#events = new Emitter(context.report);
    this.#line = new PageLine((notice) => this.#notice(notice), context.report);
    this.#placement = new WindowPlacement({ x: 0, y: 0, ...options.bounds }, options.maximised);
    this.#navigation = new PageNavigation(options, context.startUrl, this.#events);
    // A pane shows the pages of others: without a bridge of ours they get nothing of ours at all.
    this.#hasBridge = this.profile === 'app' || options.bridge !== undefined;
    this.#script = new BridgeScript(() => {
      // A pane's bridge is for the page that it began with, wherever the pane goes later.
      const origin = URL.parse(this.profile === 'app' ? this.url() : options.url)?.origin ?? '';
      return this.#line.script(origin, this.profile === 'app', options.bridge?.(id));
    });
  }

  /** Takes a target of the browser over, the first time and after every restart of the browser. */
  readonly adopt = (target: Target, begunWith?: string): TargetListener => {
    this.#target = target;
    const isEarly = begunWith !== undefined && isSamePage(begunWith, this.url());
    this.#early = isEarly ? new EarlyLoad(target, begunWith, this.#events) : undefined;
    this.#devTools = null;
    // Closed while its window was still opening.
    if (this.#destroyed) this.#context.closeTarget(target.id);
    target.send('Page.enable').catch(() => {});
    this.#placement.attach(target);
    if (this.#hasBridge) {
      this.#line.attach(target);
      this.#early?.correctAddress(this.url());
      this.#script.attach(target, isEarly);
    }
    if (this.profile === 'app') this.#line.takeKeysInFrames(target);
    const sendings = this.#context.sendingsOf(this)?.watchPage(target, this);
    const login = ProxyLogin.of(target, this.#context.proxy());
    if (this.profile === 'app') watchRequests(target, this.#context.imageSchemes.keys(), Boolean(login));
    else login?.watch();
    return {
      event: (event) => {
        sendings?.event(event);
        if (!login?.take(event)) this.#event(target, event);
      },
      detached: () => {
        sendings?.detached();
        this.#closed();
      },
    };
  };

  /** The browser is gone, the page is not: it waits for the next `adopt`. */
  abandon(): void {
    this.#target = null;
    this.#line.detach();
    this.#placement.detach();
    this.#events.emit('crashed');
  }

  get hasTarget(): boolean {
    return this.#target !== null;
  }

  get targetId(): string | undefined {
    return this.#target?.id;
  }

  hasFrame(id: string): boolean {
    return id === this.targetId || this.#navigation.hasFrame(id);
  }

  get isFocused(): boolean {
    return this.#focused;
  }

  openExpression(url: string, features: string): string {
    this.#ownWindows.add(url);
    return this.#line.openExpression(url, features);
  }

  url(): string {
    return this.#navigation.url;
  }

  async load(url: string): Promise<void> {
    const newOrigin = URL.parse(url)?.origin !== URL.parse(this.url())?.origin;
    this.#navigation.begin(url);
    if (newOrigin) await this.refreshBridge();
    else if (this.profile !== 'app') await this.#script.arrived();
    await this.#target?.send('Page.navigate', { url });
  }

  /** False unless its window has begun to load this page already. */
  async goOn(): Promise<boolean> {
    const target = this.#target;
    const stand = target && (await this.#early?.look());
    // From now on the browser tells of one that is on its way.
    if (stand && stand !== 'on its way') this.#navigation.catchUp(target, stand.url, stand.isWhole);
    return Boolean(stand);
  }

  async reload({ ignoreCache = false } = {}): Promise<void> {
    await this.#target?.send('Page.reload', { ignoreCache });
  }

  isLoading = (): boolean => this.#navigation.isLoading;
  isDestroyed = (): boolean => this.#destroyed;

  send(channel: string, ...args: unknown[]): void {
    this.#line.tell({ kind: 'event', channel, args });
  }

  handle(channel: string, handler: MessageHandler) {
    return this.#line.handle(channel, handler);
  }

  async refreshBridge(): Promise<void> {
    if (this.#target && this.#hasBridge) await this.#script.refresh(this.#target);
  }

  async cdp(method: string, params?: object): Promise<unknown> {
    if (!this.#target) throw new Error(`${method}: the page is closed`);
    return await this.#target.send(method, params);
  }

  async holdMessages(isHolding: boolean): Promise<void> {
    await this.#context.sendingsOf(this)?.hold(this, isHolding);
  }

  async driverAccess() {
    const target = this.#target;
    if (!target) throw new Error('The page is closed');
    return { line: await target.driverLine(), targetId: target.id };
  }

  show(): void {
    if (this.#placement.state === 'minimised') void this.#placement.setState('normal');
  }

  hide(): void {
    this.minimise();
  }

  focus(): void {
    this.show();
    this.#target?.send('Page.bringToFront').catch(() => {});
  }

  minimise(): void {
    void this.#placement.setState('minimised');
  }

  maximise(on: boolean): void {
    void this.#placement.setState(on ? 'maximised' : 'normal');
  }

  isVisible = (): boolean => !this.#destroyed && this.#placement.state !== 'minimised';
  state = (): PageState => this.#placement.state;
  bounds = (): Bounds => this.#placement.bounds;
  refreshBounds = (): Promise<void> => this.#placement.refresh();

  setBounds(bounds: Partial<Bounds>): void {
    void this.#placement.move(bounds);
  }

  setTitle(title: string): void {
    this.#title = title;
    this.send('__window:title', title);
  }

  zoom(factor?: number): number {
    if (factor !== undefined) {
      this.#zoom = factor;
      if (this.#target) zoomTarget(this.#target, factor);
    }
    return this.#zoom;
  }

  edit(command: EditCommand): void {
    const key = { type: 'rawKeyDown', ...(command === 'redo' && REDO_KEY), commands: [command] };
    this.#target?.send('Input.dispatchKeyEvent', key).catch(() => {});
  }

  toggleDevTools(): void {
    if (!this.#target) return;
    if (this.#devTools) {
      this.#context.closeTarget(this.#devTools);
      this.#devTools = null;
      return;
    }
    this.#context.openDevTools(this.#target.id).then((id) => (this.#devTools = id), this.#context.report);
  }

  isDrawing = (): Promise<boolean> => this.#context.drawing.isBusy();
  drawAnew = (): boolean => this.#context.drawing.end();

  close(): void {
    this.#requestClose('window-button');
  }

  destroy(): void {
    if (this.#destroyed) return;
    if (this.#target) this.#context.closeTarget(this.#target.id);
    else this.#closed();
  }

  on<E extends keyof PageEvents>(event: E, listener: (...args: PageEvents[E]) => void) {
    return this.#events.on(event, listener);
  }

  emitDownload(...args: PageEvents['download']): void {
    this.#events.emit('download', ...args);
  }

  emitPressed(): void {
    this.#events.emit('pressed');
  }

  #notice(notice: PageNotice): void {
    switch (notice.kind) {
      case 'started':
        // An invisible browser has a made-up screen.
        if (this.#context.visible) void this.#placement.fitOnce(notice.workArea);
        return this.#started(notice.dark);
      case 'shortcut':
        if (notice.shortcut === 'close') return void this.#requestClose('keyboard-shortcut');
        return void this.#events.emit('shortcut', notice.shortcut);
      case 'dark':
        return this.#context.onDark(notice.dark);
      case 'state':
        if (this.#focused && !notice.focused && notice.isWriting) this.#context.onInterrupted(this);
        return this.#setFocused(notice.focused);
      case 'leave':
        this.#events.emit('will-leave', notice.url, notice.how);
    }
  }

  #started(dark: boolean): void {
    // The browser asks `beforeunload` only of pages that someone touched, and closes all others without a word.
    this.#target?.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
    if (this.#title !== undefined) this.setTitle(this.#title);
    if (this.#zoom !== 1) this.zoom(this.#zoom);
    if (this.#lostKeys) this.focus();
    this.#lostKeys = false;
    this.#context.onDark(dark);
    void this.#placement.refresh();
  }

  #setFocused(focused: boolean): void {
    void this.#placement.refresh();
    if (focused === this.#focused) return;
    this.#focused = focused;
    this.#line.watchKeys(focused);
    this.#events.emit(focused ? 'focus' : 'blur');
  }

  #event(target: Target, { method, params }: CdpEvent): void {
    switch (method) {
      case 'Runtime.bindingCalled':
        return this.#line.receive(params['payload'] as string);
      case 'Fetch.requestPaused':
        return this.#request(target, params as unknown as PausedRequest);
      case 'Page.windowOpen':
        if (this.profile !== 'app') return;
        // Frames of the page have the browser's own function for new windows.
        if (!this.#ownWindows.delete(params['url'] as string)) {
          this.#events.emit('will-leave', params['url'] as string, 'new-window');
        }
        return;
      case 'Page.javascriptDialogOpening':
        return this.#dialog(target, params['type'] as string, params['message'] as string);
      case 'Page.javascriptDialogClosed':
        return void this.#events.emit('dialog-closed');
      case 'Inspector.targetCrashed':
        return void this.#crashed();
      default:
        this.#navigation.follow(target, { method, params });
    }
  }

  #request(target: Target, paused: PausedRequest): void {
    const page = { targetId: target.id, origin: URL.parse(this.url())?.origin ?? '' };
    const decision = decideRequest(paused, page, new Set(this.#context.imageSchemes.keys()));
    if (decision === 'refuse') this.#events.emit('will-leave', paused.request.url, 'navigation');
    const serve = this.#context.imageSchemes.get(paused.request.url.split(':', 1)[0]!);
    // A request whose page went away meanwhile can't be answered, and needs no answer.
    answerRequest(target, paused, decision, serve).catch(() => {});
  }

  #dialog(target: Target, type: string, message: string): void {
    const answer = (accept: boolean) => target.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    this.#events.emit('dialog-opening');
    if (type !== 'beforeunload') {
      if (this.#events.has('dialog')) this.#events.emit('dialog', { type, message, answer });
      else if (!this.#context.visible) void answer(false);
      return;
    }
    void answer(this.#navigation.isUnderWay);
    if (!this.#navigation.isUnderWay) void this.#requestClose('window-button');
  }

  async #requestClose(source: 'keyboard-shortcut' | 'window-button'): Promise<void> {
    if (!this.#events.has('close-request')) return this.destroy();
    // Who keeps the window's place asks for it now, and the browser has told of no move.
    await this.#placement.refresh();
    this.#events.emit('close-request', source);
  }

  async #crashed(): Promise<void> {
    this.#events.emit('crashed');
    this.#crashes = [...this.#crashes.filter((time) => time > Date.now() - 60_000), Date.now()];
    // A page that crashes again and again stays on the browser's own crash page, with its reload button.
    if (this.#crashes.length > CRASHES_PER_MINUTE) return;
    this.#lostKeys = this.#focused;
    await delay(100);
    await this.reload().catch(this.#context.report);
  }

  #closed(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#target = null;
    this.#line.detach();
    this.#placement.detach();
    this.#context.onClosed(this);
    this.#events.emit('closed');
  }
}
