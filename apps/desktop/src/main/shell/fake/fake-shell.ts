import { Emitter } from '../emitter.ts';
import type {
  Bounds,
  MessageBoxSpec,
  MessageHandler,
  OpenDialogResult,
  OpenPageOptions,
  Page,
  PageEvents,
  PageState,
  ImageAnswer,
  Shell,
  ShellEvents,
  Unsubscribe,
} from '../types.ts';

const rethrow = (error: unknown) => {
  throw error;
};

/** A window without a browser: tests do with it what its user would do. */
export class FakePage implements Page {
  readonly sent: [channel: string, ...args: unknown[]][] = [];
  readonly loads: string[] = [];
  readonly id: number;
  readonly options: OpenPageOptions;
  readonly #events = new Emitter<PageEvents>(rethrow);
  readonly #handlers = new Map<string, MessageHandler>();
  readonly #shell: FakeShell;
  #url: string;
  #bounds: Bounds;
  #state: PageState = 'normal';
  #title = '';
  #zoom = 1;
  #loading = true;
  #destroyed = false;
  bridgeScript: string | undefined;

  constructor(id: number, options: OpenPageOptions, shell: FakeShell) {
    this.id = id;
    this.options = options;
    this.#shell = shell;
    this.#url = options.url;
    this.#bounds = { x: 0, y: 0, ...options.bounds };
    if (options.maximised) this.#state = 'maximised';
  }

  get title(): string {
    return this.#title;
  }

  /** What the browser does when the page has loaded. */
  finishLoading(): void {
    this.#loading = false;
    this.emit('ready');
    this.emit('loaded');
  }

  emit<E extends keyof PageEvents>(event: E, ...args: PageEvents[E]): void {
    if (event === 'navigated') this.#url = args[0] as string;
    this.#events.emit(event, ...args);
  }

  /** What the page's bridge does. */
  async invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`Nothing answers "${channel}"`);
    return await handler(...args);
  }

  url = (): string => this.#url;
  isLoading = (): boolean => this.#loading;
  isDestroyed = (): boolean => this.#destroyed;

  async load(url: string): Promise<void> {
    this.loads.push(url);
    this.#url = url;
  }

  async reload(): Promise<void> {}

  send(channel: string, ...args: unknown[]): void {
    this.sent.push([channel, ...args]);
  }

  handle(channel: string, handler: MessageHandler): Unsubscribe {
    this.#handlers.set(channel, handler);
    return () => this.#handlers.delete(channel);
  }

  async refreshBridge(): Promise<void> {
    this.bridgeScript = this.options.bridge?.(this.id);
  }

  async driverAccess(): Promise<never> {
    throw new Error('A fake page has no browser');
  }

  async cdp(): Promise<unknown> {
    return {};
  }

  async holdMessages(): Promise<void> {}

  show(): void {
    if (this.#state === 'minimised') this.#state = 'normal';
  }

  hide(): void {
    this.#state = 'minimised';
  }

  focus(): void {
    this.show();
    this.#shell.focus(this);
  }

  minimise(): void {
    this.#state = 'minimised';
  }

  maximise(on: boolean): void {
    this.#state = on ? 'maximised' : 'normal';
  }

  isVisible = (): boolean => !this.#destroyed && this.#state !== 'minimised';
  state = (): PageState => this.#state;
  bounds = (): Bounds => this.#bounds;

  setBounds(bounds: Partial<Bounds>): void {
    this.#bounds = { ...this.#bounds, ...bounds };
  }

  setTitle(title: string): void {
    this.#title = title;
  }

  zoom(factor = this.#zoom): number {
    this.#zoom = factor;
    return factor;
  }

  edit(): void {}
  toggleDevTools(): void {}
  isDrawing = async (): Promise<boolean> => false;
  drawAnew = (): boolean => true;

  close(): void {
    if (this.#events.has('close-request')) this.emit('close-request', 'window-button');
    else this.destroy();
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#shell.closed(this);
    this.emit('closed');
  }

  on<E extends keyof PageEvents>(event: E, listener: (...args: PageEvents[E]) => void): Unsubscribe {
    return this.#events.on(event, listener);
  }
}

/** A desktop without a browser, for the tests of what is built on the shell. */
export class FakeShell implements Shell {
  hasDisplay = true;
  /** What the application asked of the desktop, in order. */
  readonly calls: [operation: string, ...args: unknown[]][] = [];
  readonly notifications: { title: string; body: string; click(): void }[] = [];
  readonly images = new Map<string, (url: string) => Promise<ImageAnswer>>();
  answerBox: (spec: MessageBoxSpec) => number = ({ defaultId = 0 }) => defaultId;
  answerDialog: OpenDialogResult = { canceled: true, filePaths: [] };
  readonly #events = new Emitter<ShellEvents>(rethrow);
  #pages: FakePage[] = [];
  #focused: FakePage | null = null;
  #dark = false;
  #lastId = 0;

  async open(options: OpenPageOptions): Promise<FakePage> {
    const page = new FakePage(++this.#lastId, options, this);
    this.#pages.push(page);
    options.onCreated?.(page);
    page.bridgeScript = options.bridge?.(page.id);
    return page;
  }

  pages = (): FakePage[] => [...this.#pages];
  focused = (): FakePage | null => (this.#focused?.options.profile === 'app' ? this.#focused : null);

  focus(page: FakePage): void {
    if (this.#focused === page) return;
    this.#focused?.emit('blur');
    this.#focused = page;
    page.emit('focus');
  }

  closed(page: FakePage): void {
    this.#pages = this.#pages.filter((other) => other !== page);
    if (this.#focused === page) this.#focused = null;
    if (this.#pages.length === 0) this.emit('all-closed');
  }

  async messageBox(spec: MessageBoxSpec): Promise<number> {
    this.calls.push(['messageBox', spec]);
    return this.answerBox(spec);
  }

  async openDialog(): Promise<OpenDialogResult> {
    return this.answerDialog;
  }

  async openExternal(url: string): Promise<void> {
    this.calls.push(['openExternal', url]);
  }

  async openPath(path: string): Promise<string> {
    this.calls.push(['openPath', path]);
    return '';
  }

  async showItem(path: string): Promise<void> {
    this.calls.push(['showItem', path]);
  }

  notify(title: string, body: string, click: () => void): void {
    this.notifications.push({ title, body, click });
  }

  setBadge(count: number): void {
    this.calls.push(['setBadge', count]);
  }

  keepAwake(on: boolean): void {
    this.calls.push(['keepAwake', on]);
  }

  darkMode = (): boolean => this.#dark;

  setDark(dark: boolean): void {
    this.#dark = dark;
    this.emit('dark', dark);
  }

  setProxy(): void {}
  async registerScheme(): Promise<void> {}

  serveImages(scheme: string, serve: (url: string) => Promise<ImageAnswer>): void {
    this.images.set(scheme, serve);
  }

  async quit(): Promise<void> {
    await Promise.all(this.emit('before-quit'));
    this.calls.push(['quit']);
  }

  async relaunch(): Promise<void> {
    this.calls.push(['relaunch']);
  }

  emit<E extends keyof ShellEvents>(event: E, ...args: ShellEvents[E]): unknown[] {
    return this.#events.emit(event, ...args);
  }

  on<E extends keyof ShellEvents>(event: E, listener: (...args: ShellEvents[E]) => void | Promise<void>): Unsubscribe {
    return this.#events.on(event, listener);
  }
}
