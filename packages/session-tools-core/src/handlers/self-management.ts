/*
 * Lets a model act on sessions: change labels and status, look sessions up, list background tasks
 * and message another session. Each handler is built by `withMember`, which takes one optional
 * function from the context, refuses when it is absent and otherwise runs the body under
 * `attempt`. An omitted session id goes to that function as undefined, and the answer then speaks
 * of the current session or names the context's own id. Labels and status are resolved before they
 * are written, so a rejected value changes nothing.
 */
import { z } from 'zod';
import type { LabelResolution, ListedTask, SelfManagement } from '../engine-services.ts';
import { attempt, errorResponse, jsonResponse, successResponse, type ToolResult } from '../response.ts';
import type { SessionToolContext } from '../types.ts';
import { sessionId } from './fields.ts';

/** Models leave an argument out by an empty text, too. */
const named = (id: string | undefined) => id || undefined;
const target = (id: string | undefined) => (id ? `session ${id}` : 'current session');

/** A tool whose way into the engine may be missing; what it throws becomes the answer. */
function withMember<Name extends keyof SelfManagement, Args>(
  tool: string,
  member: Name,
  failure: string,
  run: (
    use: NonNullable<SelfManagement[Name]>,
    args: Args,
    context: SessionToolContext,
  ) => ToolResult | Promise<ToolResult>,
) {
  return async (context: SessionToolContext, args: Args): Promise<ToolResult> => {
    // Looked up at each call, so one handler can work in one context and refuse in another. The
    // function is then called apart from the context, so it cannot rely on `this`.
    const use = context[member] as NonNullable<SelfManagement[Name]> | undefined;
    if (!use) return errorResponse(`${tool} is not available in this context.`);
    // The call is wrapped in a function so that `attempt` is already running when `run` starts;
    // passed as a plain argument, a synchronous throw would come before it.
    return attempt(failure, () => run(use, args, context));
  };
}

/**
 * Lists the rejected entries in the order given. An entry with no recorded reason, say "bug" with
 * empty `reasons`, reads `"bug" — unknown label`.
 */
function describeRejection({ unknown, available, reasons = {} }: LabelResolution): string {
  return [
    'Labels rejected:',
    ...unknown.map((entry) => `  - "${entry}" — ${reasons[entry] ?? 'unknown label'}`),
    '',
    `Available label IDs: ${available.join(', ')}.`,
    'Use "id::value" only for labels configured with a valueType (number, date, string, or link).',
  ].join('\n');
}

export const SetSessionLabelsSchema = z.object({
  sessionId,
  labels: z.array(z.string()).describe('Label ids, or "id::value" for labels with a value; replaces all labels'),
});

export const handleSetSessionLabels = withMember(
  'set_session_labels',
  'setSessionLabels',
  'set labels',
  async (setSessionLabels, args: z.output<typeof SetSessionLabelsSchema>, { resolveLabels }) => {
    const given = args.labels;
    const resolution = resolveLabels?.(given);
    // One unknown label rejects the whole call before the write. As the write replaces all labels,
    // setting just the known ones would drop others unnoticed.
    if (resolution?.unknown.length) return errorResponse(describeRejection(resolution));
    const labels = resolution?.resolved ?? given;
    const id = named(args.sessionId);
    await setSessionLabels(id, labels);
    // An empty list is a valid request that removes every label, so it gets its own wording
    // instead of an empty enumeration.
    if (!labels.length) return successResponse(`Labels cleared on ${target(id)}.`);
    return successResponse(`Labels set on ${target(id)}: ${labels.join(', ')}`);
  },
);

export const SetSessionStatusSchema = z.object({
  sessionId,
  status: z.string().describe('Id or name of a status'),
});

export const handleSetSessionStatus = withMember(
  'set_session_status',
  'setSessionStatus',
  'set status',
  async (setSessionStatus, args: z.output<typeof SetSessionStatusSchema>, { resolveStatus }) => {
    const given = args.status;
    const resolution = resolveStatus?.(given);
    // Without a resolver the status is passed on as given; with one, an unresolved status ends
    // here and the answer offers the ids to choose from.
    if (resolution && !resolution.resolved) {
      return errorResponse(`Unknown status: "${given}". Available status IDs: ${resolution.available.join(', ')}`);
    }
    const status = resolution?.resolved ?? given;
    // The category comes with the resolution, so a closed status is refused whether it was given
    // by id or by name. This has to stay ahead of the write.
    if (resolution?.category === 'closed') {
      return errorResponse(
        `Refusing to set the closed status "${status}". Closing a task (done/cancelled) is the user's decision — ` +
          'leave it for them to do on the board. If the work is ready for review, set an open status such as ' +
          '"needs-review" instead.',
      );
    }
    const id = named(args.sessionId);
    await setSessionStatus(id, status);
    return successResponse(`Status set to "${status}" on ${target(id)}.`);
  },
);

export const GetSessionInfoSchema = z.object({ sessionId });

export const handleGetSessionInfo = withMember(
  'get_session_info',
  'getSessionInfo',
  'get session info',
  (getSessionInfo, args: z.output<typeof GetSessionInfoSchema>, { sessionId: own }) => {
    const id = named(args.sessionId);
    const info = getSessionInfo(id);
    // When no id was asked for, the error names the context's own session, so the text never shows
    // "undefined".
    return info ? jsonResponse(info) : errorResponse(`Session not found: ${id ?? own}`);
  },
);

/**
 * A `limit` of 0 or 2.5 fails validation, while 500 passes: neither the default nor the cap in its
 * description is applied here.
 */
export const ListSessionsSchema = z.object({
  status: z.string().optional().describe('Id of a status'),
  label: z.string().optional().describe('As sessions carry it: the id of a label, or "id::value"'),
  search: z.string().optional().describe('Part of the name'),
  sortBy: z.enum(['recent', 'name', 'status']).optional(),
  limit: z.number().int().min(1).optional().describe('20 by default; no page holds more than 100'),
  offset: z.number().int().min(0).optional(),
});

/**
 * Filtering, sorting and paging are left to the engine function, which gets the validated
 * arguments unchanged.
 */
export const handleListSessions = withMember(
  'list_sessions',
  'listSessions',
  'list sessions',
  (listSessions, filter: z.output<typeof ListSessionsSchema>) => jsonResponse(listSessions(filter)),
);

/**
 * Groups three end states as finished: one running, one orphaned, one completed and one failed
 * task give "4 background task(s)" with "1 running, 1 orphaned, 2 finished." The explanation
 * follows only if something is orphaned.
 */
function summariseTasks(id: string, tasks: ListedTask[]): string {
  const count = (...statuses: ListedTask['status'][]) => tasks.filter(({ status }) => statuses.includes(status)).length;
  const orphaned = count('orphaned');
  const finished = count('completed', 'failed', 'stopped');
  const counts = `${count('running')} running, ${orphaned} orphaned, ${finished} finished.`;
  const why = orphaned
    ? ' Orphaned tasks were terminated when their owning turn ended (the per-turn subprocess was torn down); ' +
      'their in-process state was lost.'
    : '';
  return `${tasks.length} background task(s) for session ${id}: ${counts}${why}`;
}

export const ListBackgroundTasksSchema = z.object({ sessionId });

export const handleListBackgroundTasks = withMember(
  'list_background_tasks',
  'listBackgroundTasks',
  'list background tasks',
  (listBackgroundTasks, args: z.output<typeof ListBackgroundTasksSchema>, { sessionId: own }) => {
    const asked = named(args.sessionId);
    const tasks = listBackgroundTasks(asked);
    // Serves the wording only; the engine function above was given `asked`, which may be
    // undefined.
    const id = asked ?? own;
    if (tasks.length) return successResponse(`${summariseTasks(id, tasks)}\n\n${JSON.stringify(tasks, null, 2)}`);
    return successResponse(
      `No background tasks are tracked for session ${id}. This means none were launched, ` +
        'or they finished and were already reported.',
    );
  },
);

/**
 * `sessionId` is required here, as a message has no default target. Blank text passes the schema
 * and is caught in the handler.
 */
export const SendAgentMessageSchema = z.object({
  sessionId: z.string().describe('The session that gets the message'),
  message: z.string(),
  attachments: z.array(z.object({ path: z.string(), name: z.string().optional() })).optional(),
});

export const handleSendAgentMessage = withMember(
  'send_agent_message',
  'sendAgentMessage',
  'send message',
  async (sendAgentMessage, args: z.output<typeof SendAgentMessageSchema>, { sessionId: own, getSessionInfo }) => {
    const { message, attachments } = args;
    // Trimmed before the comparison with `own`, so the session's own id padded with spaces is
    // still recognised and refused.
    const id = args.sessionId.trim();
    if (!id) return errorResponse('sessionId is required.');
    if (!message.trim()) return errorResponse('message is required.');
    if (id === own) {
      return errorResponse('Cannot send a message to your own session. Use a different sessionId.');
    }
    // Called without an id to describe the sending session. If the lookup is missing or yields no
    // name, the id stands in: session "a1" signs as `"a1" (a1)`.
    const sender = getSessionInfo?.()?.name ?? own;
    const header = `[Message from session "${own}" (${sender})]`;
    const hint = `Use send_agent_message with sessionId "${own}" to reply.`;
    // The receiver sees this as ordinary message text, so sender and way to reply must be written
    // into it. The message itself follows the rule untrimmed.
    const wrapped = [header, hint, '', '---', '', message].join('\n');
    const { delivery } = await sendAgentMessage(id, wrapped, attachments);
    // Any other delivery value is reported as queued, the answer that promises less.
    if (delivery === 'delivered') {
      return successResponse(`Message delivered to session ${id}; it will start processing independently now.`);
    }
    return successResponse(
      `Message queued for session ${id} — it is currently processing another turn. It will handle your message ` +
        'after the current turn finishes. Do not assume it was read yet; wait for a reply or query status before ' +
        'concluding anything.',
    );
  },
);
