import { attempt, errorResponse, jsonResponse, successResponse } from '../response.ts';
import type {
  AttachmentRequest,
  LabelResolution,
  ListedTask,
  SelfManagement,
  SessionFilter,
  SessionToolContext,
  ToolHandler,
  ToolResult,
} from '../types.ts';

const text = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined);
const target = (sessionId: string | undefined) => (sessionId ? `session ${sessionId}` : 'current session');

/** A tool whose way into the engine may be missing; what it throws becomes the answer. */
function withMember<Name extends keyof SelfManagement>(
  tool: string,
  member: Name,
  failure: string,
  run: (
    use: NonNullable<SelfManagement[Name]>,
    args: Record<string, unknown>,
    context: SessionToolContext,
  ) => ToolResult | Promise<ToolResult>,
): ToolHandler {
  return async (context, args) => {
    const use = context[member] as NonNullable<SelfManagement[Name]> | undefined;
    if (!use) return errorResponse(`${tool} is not available in this context.`);
    return attempt(failure, () => run(use, args, context));
  };
}

function describeRejection({ unknown, available, reasons = {} }: LabelResolution): string {
  return [
    'Labels rejected:',
    ...unknown.map((entry) => `  - "${entry}" — ${reasons[entry] ?? 'unknown label'}`),
    '',
    `Available label IDs: ${available.join(', ')}.`,
    'Use "id::value" only for labels configured with a valueType (number, date, string, or link).',
  ].join('\n');
}

export const handleSetSessionLabels = withMember(
  'set_session_labels',
  'setSessionLabels',
  'set labels',
  async (setSessionLabels, args, { resolveLabels }) => {
    const given = Array.isArray(args.labels) ? args.labels.map(String) : [];
    const resolution = resolveLabels?.(given);
    if (resolution?.unknown.length) return errorResponse(describeRejection(resolution));
    const labels = resolution?.resolved ?? given;
    const sessionId = text(args.sessionId);
    await setSessionLabels(sessionId, labels);
    if (!labels.length) return successResponse(`Labels cleared on ${target(sessionId)}.`);
    return successResponse(`Labels set on ${target(sessionId)}: ${labels.join(', ')}`);
  },
);

export const handleSetSessionStatus = withMember(
  'set_session_status',
  'setSessionStatus',
  'set status',
  async (setSessionStatus, args, { resolveStatus }) => {
    const given = String(args.status ?? '');
    const resolution = resolveStatus?.(given);
    if (resolution && !resolution.resolved) {
      return errorResponse(`Unknown status: "${given}". Available status IDs: ${resolution.available.join(', ')}`);
    }
    const status = resolution?.resolved ?? given;
    if (resolution?.category === 'closed') {
      return errorResponse(
        `Refusing to set the closed status "${status}". Closing a task (done/cancelled) is the user's decision — ` +
          'leave it for them to do on the board. If the work is ready for review, set an open status such as ' +
          '"needs-review" instead.',
      );
    }
    const sessionId = text(args.sessionId);
    await setSessionStatus(sessionId, status);
    return successResponse(`Status set to "${status}" on ${target(sessionId)}.`);
  },
);

export const handleGetSessionInfo = withMember(
  'get_session_info',
  'getSessionInfo',
  'get session info',
  (getSessionInfo, args, { sessionId: own }) => {
    const sessionId = text(args.sessionId);
    const info = getSessionInfo(sessionId);
    return info ? jsonResponse(info) : errorResponse(`Session not found: ${sessionId ?? own}`);
  },
);

export const handleListSessions = withMember('list_sessions', 'listSessions', 'list sessions', (listSessions, args) => {
  const { status, label, search, sortBy, limit, offset } = args as SessionFilter;
  return jsonResponse(listSessions({ status, label, search, sortBy, limit, offset }));
});

function summariseTasks(sessionId: string, tasks: ListedTask[]): string {
  const count = (...statuses: ListedTask['status'][]) => tasks.filter(({ status }) => statuses.includes(status)).length;
  const orphaned = count('orphaned');
  const finished = count('completed', 'failed', 'stopped');
  const counts = `${count('running')} running, ${orphaned} orphaned, ${finished} finished.`;
  const why = orphaned
    ? ' Orphaned tasks were terminated when their owning turn ended (the per-turn subprocess was torn down); ' +
      'their in-process state was lost.'
    : '';
  return `${tasks.length} background task(s) for session ${sessionId}: ${counts}${why}`;
}

export const handleListBackgroundTasks = withMember(
  'list_background_tasks',
  'listBackgroundTasks',
  'list background tasks',
  (listBackgroundTasks, args, { sessionId: own }) => {
    const sessionId = text(args.sessionId);
    const tasks = listBackgroundTasks(sessionId);
    const id = sessionId ?? own;
    if (tasks.length) return successResponse(`${summariseTasks(id, tasks)}\n\n${JSON.stringify(tasks, null, 2)}`);
    return successResponse(
      `No background tasks are tracked for session ${id}. This means none were launched, ` +
        'or they finished and were already reported.',
    );
  },
);

export const handleSendAgentMessage = withMember(
  'send_agent_message',
  'sendAgentMessage',
  'send message',
  async (sendAgentMessage, args, { sessionId: own, getSessionInfo }) => {
    const sessionId = text(args.sessionId)?.trim();
    const message = String(args.message ?? '');
    if (!sessionId) return errorResponse('sessionId is required.');
    if (!message.trim()) return errorResponse('message is required.');
    if (sessionId === own) {
      return errorResponse('Cannot send a message to your own session. Use a different sessionId.');
    }
    const sender = getSessionInfo?.()?.name ?? own;
    const header = `[Message from session "${own}" (${sender})]`;
    const hint = `Use send_agent_message with sessionId "${own}" to reply.`;
    const wrapped = [header, hint, '', '---', '', message].join('\n');
    const { delivery } = await sendAgentMessage(
      sessionId,
      wrapped,
      args.attachments as AttachmentRequest[] | undefined,
    );
    if (delivery === 'delivered') {
      return successResponse(`Message delivered to session ${sessionId}; it will start processing independently now.`);
    }
    return successResponse(
      `Message queued for session ${sessionId} — it is currently processing another turn. It will handle your message ` +
        'after the current turn finishes. Do not assume it was read yet; wait for a reply or query status before ' +
        'concluding anything.',
    );
  },
);
