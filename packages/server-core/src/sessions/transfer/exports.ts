import { generateConversationSummary } from '@velto/shared/agent/conversation/conversation-summary';
import type { RemoteSessionTransferPayload } from '@velto/shared/protocol/sessions';
import { serializeSession, type SessionBundle } from '@velto/shared/sessions/bundles/bundle';
import { turnAnchorsSettled } from '@velto/shared/sessions/turn-anchors';
import { withinLimit } from '@velto/shared/utils/within-limit';
import { folderOf } from '../records/anchors.ts';
import type { SessionParts } from '../agents/session-parts.ts';
import { resolveContext } from '../records/backend-context.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import { spokenMessages } from '../records/message-records.ts';
import type { ManagedSession } from '../types.ts';

/** A copy does without its summary, and whoever sends it waits in front of a dialog that stays until then. */
const SUMMARY_LIMIT_MS = 20_000;

/** What leaves a workspace of a session; null for one that is unknown, belongs elsewhere or still works. */

export async function exportSession(
  engine: SessionParts,
  id: string,
  workspaceId: string,
): Promise<SessionBundle | null> {
  const session = await atRest(engine, id, workspaceId);
  if (!session) return null;
  await turnAnchorsSettled(folderOf(session));
  const bundle = await serializeSession(session.workspace.rootPath, id);
  // Deleted meanwhile, it would lack the files that were gone already.
  if (!bundle || session.isDeleted) {
    sessionLogger().error(`Failed to serialize session ${id}`);
    return null;
  }
  // A chat on the default connection names none, and the importer could not tell which backend holds it.
  if (session.sdkSessionId) {
    bundle.session.header.llmConnection ??= resolveContext(session).connection?.slug;
  }
  return bundle;
}

/** For a server whose backends cannot continue the conversation itself. */
export async function exportSummary(
  engine: SessionParts,
  id: string,
  workspaceId: string,
): Promise<RemoteSessionTransferPayload | null> {
  const session = await atRest(engine, id, workspaceId);
  if (!session) return null;
  const summary = await summarise(engine, session);
  if (!summary?.trim()) {
    sessionLogger().warn(`Failed to generate remote transfer summary for ${id}`);
    return null;
  }
  const { name, sessionStatus, labels, permissionMode } = session;
  return { sourceSessionId: id, name, sessionStatus, labels, permissionMode, summary };
}

/** The session, once its files are current. */
async function atRest(engine: SessionParts, id: string, workspaceId: string): Promise<ManagedSession | undefined> {
  const { sessions, history } = engine;
  const session = sessions.get(id);
  const refuse = (reason: string) => void sessionLogger().warn(`Cannot export session ${id}: ${reason}`);
  if (!session) return refuse('not found');
  if (session.workspace.id !== workspaceId) return refuse('it belongs to another workspace');
  if (session.isProcessing) return refuse('it is still processing');
  await (session.messagesLoaded ? history.save(session) : history.flush(id));
  return session;
}

async function summarise(engine: SessionParts, session: ManagedSession): Promise<string | null> {
  await engine.history.readAhead(session);
  engine.history.ensureLoaded(session);
  const messages = spokenMessages(session.messages);
  if (!messages.length) return null;
  const agent = await engine.agents.createTemporary(session, 'remote-transfer-summary');
  try {
    return await generateConversationSummary(messages, (prompt) =>
      withinLimit(SUMMARY_LIMIT_MS, 'The model gave no summary in time', agent.runMiniCompletion(prompt)),
    );
  } finally {
    agent.dispose();
  }
}
