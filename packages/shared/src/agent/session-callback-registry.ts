/*
 * Keeps, per session id, the callbacks that session tools call, the path of the last plan file and
 * the cached tools. An agent registers its callbacks under its session's id, and a tool looks them
 * up by that id at the time it runs, so a cached tool reaches whatever is registered then. The
 * three maps are independent: ending a session takes one call for each of them. The remaining
 * helpers locate the plans folder and reshape tool results.
 */
import type { EngineServices } from '@velto/session-tools-core/engine-services';
import type { BrowserPaneFns } from '@velto/session-tools-core/types';
import { createLogger } from '../utils/debug.ts';
import { getSessionPlansPath } from '../sessions/paths.ts';
import type { LLMQueryRequest, LLMQueryResult, SpawnSessionHelp, SpawnSessionResult } from './backend/types.ts';
import type { BrowserActionInfo } from '../permissions/permission-request.ts';
import type { AuthRequest, QuestionRequest } from './user-requests.ts';

const log = createLogger('session-scoped-tools');

/** The members of a tool's context, each under its name with "Fn". */
export type CallbacksOf<Services> = { [Name in keyof Services as `${Name & string}Fn`]: Services[Name] };

/**
 * Session tools are built once and cached, while the agent and the engine behind them change; they look their
 * callbacks up here when they run.
 */
export interface SessionScopedToolCallbacks extends CallbacksOf<EngineServices> {
  onPlanSubmitted?: (planPath: string) => void | Promise<void>;
  onAuthRequest?: (request: AuthRequest) => void | Promise<void>;
  onQuestionAsked?: (request: QuestionRequest) => void | Promise<void>;
  queryFn?: (request: LLMQueryRequest) => Promise<LLMQueryResult>;
  spawnSessionFn?: (input: Record<string, unknown>) => Promise<SpawnSessionResult | SpawnSessionHelp>;
  browserPaneFns?: BrowserPaneFns;
  confirmBrowserActionFn?: (action: BrowserActionInfo) => Promise<boolean>;
  getBrowserSignedInMarker?: () => Promise<string | undefined>;
}

/**
 * Read at call time; holding on to an entry would miss later merges, because each merge stores a
 * new object.
 */
export const sessionScopedToolCallbackRegistry = new Map<string, SessionScopedToolCallbacks>();
const sessionPlanFilePaths = new Map<string, string>();
/** Keys are "<sessionId>::<workspaceRootPath>::<profile>". */
export const sessionToolsCache = new Map<string, unknown>();

function merge(sessionId: string, callbacks: SessionScopedToolCallbacks) {
  // Later callbacks win by name and the others stay. With `queryFn` registered first and
  // `browserPaneFns` merged after it, the session has both. A key that is passed as undefined
  // still overwrites the earlier callback.
  sessionScopedToolCallbackRegistry.set(sessionId, {
    ...sessionScopedToolCallbackRegistry.get(sessionId),
    ...callbacks,
  });
}

/**
 * Adds to what the session already has, just as the merge below does; only unregistering removes
 * callbacks. The two differ in their log line.
 */
export function registerSessionScopedToolCallbacks(sessionId: string, callbacks: SessionScopedToolCallbacks): void {
  merge(sessionId, callbacks);
  log.debug(`Registered callbacks for session ${sessionId}`);
}

export function mergeSessionScopedToolCallbacks(sessionId: string, callbacks: SessionScopedToolCallbacks): void {
  merge(sessionId, callbacks);
  log.debug(`Merged callbacks for session ${sessionId}`);
}

/**
 * Leaves the plan path and the cached tools in place; they have their own cleanup functions.
 */
export function unregisterSessionScopedToolCallbacks(sessionId: string): void {
  sessionScopedToolCallbackRegistry.delete(sessionId);
  log.debug(`Unregistered callbacks for session ${sessionId}`);
}

export const getSessionScopedToolCallbacks = (sessionId: string) => sessionScopedToolCallbackRegistry.get(sessionId);

/**
 * One path per session: a newer plan replaces the older one.
 */
export const setLastPlanFilePath = (sessionId: string, path: string) => void sessionPlanFilePaths.set(sessionId, path);
export const getLastPlanFilePath = (sessionId: string) => sessionPlanFilePaths.get(sessionId);
export const clearPlanFileState = (sessionId: string) => void sessionPlanFilePaths.delete(sessionId);

export const getSessionPlansDir = (workspacePath: string, sessionId: string) =>
  getSessionPlansPath(workspacePath, sessionId);

/** A plain text prefix, true for "plans-x" and for "..": never an access check. */
export const isPathInPlansDir = (path: string, workspacePath: string, sessionId: string) =>
  path.startsWith(getSessionPlansDir(workspacePath, sessionId));

interface SessionToolResult {
  content: { text: string }[];
  isError?: boolean;
}

/**
 * Rebuilds each content item with its text alone, so other fields are dropped. `isError` is
 * present only when it is true.
 */
export function convertResult(result: SessionToolResult) {
  return {
    content: result.content.map(({ text }) => ({ type: 'text' as const, text })),
    ...(result.isError ? { isError: true } : {}),
  };
}

/** Every session rebuilds its tools, as after the browser tool is switched on or off. */
export const invalidateAllSessionToolsCaches = () => sessionToolsCache.clear();

export function cleanupSessionScopedTools(sessionId: string): void {
  // A Map may lose entries while its keys are being walked. The "::" in the prefix keeps session
  // "a1" from also clearing the tools of "a10".
  for (const key of sessionToolsCache.keys()) if (key.startsWith(`${sessionId}::`)) sessionToolsCache.delete(key);
}
