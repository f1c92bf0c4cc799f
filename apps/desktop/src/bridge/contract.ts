/**
 * What the main process and the bridge agree on.
 *
 * `buildBridge()` (scripts/build-bridge.ts) gives the text of one function expression, a `BridgeEntry`. The shell
 * injects `(${bridge})(${JSON.stringify(boot)}, ${native})` before every document of a window, where `native` is an
 * expression that makes a `BridgeNative` over the shell's binding. The boot record holds tokens: it stays an argument
 * of that call, on no global, in no served page, address or log. Inject it again when the window's workspace or its
 * remote server changed, because a reload runs the old text.
 */
import type { Said } from '@velto/core/said';
import type { RemoteServerConfig, TransportConnectionState } from '@velto/shared/protocol/connection';
import type {
  BrowserCapabilityRequest,
  ConfirmDialogSpec,
  FileDialogResult,
  FileDialogSpec,
} from '@velto/server-core/transport/capabilities';
import type { SystemWarnings, TransferProgress } from '../transport/client-api.ts';

export type BridgeEntry = (boot: BridgeBoot, native: BridgeNative) => void;

export interface NamedServer extends Pick<RemoteServerConfig, 'url' | 'token'> {
  refusal?: { words: string; said: Said };
}

export interface BridgeBoot extends Pick<SystemWarnings, 'sharingProblem'> {
  /** The pages' own origin; the bridge does nothing in any other page and in no frame. */
  pageOrigin: string;
  /** The shell's `Page.id`. */
  webContentsId: number;
  /** The host's own server, on 127.0.0.1. */
  port: number;
  token: string;
  /** The host's relay to "wss:" servers, which knows the user's proxy and accepted certificates. */
  relayUrl?: string;
  workspaceId: string | null;
  /** Where the window's workspace lives; null when this host serves it. */
  remoteServer: RemoteServerConfig | null;
  /** The one server that all windows are clients of, or why they can't be. */
  namedServer: NamedServer | null;
  /** One of the eight UI languages. */
  language: string;
  environment: BridgeEnvironment;
}

/** The main process's environment variables of these names, as far as they are set. */
interface BridgeEnvironment {
  VELTO_VCREDIST_MISSING?: string;
  VELTO_VCREDIST_URL?: string;
  VELTO_FEATURE_EMBEDDED_SERVER?: string;
  VELTO_CLASSIC_MODE?: string;
}

export const BRIDGE_ENVIRONMENT: readonly (keyof BridgeEnvironment)[] = [
  'VELTO_VCREDIST_MISSING',
  'VELTO_VCREDIST_URL',
  'VELTO_FEATURE_EMBEDDED_SERVER',
  'VELTO_CLASSIC_MODE',
];

/** The page's direct line to the main process. Arguments and answers are JSON. */
export interface BridgeNative {
  send<K extends keyof BridgeMessages>(channel: K, ...args: BridgeMessages[K]): void;
  /** Fails with an error that has the main process's message. */
  invoke<K extends keyof BridgeRequests>(
    channel: K,
    ...args: Parameters<BridgeRequests[K]>
  ): Promise<ReturnType<BridgeRequests[K]>>;
  /** Returns the function that ends the subscription. */
  on<K extends keyof MainMessages>(channel: K, callback: (...args: MainMessages[K]) => void): () => void;
  /** The real paths of files that the user picked or dropped, null for any other; in the order given. */
  filePaths(files: readonly File[]): Promise<(string | null)[]>;
}

/** Page to main process, without an answer. */
export interface BridgeMessages {
  '__transport:status': [report: TransportStatusReport];
  /** An error that nothing in the page caught. */
  '__window:error': [error: { message: string; stack?: string; tags?: Record<string, string> }];
  '__window:log': [record: { scope: string; level: 'info' | 'warn' | 'error'; values: unknown[] }];
}

/** Page to main process, answered. */
export interface BridgeRequests {
  '__dialog:showMessageBox': (spec: ConfirmDialogSpec) => { response: number };
  '__dialog:showOpenDialog': (spec: FileDialogSpec) => FileDialogResult;
  '__browser:invoke': (request: BrowserCapabilityRequest) => unknown;
  /**
   * Opens the link with its default application; refuses what `classifyExternalUrl` calls dangerous. Unasked, a few are
   * opened, and then the user decides.
   */
  '__shell:openExternal': (url: string, isUnasked?: boolean) => void;
  '__shell:openPath': (path: string) => { error?: string };
  '__shell:showItemInFolder': (path: string) => void;
  /** A loopback server that catches one sign-in redirect. Closing is safe at any time and ends the waiting. */
  '__oauth:openCallbackServer': (options: CallbackServerOptions) => { id: string; url: string };
  '__oauth:waitForCallback': (id: string, state: string) => { query: Record<string, string> };
  '__oauth:closeCallbackServer': (id: string) => void;
  'server:invokeOnServer': (url: string, token: string, channel: string, ...args: unknown[]) => unknown;
  'i18n:changeLanguage': (code: string) => void;
  'app:relaunch': (options?: { unasked: boolean }) => void;
  /** Asked when it matters: files are replaced at any time, also while the first page loads. */
  'app:getSetAsideFiles': () => SystemWarnings['setAsideFiles'];
  'app:getPassedOverFiles': () => string[];
  'app:getFileSlips': () => NonNullable<SystemWarnings['fileSlips']>;
  'workspace:remove': (workspaceId: string) => boolean;
  'session:transferToRemoteWorkspace': (
    sessionId: string,
    targetWorkspaceId: string,
    sessionIndex?: number,
    sessionCount?: number,
  ) => { sessionId: string; warnings?: string[] };
}

/** Main process to page. */
interface MainMessages {
  'transfer:progress': [progress: TransferProgress];
  /** The window's title; pinned, so that no page code changes it. */
  '__window:title': [title: string];
}

export interface CallbackServerOptions {
  /** Exactly this port of localhost; without it a free one of a fixed range. */
  port?: number;
  /** "/callback" and "/oauth/callback" when absent. */
  callbackPaths?: string[];
}

export interface TransportStatusReport {
  level: 'info' | 'warn' | 'error';
  message: string;
  status: TransportConnectionState['status'];
  attempt: number;
  nextRetryInMs?: number;
  error?: TransportConnectionState['lastError'];
  close?: TransportConnectionState['lastClose'];
  url: string;
}
