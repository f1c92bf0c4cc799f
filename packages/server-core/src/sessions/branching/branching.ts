import { isPathSegment } from '@velto/core/path-segment';
import type { BackendContext } from '@velto/shared/agent/backend/factory';
import type { Workspace } from '@velto/shared/config/types';
import { agentWordsAfter, reachOf, type AgentWords } from '@velto/shared/permissions/reach';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { loadSessionInSlices } from '@velto/shared/sessions/storage';
import type { StoredMessage } from '@velto/shared/sessions/types';
import { engineError } from '@velto/shared/i18n/say';
import { hasRemovedConnection } from '../agents/connection-error.ts';
import type { SessionParts } from '../agents/session-parts.ts';
import { copiedMessages } from '../records/message-records.ts';
import type { ManagedSession } from '../types.ts';
import { copyAnchors, folderOf, loadAnchors } from '../records/anchors.ts';
import { resolveContext } from '../records/backend-context.ts';
import { takeFilesAlong } from './branch-files.ts';
import { planFork, type ForkFields } from './plan-fork.ts';

export interface ValidatedBranch {
  sourceMessageId: string;
  parentFolder: string;
  messages: StoredMessage[];
  backend: BackendContext;
  fork: ForkFields;
  /** The parent's connection, also a removed one: the branch holds the same conversation. */
  llmConnection?: string;
  /** The parent's project, whose instructions are those of the conversation. */
  projectId?: string;
  agentWords?: AgentWords;
}

/** New sessions that go on from a message of another. The parent is only read. */

/** Before anything is created; nothing when the options ask for no branch. */
export async function validateBranch(
  engine: SessionParts,
  workspace: Workspace,
  options: CreateSessionOptions,
): Promise<ValidatedBranch | undefined> {
  const { branchFromSessionId: parentId, branchFromMessageId: messageId } = options;
  if (!parentId && !messageId) return undefined;
  if (!parentId || !messageId) throw invalid('both branchFromSessionId and branchFromMessageId are required');
  const { rootPath } = workspace;
  const live = engine.sessions.get(parentId);
  if (live && live.workspace.rootPath !== rootPath) throw invalid('source session belongs to a different workspace');

  await engine.history.flush(parentId);
  const stored = isPathSegment(parentId) ? await loadSessionInSlices(rootPath, parentId) : undefined;
  if (!stored) throw invalid(`source session ${parentId} not found`);
  const parent = live ?? stored;
  const backend = backendOf(rootPath, options.llmConnection);
  if (backendKey(backend) !== backendKey(backendOf(rootPath, parent.llmConnection))) {
    throw engineError('engine.branch.otherProvider');
  }
  const end = stored.messages.findIndex(({ id }) => id === messageId) + 1;
  if (!end) throw invalid(`message ${messageId} not found in source session`);
  const sdkSessionId = parent.sdkSessionId ?? stored.sdkSessionId;
  if (!sdkSessionId) {
    throw engineError('engine.branch.notYet');
  }

  const parentFolder = getSessionPath(rootPath, parentId);
  const messages = stored.messages.slice(0, end);
  const canFork = backend.provider !== 'cursor';
  const isAtEnd = end === stored.messages.length && !live?.isProcessing;
  const fork = planFork({
    messages,
    anchors: canFork ? await loadAnchors(backend.provider, parentFolder, sdkSessionId) : new Map(),
    wholeConversationId: canFork && isAtEnd ? sdkSessionId : undefined,
    sdkCwd: parent.sdkCwd,
  });
  const llmConnection = parent.llmConnection ?? backend.connection?.slug;
  const { projectId } = parent;
  // The branch's name is made of the parent's.
  const agentWords = agentWordsAfter(parent, options, reachOf(parent.name, parent.agentWords));
  return { sourceMessageId: messageId, parentFolder, messages, backend, fork, llmConnection, projectId, agentWords };
}

/** Makes a session that was just created the branch. */
export async function establishBranch(
  engine: SessionParts,
  session: ManagedSession,
  branch: ValidatedBranch,
): Promise<void> {
  const { sourceMessageId, parentFolder, messages, backend, fork, llmConnection, projectId, agentWords } = branch;
  const isFork = fork.branchFromSdkSessionId !== undefined;
  const folder = folderOf(session);
  const ownMessages = await takeFilesAlong(messages, parentFolder, folder);
  Object.assign(session, {
    ...fork,
    // The parent was reset to its own folder, which goes when it is deleted.
    ...(session.workingDirectory === parentFolder && { workingDirectory: folder, sdkCwd: folder }),
    messages: copiedMessages(ownMessages),
    branchFromMessageId: sourceMessageId,
    branchFromSessionPath: parentFolder,
    branchContextStrategy: isFork ? 'sdk-fork' : 'seeded-fresh-session',
    // A later change of the default must not hand the fork to a backend that cannot read it.
    llmConnection,
    projectId: session.projectId ?? projectId,
    agentWords,
    connectionLocked: Boolean(backend.connection),
  } satisfies Partial<ManagedSession>);
  const messageIds = messages.map(({ id }) => id);
  if (isFork) await copyAnchors(backend.provider, parentFolder, folder, messageIds);
  await engine.history.save(session);
  await preflight(engine, session, backend);
}

/** Only the coding agent can fork ahead of a turn; for the others, waiting for an agent would prove nothing. */
async function preflight(engine: SessionParts, session: ManagedSession, { provider }: BackendContext): Promise<void> {
  const { agents } = engine;
  if (provider !== 'pi' || hasRemovedConnection(session)) return void agents.warm(session.id);
  const agent = await agents.getOrCreate(session);
  await agent.ensureBranchReady?.();
}

const invalid = (reason: string) => new Error(`Invalid branch request: ${reason}`);

const backendOf = (rootPath: string, llmConnection: string | undefined): BackendContext =>
  resolveContext({ workspace: { rootPath }, llmConnection });

/** The same for backends that can continue one another's conversations. */
function backendKey({ provider, connection }: BackendContext): string {
  const isPi = provider === 'pi';
  const providerType = connection?.providerType ?? (isPi ? 'pi' : 'anthropic');
  return [provider, providerType, isPi ? connection?.piAuthProvider : ''].join(' ');
}
