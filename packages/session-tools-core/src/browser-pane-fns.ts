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
type Page = { url: string; title: string };
/** A record of the pane service, which words it. */
type Details = Record<string, unknown>;

export interface BrowserScreenshot {
  imageBuffer: Uint8Array;
  imageFormat: ImageFormat;
  metadata?: Details;
}

export type BrowserRegion =
  | { x: number; y: number; width: number; height: number }
  | { ref: string }
  | { selector: string };

/** How the browser tool reaches the session's window. An operation that fails throws with a readable message. */
export interface BrowserPaneFns {
  listWindows(): Promise<BrowserWindowInfo[]>;
  openPanel(options?: { background?: boolean }): Promise<{ instanceId: string }>;
  focusWindow(instanceId?: string): Promise<Page & { instanceId: string }>;
  releaseControl(instanceId?: string): Promise<BrowserLifecycleResult>;
  closeWindow(instanceId?: string): Promise<BrowserLifecycleResult>;
  hideWindow(instanceId?: string): Promise<BrowserLifecycleResult>;
  windowResize(width: number, height: number): Promise<{ width: number; height: number }>;

  navigate(url: string): Promise<Page>;
  goBack(): Promise<void>;
  goForward(): Promise<void>;
  waitFor(condition: { kind: string; value?: string; timeoutMs?: number }): Promise<Details>;

  snapshot(): Promise<Page & { nodes: Details[] }>;
  evaluate(expression: string): Promise<unknown>;
  screenshot(options?: { format?: ImageFormat; annotate?: boolean }): Promise<BrowserScreenshot>;
  screenshotRegion(target: BrowserRegion & { padding?: number; format?: ImageFormat }): Promise<BrowserScreenshot>;
  getConsoleLogs(options?: { limit?: number; level?: string }): Promise<Details[]>;
  getNetworkLogs(options?: { limit?: number; status?: string }): Promise<Details[]>;
  getDownloads(options?: { action?: string; limit?: number; timeoutMs?: number }): Promise<Details[]>;
  detectChallenge(): Promise<{ detected: boolean; provider: string; signals: string[] }>;

  click(ref: string, options?: { waitFor?: string; timeoutMs?: number }): Promise<void>;
  clickAtCoordinates(x: number, y: number): Promise<void>;
  drag(x1: number, y1: number, x2: number, y2: number): Promise<void>;
  fillElement(ref: string, value: string): Promise<void>;
  typeText(text: string): Promise<void>;
  selectOption(ref: string, value: string): Promise<void>;
  uploadFile(ref: string, paths: string[]): Promise<void>;
  scroll(direction: 'up' | 'down' | 'left' | 'right', amount?: number): Promise<void>;
  sendKey(press: { key: string; modifiers?: string[] }): Promise<void>;
  setClipboard(text: string): Promise<void>;
  getClipboard(): Promise<string>;
}
