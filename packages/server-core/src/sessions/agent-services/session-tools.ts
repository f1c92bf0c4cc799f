import { registerSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import { loadLabelConfig } from '@velto/shared/labels/config';
import { resolveSessionLabels } from '@velto/shared/labels/resolve';
import { loadStatusConfig } from '@velto/shared/statuses/store';
import type {
  AgentMessageDelivery,
  AttachmentRequest,
  FlowServices,
  ListedTask,
  MessagingServices,
  SelfManagement,
  SessionFilter,
  SessionInfo,
  SessionPage,
  StatusResolution,
} from '@velto/session-tools-core/engine-services';
import { engineError } from '@velto/shared/i18n/say';
import { readAgentAttachments } from '../agents/agent-attachments.ts';
import type { SessionTurns } from '../turns/session-turns.ts';
import type { ManagedSession } from '../types.ts';

const DEFAULT_PAGE = 20;
const MAX_PAGE = 100;

type Listed = Pick<ManagedSession, 'id' | 'name' | 'labels' | 'sessionStatus' | 'createdAt' | 'projectId' | 'folderId'>;

/** A new chat has none until somebody sets one. */
const statusOf = ({ sessionStatus }: Pick<Listed, 'sessionStatus'>) => sessionStatus || 'todo';

const toListed = ({ id, name, labels, sessionStatus, createdAt, projectId, folderId }: Listed) => ({
  id,
  name: name || id,
  labels: labels ?? [],
  status: statusOf({ sessionStatus }),
  createdAt: createdAt ?? 0,
  projectId,
  folderId,
});

function toInfo(session: ManagedSession): SessionInfo {
  const { permissionMode = 'ask', workingDirectory, llmConnection, model, agent } = session;
  return { ...toListed(session), permissionMode, workingDirectory, llmConnection, model, isActive: agent !== null };
}

const SORT: Readonly<Record<string, (a: Listed, b: Listed) => number>> = {
  recent: (a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0),
  name: (a, b) => (a.name ?? '').localeCompare(b.name ?? ''),
  status: (a, b) => statusOf(a).localeCompare(statusOf(b)),
};

/** One page of the sessions that pass the filter. */
function pageOfSessions(sessions: Listed[], filter: SessionFilter): SessionPage {
  const { status, label, search, sortBy = 'recent' } = filter;
  const found = sessions.filter(
    (session) =>
      (!status || statusOf(session) === status) &&
      (!label || session.labels?.includes(label)) &&
      (!search || session.name?.toLowerCase().includes(search.toLowerCase())),
  );
  const order = SORT[sortBy];
  const sorted = order ? found.toSorted(order) : found;
  const offset = filter.offset ?? 0;
  const page = sorted.slice(offset, offset + Math.min(filter.limit ?? DEFAULT_PAGE, MAX_PAGE));
  return { total: found.length, returned: page.length, sessions: page.map(toListed) };
}

function listTasks({ background }: ManagedSession): ListedTask[] {
  return [...background.tasks.values()].map(({ taskId, intent, status, startTime, elapsedSeconds, completedAt }) => {
    const end = status === 'running' ? Date.now() : (completedAt ?? Date.now());
    const seconds = elapsedSeconds ?? Math.max(0, Math.round((end - startTime) / 1000));
    return { taskId, intent, status, startTime, elapsedSeconds: seconds, completedAt };
  });
}

/** By id, else by the name that the user sees. */
export function resolveStatus(rootPath: string, text: string): StatusResolution {
  const { statuses } = loadStatusConfig(rootPath);
  const available = statuses.map(({ id }) => id);
  const found =
    statuses.find(({ id }) => id === text) ?? statuses.find(({ label }) => label.toLowerCase() === text.toLowerCase());
  return found ? { resolved: found.id, available, category: found.category } : { resolved: null, available };
}

/** Settles as soon as the message is stored: its turn may take hours, and the sender is promised not to wait. */
async function sendToSession(
  engine: SessionTurns,
  sender: ManagedSession,
  sessionId: string,
  message: string,
  requested?: AttachmentRequest[],
): Promise<AgentMessageDelivery> {
  const target = engine.sessions.get(sessionId);
  if (!target) throw engineError('engine.session.notFound', { id: sessionId ?? '' });
  const attachments = await readAgentAttachments(sender, requested, 'send_agent_message');
  const targetBusy = target.isProcessing;
  await engine.inbox.report(target, { message, attachments, purpose: 'agent' });
  return { delivery: targetBusy ? 'queued' : 'delivered', targetBusy };
}

/** The tools look up each function under its name with "Fn". */
export function offerToTools(sessionId: string, functions: SelfManagement | FlowServices | MessagingServices): void {
  const named = Object.entries(functions).map(([name, use]) => [`${name}Fn`, use]);
  registerSessionScopedToolCallbacks(sessionId, Object.fromEntries(named));
}

/** Gives the tools of a session's agent their ways into the engine. */
export function registerSessionTools(engine: SessionTurns, own: ManagedSession): void {
  const { rootPath, id: workspaceId } = own.workspace;
  const find = (sessionId?: string | null) => engine.sessions.get(sessionId ?? own.id);
  /** An agent must not believe that it changed a session that does not exist. */
  const findOrThrow = (sessionId?: string | null) => {
    const session = find(sessionId);
    if (!session) throw engineError('engine.session.notFound', { id: sessionId ?? '' });
    return session;
  };
  const functions: Required<SelfManagement> = {
    getSessionInfo(sessionId) {
      const session = find(sessionId);
      return session ? toInfo(session) : null;
    },
    listSessions(filter) {
      const sessions = [...engine.sessions.values()];
      return pageOfSessions(
        sessions.filter(({ workspace, hidden }) => workspace.id === workspaceId && !hidden),
        filter,
      );
    },
    listBackgroundTasks(sessionId) {
      const session = find(sessionId);
      return session ? listTasks(session) : [];
    },
    resolveLabels: (labels) => resolveSessionLabels(labels, loadLabelConfig(rootPath).labels),
    resolveStatus: (status) => resolveStatus(rootPath, status),
    setSessionLabels: async (sessionId, labels) =>
      engine.properties.set(findOrThrow(sessionId), 'labels', labels, own.permissionMode ?? 'ask'),
    setSessionStatus: async (sessionId, status) =>
      engine.properties.set(findOrThrow(sessionId), 'sessionStatus', status, own.permissionMode ?? 'ask'),
    sendAgentMessage: (sessionId, message, attachments) => sendToSession(engine, own, sessionId, message, attachments),
  };
  offerToTools(own.id, functions);
  registerSessionScopedToolCallbacks(own.id, {
    ...engine.browser.toolCallbacks(own),
    activateSourceInSessionFn: (slug: string) => engine.sources.activateTested(own, slug),
  });
}
