/**
 * What the application needs from a desktop: windows, dialogs, notifications and links.
 * Nothing outside this folder knows which browser draws the windows.
 */

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface MessageBoxSpec {
  type?: 'none' | 'info' | 'error' | 'question' | 'warning';
  buttons?: string[];
  defaultId?: number;
  cancelId?: number;
  title?: string;
  message: string;
  detail?: string;
}

export interface OpenDialogSpec {
  title?: string;
  defaultPath?: string;
  filters?: { name: string; extensions: string[] }[];
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'showHiddenFiles' | 'createDirectory')[];
  /** Without a dialog of the system nothing is asked in the page instead. */
  isSystemOnly?: boolean;
}

export interface OpenDialogResult {
  canceled: boolean;
  filePaths: string[];
  isUnavailable?: boolean;
}

/**
 * Which browser profile a page lives in: the application's own, or one of the web pages that agents drive. Each remote
 * server has its own, since it sees all that the user is signed in to there.
 */
export type PageProfile = 'app' | 'pane' | `pane-${string}`;

export interface OpenPageOptions {
  url: string;
  /** Without a position the window system chooses one. */
  bounds: Partial<Bounds> & { width: number; height: number };
  minimised?: boolean;
  maximised?: boolean;
  profile: PageProfile;
  /** Gives the proxy that all of the profile's requests go through, those to this machine too. */
  gate?: () => Promise<string>;
  /**
   * Source of a function that runs before the page and is given the line to the main process, for the page's id. It is
   * asked again when the browser was restarted and by `refreshBridge`, since a reload runs the script that was
   * registered last.
   */
  bridge?: (pageId: number) => string;
  /** Called before the page loads, so that its listeners and the answers to its bridge are in place. */
  onCreated?(page: Page): void;
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll';

/** What a browser would do by itself at a key; here the application decides. */
export type Shortcut = 'zoom-in' | 'zoom-out' | 'zoom-reset' | 'reload' | 'force-reload' | 'dev-tools';

export type PageState = 'normal' | 'minimised' | 'maximised';

export interface Download {
  id: string;
  url: string;
  fileName: string;
  /** Where the file is saved; complete once `state` is "completed". */
  path: string;
  state: 'started' | 'progress' | 'completed' | 'canceled';
  receivedBytes: number;
  totalBytes: number;
}

export interface PageDialog {
  type: string;
  message: string;
  answer(accept: boolean): void;
}

/** What a web page wants to send. It waits for the answer. */
export interface PageSending {
  /** Undefined for a worker that several pages may share. */
  page: Page | undefined;
  /** When such a worker began. */
  since?: number;
  /**
   * A document is what a form sends or a link leads to. Nobody waits for the answer to a beacon. A message goes over an
   * open line; a line that can't be watched was refused already.
   */
  kind: 'document' | 'request' | 'beacon' | 'message' | 'line';
  method: string;
  url: string;
  headers: Record<string, string>;
  /** Null where there is none, undefined where it is a file or too long. */
  body: string | null | undefined;
  answer(isSent: boolean): void;
}

/** The browser's debugging protocol as text messages, for a driver library. */
export interface DriverLine {
  send(message: string): void;
  close(): void;
  onmessage?: (message: string) => void;
  onclose?: () => void;
}

export interface PageEvents {
  loading: [isLoading: boolean];
  /** Also before the browser's own question whether to leave the page, which the shell answers. */
  'dialog-opening': [];
  /** An alert, confirm or prompt; it stays open until a listener or the user answers. */
  dialog: [dialog: PageDialog];
  'dialog-closed': [];
  /** The page painted for the first time. */
  ready: [];
  loaded: [];
  'load-failed': [error: string];
  /** A full or an in-page navigation. */
  navigated: [url: string];
  /** Another document has come: the page asked for it, by a link, too, or its user by the browser's own means. */
  opened: [isByPage: boolean];
  /** A navigation away from the page's origin or a new window; both are refused, the listener decides what happens. */
  'will-leave': [url: string, how: 'navigation' | 'new-window'];
  focus: [];
  blur: [];
  shortcut: [shortcut: Shortcut];
  /** The user asked to close the window. It stays open until `destroy`; without a listener it closes at once. */
  'close-request': [source: 'keyboard-shortcut' | 'window-button'];
  closed: [];
  /** The page's process ended by itself; the shell loads the page again. */
  crashed: [];
  download: [download: Download];
  /** A key or button was pressed in a pane, in whichever of its frames; never by a script. */
  pressed: [];
}

export type Unsubscribe = () => void;

export type MessageHandler = (...args: unknown[]) => unknown;

export interface Page {
  /** Kept over reloads and over a restart of the browser. */
  readonly id: number;
  url(): string;
  load(url: string): Promise<void>;
  reload(options?: { ignoreCache?: boolean }): Promise<void>;
  isLoading(): boolean;
  isDestroyed(): boolean;
  /** One-way message to the page's bridge; dropped when the page is gone. */
  send(channel: string, ...args: unknown[]): void;
  /** Answers a request of the page's bridge; a thrown error fails the request. */
  handle(channel: string, handler: MessageHandler): Unsubscribe;
  /** Registers the bridge script again with its present values, for the next load. */
  refreshBridge(): Promise<void>;
  cdp(method: string, params?: object): Promise<unknown>;
  /** Whether what a pane's page says over open lines waits for its answer, too. */
  holdMessages(isHolding: boolean): Promise<void>;
  /** The line is the same for all pages of one run of a browser. */
  driverAccess(): Promise<{ line: DriverLine; targetId: string }>;

  show(): void;
  hide(): void;
  focus(): void;
  minimise(): void;
  maximise(on: boolean): void;
  isVisible(): boolean;
  state(): PageState;
  bounds(): Bounds;
  setBounds(bounds: Partial<Bounds>): void;
  setTitle(title: string): void;
  /** Sets the zoom factor when one is given; answers the present one. */
  zoom(factor?: number): number;
  edit(command: EditCommand): void;
  toggleDevTools(): void;
  /** Whether the process that draws all windows is at work. */
  isDrawing(): Promise<boolean>;
  /** Frees that process of whatever it is busy with. Can be done a few times only: answers whether it can once more. */
  drawAnew(): boolean;
  /** Asks the window to close, as its close button does. */
  close(): void;
  /** Closes the window without asking the page. */
  destroy(): void;
  on<E extends keyof PageEvents>(event: E, listener: (...args: PageEvents[E]) => void): Unsubscribe;
}

export interface ShellEvents {
  /** The system's colour scheme changed. */
  dark: [dark: boolean];
  /** The application was started again; its arguments arrive here and that process ends. */
  'second-instance': [argv: string[]];
  'all-closed': [];
  /** Something else took the keys in the middle of a word. */
  'writer-interrupted': [page: Page];
  /** A web page opened a popup, or the user a tab. */
  'pane-opened': [page: Page, opener: Page | undefined];
  /** Without a listener everything is sent. */
  'pane-sending': [sending: PageSending];
  /** The shell waits for what the listeners return before it closes the windows and ends the process. */
  'before-quit': [];
}

export interface ProxyRules {
  httpProxy?: string;
  httpsProxy?: string;
  noProxy?: string[];
}

interface ServedImage {
  type: string;
  data: Uint8Array;
  /** How long a page may show it again without asking. */
  maxAgeSeconds?: number;
}

/** Null is "not found". */
export type ImageAnswer = ServedImage | { status: 400 | 500 } | null;

export interface Shell {
  readonly hasDisplay: boolean;
  open(options: OpenPageOptions): Promise<Page>;
  pages(): Page[];
  /** The application's own window that has the keys. */
  focused(): Page | null;

  /** Answers the index of the pressed button. */
  messageBox(spec: MessageBoxSpec, parent?: Page): Promise<number>;
  openDialog(spec: OpenDialogSpec, parent?: Page): Promise<OpenDialogResult>;

  openExternal(url: string): Promise<void>;
  /** Answers the system's error text, or the empty text when the path was opened. */
  openPath(path: string): Promise<string>;
  showItem(path: string): Promise<void>;

  notify(title: string, body: string, onClick: () => void): void;
  setBadge(count: number): void;
  keepAwake(on: boolean): void;
  darkMode(): boolean;
  /** Counts for web pages from the next start of the browser on. */
  setProxy(rules: ProxyRules | null): void;

  /** Makes the application the system's handler of a link scheme. */
  registerScheme(name: string): Promise<void>;
  /** Answers the images a page asks for under a scheme of ours. */
  serveImages(scheme: string, serve: (url: string) => Promise<ImageAnswer>): void;

  quit(): Promise<void>;
  relaunch(): Promise<void>;
  on<E extends keyof ShellEvents>(event: E, listener: (...args: ShellEvents[E]) => void | Promise<void>): Unsubscribe;
}
