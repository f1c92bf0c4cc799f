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
export class SessionExports {
  readonly #engine: SessionParts;

  constructor(engine: SessionParts) {
    this.#engine = engine;
  }

  async bundle(sessionId: string, workspaceId: string): Promise<SessionBundle | null> {
    const session = await this.#atRest(sessionId, workspaceId);
    if (!session) return null;
    await turnAnchorsSettled(folderOf(session));
    const bundle = await serializeSession(session.workspace.rootPath, sessionId);
    // Deleted meanwhile, it would lack the files that were gone already.
    if (!bundle || session.isDeleted) {
      sessionLogger().error(`Failed to serialize session ${sessionId}`);
      return null;
    }
    // A chat on the default connection names none, and the importer could not tell which backend holds it.
    if (session.sdkSessionId) {
      bundle.session.header.llmConnection ??= resolveContext(session).connection?.slug;
    }
    return bundle;
  }

  /** For a server whose backends cannot continue the conversation itself. */
  async summary(sessionId: string, workspaceId: string): Promise<RemoteSessionTransferPayload | null> {
    const session = await this.#atRest(sessionId, workspaceId);
    if (!session) return null;
    const summary = await this.#summarise(session);
    if (!summary?.trim()) {
      sessionLogger().warn(`Failed to generate remote transfer summary for ${sessionId}`);
      return null;
    }
    const { name, sessionStatus, labels, permissionMode } = session;
    return { sourceSessionId: sessionId, name, sessionStatus, labels, permissionMode, summary };
  }

  /** The session, once its files are current. */
  async #atRest(sessionId: string, workspaceId: string): Promise<ManagedSession | undefined> {
    const { sessions, history } = this.#engine;
    const session = sessions.get(sessionId);
    const refuse = (reason: string) => void sessionLogger().warn(`Cannot export session ${sessionId}: ${reason}`);
    if (!session) return refuse('not found');
    if (session.workspace.id !== workspaceId) return refuse('it belongs to another workspace');
    if (session.isProcessing) return refuse('it is still processing');
    await (session.messagesLoaded ? history.save(session) : history.flush(sessionId));
    return session;
  }

  async #summarise(session: ManagedSession): Promise<string | null> {
    await this.#engine.history.readAhead(session);
    this.#engine.history.ensureLoaded(session);
    const messages = spokenMessages(session.messages);
    if (!messages.length) return null;
    const agent = await this.#engine.agents.createTemporary(session, 'remote-transfer-summary');
    try {
      return await generateConversationSummary(messages, (prompt) =>
        withinLimit(SUMMARY_LIMIT_MS, 'The model gave no summary in time', agent.runMiniCompletion(prompt)),
      );
    } finally {
      agent.dispose();
    }
  }
}
