import type { BrowserPaneFns } from '../browser-pane-fns.ts';

export interface BrowserCommandResult {
  output: string;
  appendReleaseHint: boolean;
  image?: { data: string; mimeType: 'image/jpeg' | 'image/png'; sizeBytes: number };
}

/** To answer is to agree to what a page asks in a dialog. */
export type RiskyAction = 'answer' | 'click' | 'press' | 'send' | 'upload';

export interface RiskyActionRequest {
  action: RiskyAction;
  label: string;
  url: string;
  /** What would be sent. */
  content?: string;
  /** The yes is also for the same with other numbers and texts. */
  onAlwaysAllow?(): void;
}

export interface BrowserRuntimeContext {
  getPermissionMode(): 'safe' | 'ask' | 'allow-all';
  confirmRiskyAction?(request: RiskyActionRequest): Promise<boolean>;
  /** What the page that is open shows only to someone who is signed in. */
  getSignedInMarker?(): Promise<string | undefined>;
}

export interface VerbCall {
  /** The words after the verb. */
  args: string[];
  fns: BrowserPaneFns;
  context?: BrowserRuntimeContext;
}

export type Verb = (call: VerbCall) => Promise<BrowserCommandResult>;
