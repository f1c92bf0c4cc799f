export interface BrowserWindowInfo {
  id: string;
  url: string;
  title: string;
  isVisible: boolean;
  ownerType: 'manual' | 'session';
  boundSessionId?: string | null;
  ownerSessionId?: string | null;
  agentControlActive?: boolean;
}

export interface BrowserLifecycleResult {
  action: 'released' | 'closed' | 'hidden' | 'noop';
  requestedInstanceId?: string;
  resolvedInstanceId?: string;
  affectedIds: string[];
  /** Why nothing changed. */
  reason?: string;
}

type ImageFormat = 'png' | 'jpeg';
export type BrowserPage = { url: string; title: string };

export interface SnapshotNode {
  /** "@e" and a number; the same for an element in every snapshot. */
  ref: string;
  role: string;
  name: string;
  value?: string;
  description?: string;
  focused?: true;
  checked?: true;
  disabled?: true;
}

export interface BrowserSnapshot extends BrowserPage {
  nodes: SnapshotNode[];
  /** How many nodes were over the limit. */
  omitted?: number;
}

/** What the safety checks know of an element. */
export interface ElementFacts {
  url: string;
  /** Its accessible name. */
  label: string;
  type?: string;
  name?: string;
  id?: string;
  takesText?: boolean;
  /** Of the button that Enter in this field would press. */
  submitLabel?: string;
}

export type Point = { x: number; y: number };

export interface ScreenshotOptions {
  format?: ImageFormat;
  jpegQuality?: number;
  annotate?: boolean;
  mode?: 'agent' | 'raw';
  refs?: string[];
  includeMetadata?: boolean;
  includeLastAction?: boolean;
}

export interface BrowserScreenshot {
  imageBuffer: Uint8Array;
  imageFormat: ImageFormat;
  metadata?: Record<string, unknown>;
}

export type Box = { x: number; y: number; width: number; height: number };
export type BrowserRegion = (Box | { ref: string } | { selector: string }) & { padding?: number; format?: ImageFormat };
export type ScrollDirection = 'up' | 'down' | 'left' | 'right';
export const SCROLL_DIRECTIONS: readonly ScrollDirection[] = ['up', 'down', 'left', 'right'];

export interface ConsoleEntry {
  timestamp: number;
  level: 'log' | 'info' | 'warn' | 'error';
  message: string;
}

export interface NetworkEntry {
  timestamp: number;
  method: string;
  url: string;
  /** 0 for a request that failed. */
  status: number;
  resourceType: string;
  ok: boolean;
}

export interface DownloadEntry {
  id: string;
  timestamp: number;
  url: string;
  filename: string;
  state: 'started' | 'completed' | 'cancelled';
  bytesReceived: number;
  totalBytes: number;
  savePath?: string;
}

export interface WaitCondition {
  kind: string;
  value?: string;
  timeoutMs?: number;
  pollMs?: number;
  idleMs?: number;
}

export interface SecurityChallenge {
  detected: boolean;
  provider: 'cloudflare' | 'unknown' | 'none';
  signals: string[];
}

export interface Press {
  /** A real press would raise a covered window and take the user's keyboard: there the page makes the events itself. */
  isSimulated: boolean;
  /** What the page then asked in a dialog of the browser. */
  refusedQuestion?: string;
}

/** What can be done with the page of one window. An operation that fails throws with a readable message. */
export interface PageOperations {
  navigate(url: string): Promise<BrowserPage>;
  goBack(): Promise<void>;
  goForward(): Promise<void>;
  waitFor(condition: WaitCondition): Promise<{ ok: true; kind: string; elapsedMs: number; detail: string }>;
  windowResize(width: number, height: number): Promise<{ width: number; height: number }>;

  /** Of a page with more elements than a snapshot holds, only those with all the words, which are in lower case. */
  getAccessibilitySnapshot(words?: string[]): Promise<BrowserSnapshot>;
  /** By its ref, or what a press at a point would meet; with neither, the element that has the focus. */
  describeElement(target?: string | Point): Promise<ElementFacts>;
  evaluate(expression: string): Promise<unknown>;
  /** `evaluate` for what an agent wrote, which may neither read a credential field nor fill one. */
  runScript(expression: string): Promise<{ value?: unknown; isRefused?: true }>;
  screenshot(options?: ScreenshotOptions): Promise<BrowserScreenshot>;
  screenshotRegion(target: BrowserRegion): Promise<BrowserScreenshot>;
  getConsoleLogs(options?: { limit?: number; level?: string }): Promise<ConsoleEntry[]>;
  getNetworkLogs(options?: { limit?: number; status?: string }): Promise<NetworkEntry[]>;
  getDownloads(options?: { action?: string; limit?: number; timeoutMs?: number }): Promise<DownloadEntry[]>;
  detectSecurityChallenge(): Promise<SecurityChallenge>;

  clickElement(ref: string, options?: { waitFor?: string; timeoutMs?: number }): Promise<Press>;
  clickAtCoordinates(x: number, y: number): Promise<Press>;
  drag(x1: number, y1: number, x2: number, y2: number): Promise<Press>;
  /** Answers what the field holds then, where it tells. */
  fillElement(ref: string, value: string): Promise<string | undefined>;
  typeText(text: string): Promise<void>;
  /** Answers the text of the option, which the page shows in place of its value. */
  selectOption(ref: string, value: string): Promise<string>;
  uploadFile(ref: string, paths: string[]): Promise<void>;
  scroll(direction: ScrollDirection, amount?: number): Promise<void>;
  sendKey(press: { key: string; modifiers?: string[] }): Promise<void>;
  setClipboard(text: string): Promise<void>;
  getClipboard(): Promise<string>;
}

/** What a page can't do before its user has said a word to it. */
export interface PageSends {
  waiting: {
    id: string;
    /** To answer is to agree to what the page asks in a dialog. */
    action: 'send' | 'answer';
    /** The method and address, or what the page asks. */
    label: string;
    url: string;
    /** What would be sent, to be read. */
    content?: string;
  }[];
  /** What was refused since nobody had allowed it, each told once. */
  refused: string[];
}

/** A desktop that can't stop at what its pages send has none of these. */
export interface SendOperations {
  pendingSends(): Promise<PageSends>;
  /**
   * One answer for all that the last act sends. True when it has to be done again. `isAlways`: also with other numbers
   * and texts.
   */
  answerSends(ids: string[], isAllowed: boolean, isAlways?: boolean): Promise<boolean>;
  /** The user has said yes to what the agent does next, and so to all that it sends. */
  allowNextAct(): Promise<void>;
}

type Renamed = 'getAccessibilitySnapshot' | 'clickElement' | 'detectSecurityChallenge';

/** How the browser tool reaches the session's window. */
export interface BrowserPaneFns extends Omit<PageOperations, Renamed>, Partial<SendOperations> {
  snapshot: PageOperations['getAccessibilitySnapshot'];
  click: PageOperations['clickElement'];
  detectChallenge: PageOperations['detectSecurityChallenge'];

  /** False where nobody can see a window. */
  hasDisplay(): Promise<boolean>;
  listWindows(): Promise<BrowserWindowInfo[]>;
  openPanel(options?: { background?: boolean }): Promise<{ instanceId: string }>;
  focusWindow(instanceId?: string): Promise<BrowserPage & { instanceId: string }>;
  releaseControl(instanceId?: string): Promise<BrowserLifecycleResult>;
  closeWindow(instanceId?: string): Promise<BrowserLifecycleResult>;
  hideWindow(instanceId?: string): Promise<BrowserLifecycleResult>;
}
