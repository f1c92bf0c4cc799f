import type { BroadcastChannel, BroadcastEventMap } from '@velto/shared/protocol/broadcast';
import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import type { RequestArgs, RequestResult } from '@velto/shared/protocol/contract/index';
import type { CHANNEL_MAP } from './channel-map/index.ts';
import type { HeardChannel, InvokeEntry, ListenerEntry } from './channel-map/entry.ts';

type Unsubscribe = () => void;
type Heard<K extends HeardChannel> = K extends BroadcastChannel ? BroadcastEventMap[K] : [isStale: boolean];

type Method<E> =
  E extends InvokeEntry<infer K>
    ? (...args: RequestArgs<K>) => Promise<Awaited<RequestResult<K>>>
    : E extends ListenerEntry<infer K>
      ? (callback: (...args: Heard<K>) => void) => Unsubscribe
      : never;

type Namespaces<M> = keyof M extends infer K ? (K extends `${infer N}.${string}` ? N : never) : never;

/** The object that `buildClientApi` makes of a channel map. */
export type ApiOf<M> = {
  [K in keyof M as K extends `${string}.${string}` ? never : K]: Method<M[K]>;
} & {
  [N in Namespaces<M>]: { [K in keyof M as K extends `${N}.${infer Member}` ? Member : never]: Method<M[K]> };
} & { isChannelAvailable(channel: string): boolean };

export interface OAuthRequest {
  sourceSlug: string;
  sessionId?: string;
  authRequestId?: string;
}

export interface SignInResult {
  success: boolean;
  error?: string;
}

export interface TransferProgress {
  sessionIndex: number;
  sessionCount: number;
  chunkSent: number;
  chunkTotal: number;
}

export interface SystemWarnings {
  vcredistMissing: boolean;
  downloadUrl?: string;
  /** Settings files that could not be read and were replaced, by a backup if there is one; the copy has the old content. */
  setAsideFiles: readonly { path: string; copy: string; backup?: string }[];
  /** Damaged files whose projects or colleagues are missing from the lists. */
  passedOverFiles?: readonly string[];
  /** Files with a slip of which something holds all the same. */
  fileSlips?: readonly { path: string; spoils: 'rules' | 'automations' | 'some' | 'copies'; names?: string }[];
  /** Why other machines can't connect to this one's server, although the user wants them to. */
  sharingProblem?: { message: string; since: number };
}

/** What the bridge answers itself or asks of the main process, without an entry in the channel map. */
export interface BridgeApi {
  getRuntimeEnvironment(): string;
  /** A page has no environment to read the flag from. */
  isEmbeddedServerEnabled(): boolean;
  /** Holds until the user sets the switch. */
  isClassicModeDefault(): boolean;
  /** The window talks to one server, which the user named, and to none of this machine's own. */
  isThinClient(): boolean;
  /** The connection that serves the window's workspace. */
  getTransportConnectionState(): Promise<TransportConnectionState>;
  onTransportConnectionStateChanged(callback: (state: TransportConnectionState) => void): Unsubscribe;
  reconnectTransport(): Promise<void>;
  performOAuth(request: OAuthRequest): Promise<SignInResult & { email?: string }>;
  startClaudeOAuth(): Promise<SignInResult & { authUrl?: string }>;
  /**
   * The signal gives it up. Nothing else tells that a consent page was closed, and it holds the one port for minutes.
   */
  startChatGptOAuth(connectionSlug: string, signal: AbortSignal): Promise<SignInResult>;
  relaunchApp(options?: { unasked: boolean }): Promise<void>;
  removeWorkspace(workspaceId: string): Promise<boolean>;
  /** One call on a server that this window is not connected to. */
  invokeOnServer(url: string, token: string, channel: string, ...args: unknown[]): Promise<unknown>;
  transferSessionToWorkspace(
    sessionId: string,
    targetWorkspaceId: string,
    sessionIndex?: number,
    sessionCount?: number,
  ): Promise<{ sessionId: string; warnings?: string[] }>;
  onTransferProgress(callback: (progress: TransferProgress) => void): Unsubscribe;
  getSystemWarnings(): Promise<SystemWarnings>;
  changeLanguage(code: string): Promise<void>;
  /** The path of a picked or dropped file; null for one made in memory. */
  getFilePath(file: File): string | null;
  /** The ids of the window's workspace: its own, and the one its remote server knows it by and sends with events. */
  getWindowWorkspaceIds(): readonly string[];
}

/** Everything a page may ask for: `window.desktopAPI`. */
export type ClientApi = Omit<ApiOf<typeof CHANNEL_MAP>, keyof BridgeApi> & BridgeApi;

declare global {
  /** Set by the bridge before the page runs. */
  var desktopAPI: ClientApi;
}
