import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import type { Workspace } from '@velto/shared/config/types';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { agentWordsAfter } from '@velto/shared/permissions/reach';
import type {
  CreateSessionOptions,
  ImportRemoteSessionTransferResult,
  ImportSessionResult,
} from '@velto/shared/protocol/sessions';
import { restoreSession, type SessionBundle } from '@velto/shared/sessions/bundles/bundle';
import { generateSessionId, getSessionPath } from '@velto/shared/sessions/paths';
import { loadSessionInSlices } from '@velto/shared/sessions/storage';
import type { StoredSession } from '@velto/shared/sessions/types';
import { loadWorkspaceSources } from '@velto/shared/sources/storage';
import { validateSessionStatus } from '@velto/shared/statuses/store';
import { loadWorkspaceConfig } from '@velto/shared/workspaces/config';
import { createManagedSession, registerSession } from '../records/managed-session.ts';
import { copiedMessages } from '../records/message-records.ts';
import { workspaceModel } from '../records/new-session-fields.ts';
import type { SessionRecords } from '../records/records.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import { continueAsFork } from '../transfer/continue-as-fork.ts';
import { readBundle, readTransferPayload, type CarriedHeader } from '../transfer/incoming.ts';
import type { ManagedSession } from '../types.ts';
import type { SessionLifecycle } from './lifecycle.ts';

type Engine = SessionRecords & { lifecycle: SessionLifecycle };

/** "move" keeps the session's id; "fork" makes a copy beside which the original may go on. */
export type ImportMode = 'move' | 'fork';

/** Sessions that come from elsewhere. An import that fails leaves nothing behind. */

export async function importSession(
  engine: Engine,
  workspaceId: string,
  given: unknown,
  mode: ImportMode,
): Promise<ImportSessionResult> {
  const { bundle, header } = readBundle(given);
  const workspace = getWorkspaceByNameOrId(workspaceId);
  if (!workspace) throw new Error(`Workspace ${workspaceId} not found`);
  const warnings = sourceWarnings(workspace, header);
  const id = mode === 'move' ? bundle.session.header.id : generateSessionId(workspace.rootPath);
  const session = await restore(engine, workspace, id, bundle, header);

  await complete(engine, session, async () => {
    if (mode === 'move') warnings.push(...dropMissingConnection(session));
    else await continueAsFork(session, bundle, engine.sessions.get(bundle.session.header.id));
    if (!session.llmConnection) dropMissingModel(session);
  });
  sessionLogger().info(`Imported session ${bundle.session.header.id} as ${id} (${mode})`, {
    files: bundle.files.length,
    summaryLength: session.transferredSessionSummary?.length ?? 'none',
    warnings,
  });
  return warnings.length ? { sessionId: id, warnings } : { sessionId: id };
}

/** A session without messages, whose first turn is told the summary. */
export async function importSummary(
  engine: Engine,
  workspaceId: string,
  given: unknown,
): Promise<ImportRemoteSessionTransferResult> {
  const { summary, permissionMode = 'ask', ...options } = readTransferPayload(given);
  const { lifecycle, sessions } = engine;
  const agentWords = agentWordsAfter({}, options, permissionMode);
  const fields: CreateSessionOptions = { ...options, permissionMode, agentWords };
  const { id } = await lifecycle.create(workspaceId, fields, { emitCreatedEvent: false });
  const session = sessions.get(id);
  if (!session) throw new Error(`Transferred session ${id} was not created`);
  await complete(engine, session, async () => {
    session.transferredSessionSummary = summary;
    session.transferredSessionSummaryApplied = false;
  });
  return { sessionId: id };
}

async function restore(
  engine: Engine,
  workspace: Workspace,
  id: string,
  bundle: SessionBundle,
  header: CarriedHeader,
): Promise<ManagedSession> {
  if (engine.sessions.has(id)) throw new Error(`Session ${id} already exists in target workspace`);
  const { rootPath } = workspace;
  const record: StoredSession = {
    ...header,
    id,
    workspaceRootPath: rootPath,
    // The exporter's names a folder of its machine.
    sdkCwd: getSessionPath(rootPath, id),
    lastUsedAt: Date.now(),
    permissionMode: header.permissionMode ?? 'ask',
    // Nobody here knows who chose them.
    agentWords: agentWordsAfter({}, header, header.permissionMode ?? 'ask'),
    // The exporter's may be one of its own, under which nobody would look for the chat here.
    sessionStatus: validateSessionStatus(rootPath, header.sessionStatus),
    // Until the import is complete the conversation of the original must not be named: a crash would keep it.
    sdkSessionId: id === bundle.session.header.id ? header.sdkSessionId : undefined,
    messages: bundle.session.messages.map(({ isQueued: _isQueued, ...message }) => message),
  };
  const written = await restoreSession(rootPath, record, bundle);
  // Reading puts this machine's folders into the portable paths.
  const { messages, ...fields } = (await loadSessionInSlices(rootPath, id)) ?? written;
  const session = createManagedSession(fields, workspace, {
    messages: copiedMessages(messages),
    messagesLoaded: true,
  });
  registerSession(engine, session);
  return session;
}

async function complete(engine: Engine, session: ManagedSession, adjust: () => Promise<void>): Promise<void> {
  const { history, lifecycle, events } = engine;
  try {
    await adjust();
    await history.save(session);
  } catch (error) {
    await lifecycle.discard(session);
    throw error;
  }
  events.emit(session, 'session_created', {});
}

/** Missing sources stay enabled, and work once the workspace has them. */
function sourceWarnings({ rootPath }: Workspace, { enabledSourceSlugs = [] }: CarriedHeader): string[] {
  const present = new Set(loadWorkspaceSources(rootPath).map(({ config }) => config.slug));
  const missing = enabledSourceSlugs.filter((slug) => !present.has(slug));
  return missing.length ? [`Sources not available in target workspace: ${missing.join(', ')}`] : [];
}

function dropMissingConnection(session: ManagedSession): string[] {
  const slug = session.llmConnection;
  if (!slug || getLlmConnection(slug)) return [];
  session.llmConnection = undefined;
  session.connectionLocked = false;
  return [`LLM connection "${slug}" not found in target — session will use default`];
}

/** The default connection here may have none of the exporter's models, and would refuse every message. */
function dropMissingModel(session: ManagedSession): void {
  const defaults = loadWorkspaceConfig(session.workspace.rootPath)?.defaults;
  session.model = workspaceModel({ ...defaults, model: session.model }, undefined);
}
