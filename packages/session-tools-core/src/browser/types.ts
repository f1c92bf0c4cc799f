import type { BrowserPaneFns } from '../browser-pane-fns.ts';

export interface BrowserCommandResult {
  output: string;
  appendReleaseHint: boolean;
  image?: { data: string; mimeType: 'image/jpeg' | 'image/png'; sizeBytes: number };
}

export type RiskyAction = 'click' | 'evaluate' | 'press' | 'upload';

export interface BrowserRuntimeContext {
  getPermissionMode(): 'safe' | 'ask' | 'allow-all';
  confirmRiskyAction?(request: { action: RiskyAction; label: string; url: string }): Promise<boolean>;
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
