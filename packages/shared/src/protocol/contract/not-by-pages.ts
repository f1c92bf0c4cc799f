/*
 * Types the requests for sign-in flows, moving chats between servers, oversized arguments, browser
 * panes and reports on the server. Several rows form a sequence tied together by an id from the
 * first answer: "oauth:start" gives the `flowId` and `state` that "oauth:complete" and
 * "oauth:cancel" take, and "transfer:start" gives the `transferId` for its followers. The browser
 * rows take the pane's id first, and those that act on an element take a `ref` as well.
 */
import type {
  BrowserPage,
  BrowserScreenshot,
  BrowserSnapshot,
  ScreenshotOptions,
  ScrollDirection,
} from '@velto/session-tools-core/browser-pane-fns';
import type { McpValidationResult } from '../../mcp/validation-result.ts';
import type { SessionBundle } from '../../sessions/bundles/bundle-types.ts';
import type { RemoteWorkspaceSummary } from '../host.ts';
import type { ConnectionActionResult } from '../llm-connections.ts';
import type {
  ActiveSessionInfo,
  ImportRemoteSessionTransferResult,
  ImportSessionResult,
  RemoteSessionTransferPayload,
  SuccessResult,
} from '../sessions.ts';

/**
 * Only the source is required. The type lets `callbackPort` and `callbackUrl` be given together or
 * both be left out, so the compiler leaves that choice to the handler.
 */
interface OAuthStartRequest {
  sourceSlug: string;
  callbackPort?: number;
  callbackUrl?: string;
  /** With `authRequestId`, when a chat asked for the sign-in. */
  sessionId?: string;
  /**
   * Optional by itself, so the compiler accepts a `sessionId` without it and the other way round.
   */
  authRequestId?: string;
}

/**
 * Each string is optional whatever `success` says, for this is no union of two outcomes. Checking
 * `success` therefore does not narrow `authUrl` or the others, and a caller has to test each one
 * it uses.
 */
type McpOAuthStart = { success: boolean; error?: string } & Partial<
  Record<'authUrl' | 'state' | 'codeVerifier' | 'tokenEndpoint' | 'clientId' | 'redirectUri' | 'resource', string>
>;

/**
 * The answer of "server:getStatus", with numbers for the whole server beside a list for each
 * workspace.
 */
interface ServerReport {
  serverId: string;
  version: string;
  /** In seconds. */
  uptime: number;
  connectedClients: number;
  /**
   * Adds the count to the summary that "server:getWorkspaces" answers without it, so a change to
   * `RemoteWorkspaceSummary` reaches both answers.
   */
  workspaces: (RemoteWorkspaceSummary & { activeSessions: number })[];
  /**
   * The three names are also found in the result of Node's `process.memoryUsage()`.
   */
  memory: { heapUsed: number; heapTotal: number; rss: number };
}

/**
 * Describes the whole call before its payload arrives. The answer's `transferId` then goes with
 * each chunk and with the commit or abort. As the channel is a plain string chosen at run time,
 * the compiler checks neither `args` against it nor the result, which is why the commit answers
 * `unknown`.
 */
export interface TransferRequest {
  totalBytes: number;
  /**
   * Has to be announced here, because a chunk brings only its `index` and `data` and does not tell
   * how many there are.
   */
  chunkCount: number;
  /** The channel whose handler gets the payload. */
  channel: string;
  /** Its arguments, with null where the payload belongs. */
  args: unknown[];
  /**
   * Tells the placeholder from a null that is a real argument. For "sessions:import", `args` would
   * be `['w1', null, 'move']` and this 1, the place of the bundle.
   */
  largeArgIndex: number;
  /**
   * May be left out, so a receiver can't count on having one to compare with.
   */
  checksum?: string;
}

/** What a window's bridge, the main process and other programs ask. Pages have no method for it. */
export interface NotByPagesContract {
  'oauth:start': (request: OAuthStartRequest) => { authUrl: string; state: string; flowId: string };
  'oauth:complete': (request: { flowId: string; code: string; state: string }) => SuccessResult & { email?: string };
  'oauth:cancel': (request: { flowId: string; state: string }) => void;
  'chatgpt:completeOAuth': (answer: { flowId: string; code: string; state: string }) => ConnectionActionResult;
  'chatgpt:cancelOAuth': (flow: { state: string }) => void;

  'sessions:export': (sessionId: string) => SessionBundle;
  'sessions:import': (targetWorkspaceId: string, bundle: SessionBundle, mode: 'move' | 'fork') => ImportSessionResult;
  'sessions:exportRemoteTransfer': (sessionId: string) => RemoteSessionTransferPayload;
  'sessions:importRemoteTransfer': (
    targetWorkspaceId: string,
    payload: RemoteSessionTransferPayload,
  ) => ImportRemoteSessionTransferResult;

  /** This and the next three carry an argument that is too large for one message. */
  'transfer:start': (request: TransferRequest) => { transferId: string };
  'transfer:chunk': (chunk: { transferId: string; index: number; data: string }) => { received: number };
  /** Answers what the handler of the transfer's channel answers. */
  'transfer:commit': (transfer: { transferId: string }) => unknown;
  'transfer:abort': (transfer: { transferId: string }) => { aborted: boolean };

  'browser-pane:navigate': (id: string, url: string) => BrowserPage;
  'browser-pane:goBack': (id: string) => void;
  'browser-pane:goForward': (id: string) => void;
  'browser-pane:reload': (id: string) => void;
  'browser-pane:stop': (id: string) => void;
  'browser-pane:snapshot': (id: string) => BrowserSnapshot;
  'browser-pane:click': (id: string, ref: string) => void;
  'browser-pane:fill': (id: string, ref: string, value: string) => void;
  'browser-pane:select': (id: string, ref: string, value: string) => void;
  'browser-pane:screenshot': (
    id: string,
    options?: ScreenshotOptions,
  ) => Omit<BrowserScreenshot, 'imageBuffer'> & { base64: string };
  'browser-pane:evaluate': (id: string, expression: string) => unknown;
  'browser-pane:scroll': (id: string, direction: ScrollDirection, amount?: number) => void;

  /** This and the next answer whether the user agreed. */
  'auth:showLogoutConfirmation': () => boolean;
  'auth:showDeleteSessionConfirmation': (name: string) => boolean;
  'onboarding:validateMcp': (mcpUrl: string, accessToken?: string) => McpValidationResult;
  'onboarding:startMcpOAuth': (mcpUrl: string, callbackPort?: number) => McpOAuthStart;
  'onboarding:hasClaudeOAuthState': () => boolean;
  'sources:startOAuth': () => SuccessResult;
  'drafts:delete': (sessionId: string) => void;
  'server:getStatus': () => ServerReport;
  'server:getHealth': () => { status: string; checks: { name: string; status: string; message: string }[] };
  'server:getActiveSessions': () => ActiveSessionInfo[];
  'system:versions': () => Record<string, string | undefined>;
  'releaseNotes:getLatestVersion': () => string | undefined;
}
