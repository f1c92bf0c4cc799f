/*
 * Registers the requests by which clients list, open, create, delete and talk to sessions, and
 * passes them to the session manager. Where needed, handlers turn a client's loosely typed
 * arguments into strict ones before the call. Opening and creating a session also push events that
 * the answer doesn't carry, to the asking client or to the others of the workspace. The handlers
 * are registered through the wrapper made by `behindStartGate`, except those for transfers, which
 * get the plain `rpc`. Sending, commands, search and files are left to neighbouring modules.
 */
import { isPathSegment } from '@velto/core/path-segment';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import { listSessionScreenshots } from '@velto/shared/sessions/screenshots';
import { requireWorkspacePresent } from '@velto/shared/utils/disk/workspace-presence';
import { perf } from '@velto/shared/utils/perf';
import { z } from 'zod';
import type { RpcServer } from '../../transport/types.ts';
import { callerWorkspace } from '../caller-workspace.ts';
import type { HandlerDeps } from '../deps.ts';
import { createSessionOptions, runSessionCommand } from './commands.ts';
import { registerSessionFileHandlers } from './files.ts';
import { findInSessions } from './search.ts';
import { afterWaitingMessages, sendMessage } from './send-message.ts';
import { behindStartGate } from './start-gate.ts';
import { registerSessionTransferHandlers } from './transfer.ts';
import { isUnusedChat } from './unused.ts';

const C = RPC_CHANNELS.sessions;

/**
 * The names after `C` have no handler here: `EVENT` and `FILES_CHANGED`, for example, are pushed
 * to clients. The last two entries belong to other groups of channels but are served here, so they
 * are added by name.
 */
export const HANDLED_CHANNELS = [
  ...channelsOf(C, C.GET_MODEL, C.SET_MODEL, C.EVENT, C.FILES_CHANGED, C.SCREENSHOT_TAKEN, C.UNREAD_SUMMARY_CHANGED),
  RPC_CHANNELS.tasks.GET_OUTPUT,
  RPC_CHANNELS.file.LIST_WORKSPACE_FILES,
];

const text = z.string().optional();
const credentialResponse = z.object({
  cancelled: z.boolean().default(false),
  value: text,
  username: text,
  password: text,
  headers: z.record(z.string(), z.string()).optional(),
});

/** The session engine's face to its clients. */
export function registerSessionsHandlers(rpc: RpcServer, deps: HandlerDeps): void {
  const server = behindStartGate(rpc, deps);
  const { sessionManager: sessions, platform } = deps;
  const { logger } = platform;

  server.handle(C.GET, async (context, openIds) => {
    const workspaceId = callerWorkspace(deps, context);
    if (workspaceId) sessions.catchUpWorkspace(workspaceId);
    const list = perf.measureSync('rpc.getSessions', () =>
      sessions.getSessions(workspaceId, Array.isArray(openIds) ? openIds : undefined),
    );
    logger.info('[sessions:get] result', { ...context, workspaceId, count: list.length });
    return list;
  });
  server.handle(C.GET_UNREAD_SUMMARY, async () => {
    return sessions.getUnreadSummary();
  });
  server.handle(C.LIST_UNREAD, async () => {
    return sessions.listUnreadSessions();
  });
  server.handle(C.MARK_ALL_READ, (_context, workspaceId) => sessions.markAllSessionsRead(workspaceId));
  server.handle(C.GET_SLASH_COMMANDS, (_context, sessionId) => sessions.getSessionSlashCommands(sessionId));
  server.handle(C.GET_WORKSPACE_SLASH_COMMANDS, (_context, workspaceId) => {
    const workspace = getWorkspaceByNameOrId(workspaceId);
    // An unknown workspace gets empty lists rather than an error. The lookup serves just that; the
    // workspace isn't passed on.
    return workspace ? sessions.getWorkspaceSlashCommands() : { slashCommands: [], skills: [] };
  });
  server.handle(C.GET_MESSAGES, async (context, sessionId, last) => {
    // With `last`, the end of the session is read in place of the whole; 0 counts as not given.
    const session = await perf.measure('rpc.getSessionMessages', () =>
      last ? sessions.getSessionEnd(sessionId, last) : sessions.getSession(sessionId),
    );
    const workspace = session ? null : getWorkspaceByNameOrId(callerWorkspace(deps, context) ?? '');
    // The session may be on the drive that is missing, and must not be called gone.
    if (workspace) requireWorkspacePresent(workspace.rootPath);
    // Background work and open permission requests go as events to the asking client alone, before
    // the answer, since a window that opens the session now may have missed them when they were
    // first told.
    const requests = sessions.getOpenPermissionRequests(sessionId);
    const missed: SessionEvent[] = [
      ...sessions.getLiveBackgroundWork(sessionId),
      ...requests.map((request) => ({ type: 'permission_request', sessionId, request }) as const),
    ];
    for (const event of missed) server.push(C.EVENT, { to: 'client', clientId: context.clientId }, event);
    return session;
  });
  server.handle(C.CREATE, async ({ clientId }, workspaceId, options: unknown) => {
    // `skipWarmUp` is for this handler and is taken out of the settings passed on. Null options
    // parse like an empty object.
    const { skipWarmUp, ...settings } = createSessionOptions.parse(options ?? {});
    // The manager's own event is turned off, as the push below tells the other windows and leaves
    // out the asking client.
    const create = () => sessions.createSession(workspaceId, settings, { emitCreatedEvent: false });
    const session = await perf.measure('rpc.createSession', create, { workspaceId });
    // The window that asked lists the session from the answer; the workspace's other windows must be told.
    const event: SessionEvent = { type: 'session_created', sessionId: session.id };
    server.push(C.EVENT, { to: 'workspace', workspaceId: session.workspaceId, exclude: clientId }, event);
    // Somebody wants to write to it.
    if (!skipWarmUp) void sessions.warmSession(session.id);
    return session;
  });
  server.handle(C.DELETE, async (context, sessionId, onlyUnused) => {
    // False means that the chat was in use and stays. A deletion answers true if `onlyUnused` was
    // asked and undefined if not.
    if (onlyUnused && !(await isUnusedChat(deps, sessionId, context))) return false;
    await sessions.deleteSession(sessionId);
    return onlyUnused || undefined;
  });
  server.handle(C.SEND_MESSAGE, async (context, sessionId, message, attachments, storedAttachments, options) => {
    sessions.pinBrowserHostClient(sessionId, context.clientId);
    return sendMessage(server, deps, context, { sessionId, message, attachments, storedAttachments, options });
  });
  server.handle(C.CANCEL, (_context, sessionId, silent, seenMessageId) =>
    afterWaitingMessages(sessionId, () => sessions.cancelProcessing(sessionId, silent ?? false, { seenMessageId })),
  );
  server.handle(C.KILL_SHELL, (_context, sessionId, shellId) => sessions.killShell(sessionId, shellId));
  server.handle(C.STOP_TASK, (_context, sessionId, taskId) => sessions.stopBackgroundTask(sessionId, taskId));
  server.handle(RPC_CHANNELS.tasks.GET_OUTPUT, (_context, taskId) => sessions.getTaskOutput(taskId));

  // Just a literal true allows: "true", 1 or a missing value count as a refusal, and likewise for
  // `alwaysAllow`.
  server.handle(
    C.RESPOND_TO_PERMISSION,
    (_context, sessionId, requestId, allowed: unknown, alwaysAllow: unknown, options) =>
      sessions.respondToPermission(sessionId, requestId, allowed === true, alwaysAllow === true, options),
  );
  // The schema drops keys it doesn't name, so a `type` sent by the client can't replace the one
  // set here.
  server.handle(C.RESPOND_TO_CREDENTIAL, (_context, sessionId, requestId, response) =>
    sessions.respondToCredential(sessionId, requestId, { type: 'credential', ...credentialResponse.parse(response) }),
  );
  // An answer that is no string becomes an empty one, and `cancelled` must be literally true to
  // count.
  server.handle(C.ANSWER_QUESTION, (_context, sessionId, answer: unknown, cancelled: unknown, requestId) =>
    sessions.answerQuestion(sessionId, typeof answer === 'string' ? answer : '', cancelled === true, requestId),
  );
  server.handle(C.COMMAND, (context, sessionId, command) =>
    runSessionCommand(deps, sessionId, command, context.clientId),
  );
  server.handle(C.SAVE_ALL, () => sessions.engine.history.saveAll());
  server.handle(C.GET_PENDING_PLAN_EXECUTION, (_context, sessionId) => sessions.getPendingPlanExecution(sessionId));
  server.handle(C.GET_PERMISSION_MODE_STATE, (_context, sessionId) =>
    sessions.getSessionPermissionModeState(sessionId),
  );
  server.handle(C.GET_SCREENSHOTS, (_context, workspaceId, sessionId) => {
    const workspace = getWorkspaceByNameOrId(workspaceId);
    // The ID becomes part of a path, so one that isn't a single segment gives an empty list, as
    // does an unknown workspace.
    return workspace && isPathSegment(sessionId) ? listSessionScreenshots(workspace.rootPath, sessionId) : [];
  });
  server.handle(C.SEARCH_CONTENT, ({ clientId }, workspaceId, query, searchId) =>
    findInSessions(deps, workspaceId, query, { searchId: searchId ?? undefined, clientId }),
  );
  registerSessionFileHandlers(server, deps);
  registerSessionTransferHandlers(rpc, deps);
}
