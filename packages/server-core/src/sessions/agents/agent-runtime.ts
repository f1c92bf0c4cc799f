import { setTimeout as wait } from 'node:timers/promises';
import { providerTypeToAgentProvider } from '@velto/shared/agent/backend/capabilities';
import type { AgentAttachment } from '@velto/shared/agent/backend/types';
import type { BackendContext } from '@velto/shared/agent/backend/factory';
import { unregisterSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import { isConnectionAuthenticated } from '@velto/shared/auth/state';
import { resetManagedAnthropicAuthEnvVars } from '@velto/shared/config/llm/auth-env';
import { getLlmConnections } from '@velto/shared/config/llm/llm-connection-store';
import { toCustomModel } from '@velto/shared/config/llm/llm-connections';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { resetSummarizationClient } from '@velto/shared/utils/summarize';
import { engineError, say, tell } from '@velto/shared/i18n/say';
import type { SessionAgent } from '../agent.ts';
import { hasLiveBackgroundTasks, type BackgroundTasks } from '../background/background-tasks.ts';
import { resolveContext } from '../records/backend-context.ts';
import type { SessionRecords } from '../records/records.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { SessionSources } from '../sources/session-sources.ts';
import type { ManagedSession, Turn } from '../types.ts';
import { coreConfigOf, filterAttachmentsForModelInput, miniModelOf } from './agent-config.ts';
import { AgentStarts } from './agent-starts.ts';
import { ConnectionError, ConnectionRemovedError, hasRemovedConnection } from './connection-error.ts';
import { createRealAgent, createTemporaryAgent, hostRuntime, loadBackends, type CreateAgent } from './create-agent.ts';
import { IdleAgents } from './idle-agents.ts';
import { buildBackendRuntimeSignature, buildRestartRequiredSignature } from './runtime-signature.ts';
import { prepareToolIcons } from './tool-display.ts';

type Engine = SessionRecords & { background: BackgroundTasks; sources: SessionSources };

/** Work in the background may die without a word, and resting agents have to let their processes go. */
const WATCH_MS = 60_000;

/** A script makes its next chat sooner than this; a program started for each of hundreds would hold everybody up. */
const HASTE_MS = 200;

type AgentPlace = Pick<ManagedSession, 'id' | 'workspace' | 'llmConnection' | 'model'>;

interface Signatures {
  runtime: string;
  restart: string;
}

/** A new chat's agent is built while the user still sets the chat up. */
function applySettings(session: ManagedSession, agent: SessionAgent): void {
  const { permissionMode = 'ask', thinkingLevel, workingDirectory, sdkCwd } = session;
  agent.setPermissionMode(permissionMode);
  if (thinkingLevel) agent.setThinkingLevel(thinkingLevel);
  if (workingDirectory) agent.updateWorkingDirectory(workingDirectory);
  if (sdkCwd) agent.updateSdkCwd?.(sdkCwd);
}

/** Builds the agents of sessions when they are first needed and keeps them in step with their connections. */
export class AgentRuntime {
  readonly #engine: Engine;
  readonly #createAgent: CreateAgent;
  readonly #building = new Map<string, Promise<void>>();
  readonly #refreshing = new Map<string, Promise<void>>();
  /** What the live agent of each session was built or last refreshed with. */
  readonly #signatures = new WeakMap<SessionAgent, Signatures>();
  /** How often each connection was set up anew. No record shows a new key, and a running agent holds the old one. */
  readonly #setups = new Map<string | undefined, number>();
  readonly #idle: IdleAgents;
  readonly starts = new AgentStarts();
  #watch: NodeJS.Timeout | undefined;
  /** The one that somebody last began to write to. */
  #expected?: ManagedSession;

  constructor(engine: Engine, createAgent: CreateAgent = createRealAgent) {
    this.#engine = engine;
    this.#createAgent = createAgent;
    this.#idle = new IdleAgents(engine.sessions);
  }

  /** What an agent may be built with. */
  #contextForAgent(session: AgentPlace): BackendContext {
    const context = resolveContext(session);
    if (context.connection && hasRemovedConnection(session)) throw new ConnectionRemovedError(context.connection.name);
    return context;
  }

  /**
   * The user's next message after the refusal is their consent to the connection that it named. One that waited was
   * written before.
   */
  replaceRemovedConnection(session: ManagedSession, { isReplay }: Pick<Turn, 'isReplay'>): void {
    const { connection } = resolveContext(session);
    if (!connection || !hasRemovedConnection(session)) return;
    if (session.offeredConnection === connection.slug && !isReplay) {
      return this.#engine.properties.keepConnection(session, connection.slug);
    }
    session.offeredConnection = connection.slug;
    throw new ConnectionRemovedError(connection.name);
  }

  async getOrCreate(session: ManagedSession): Promise<SessionAgent> {
    for (;;) {
      await this.#building.get(session.id);
      // Also one that was just built: its connection or model may have changed meanwhile.
      await this.refresh(session, 'before use');
      if (session.agent) return session.agent;
      await this.#buildOnce(session);
    }
  }

  async #buildOnce(session: ManagedSession): Promise<void> {
    // Another caller may have begun to build while this one waited.
    const building = this.#building.get(session.id) ?? this.#build(session);
    this.#building.set(session.id, building);
    try {
      await building;
    } finally {
      if (this.#building.get(session.id) === building) this.#building.delete(session.id);
    }
  }

  async #build(session: ManagedSession): Promise<void> {
    const context = this.#contextForAgent(session);
    const signatures = this.#signaturesOf(session, context);
    this.#engine.sources.connect(session);
    const agent = await this.#createAgent(context, coreConfigOf(this.#engine, session, context), hostRuntime());
    try {
      this.#engine.signals.raise('agentBuilt', session, agent);
      const init = await agent.postInit?.();
      if (init?.authInjected === false) {
        const { connection } = context;
        if (!connection) throw engineError('engine.connection.none');
        const originalError = init.authWarning ?? say('engine.connection.noCredentials').words;
        // With a sign-in that only could not be renewed just now, there is nothing to update.
        if (await isConnectionAuthenticated(connection)) throw new Error(originalError);
        throw new ConnectionError('signed_out', { originalError });
      }
      if (session.isDeleted) throw new Error(`Session ${session.id} was deleted`);
    } catch (error) {
      agent.dispose();
      throw error;
    }
    applySettings(session, agent);
    session.agent = agent;
    this.#tellUnsavedSignIn(session, context);
    void prepareToolIcons(session.workspace.rootPath);
    this.#idle.noteUse(session);
    this.#signatures.set(agent, signatures);
  }

  #tellUnsavedSignIn(session: ManagedSession, { connection }: BackendContext): void {
    const reason = connection && getCredentialManager().getUnsavedReason(connection.slug);
    if (!reason) return;
    const notice = tell({ message: say('engine.signInUnsaved', { reason }) });
    this.#engine.events.emit(session, 'info', { ...notice, level: 'warning', timestamp: Date.now() });
  }

  #signaturesOf({ projectId }: ManagedSession, context: BackendContext): Signatures {
    const setups = this.#setups.get(context.connection?.slug) ?? 0;
    return {
      runtime: buildBackendRuntimeSignature(context),
      // An agent keeps the instructions and the memory file of the project that it was built with.
      restart: `${setups}:${projectId}:${buildRestartRequiredSignature(context)}`,
    };
  }

  /** An agent for one short job beside the session's own; the caller disposes it. */
  async createTemporary(session: AgentPlace, idPrefix: string): Promise<SessionAgent> {
    const { connection } = this.#contextForAgent(session);
    if (!connection) throw new Error('No LLM connection');
    return createTemporaryAgent(session, connection, idPrefix);
  }

  /** Applies a changed connection or model to an idle agent: in place where it can, else by building it anew. */
  async refresh(session: ManagedSession, reason: string): Promise<void> {
    await this.#refreshing.get(session.id);
    const { agent } = session;
    if (!agent) return;
    const context = resolveContext(session);
    const next = this.#signaturesOf(session, context);
    const current = this.#signatures.get(agent);
    if (!current) return void this.#signatures.set(agent, next);
    if (current.runtime === next.runtime && current.restart === next.restart) return;
    // The agent's own state counts: the session is marked as processing before its agent is asked for.
    if (agent.isProcessing() || hasLiveBackgroundTasks(session)) {
      const until = 'deferring refresh until the turn is idle and background work drains';
      return sessionLogger().info(`Runtime config changed for ${session.id}; ${until} (${reason})`);
    }
    const refresh = this.#applyChange(session, agent, context, current.restart !== next.restart, next, reason);
    const settled = refresh.catch(() => {});
    this.#refreshing.set(session.id, settled);
    await settled;
    if (this.#refreshing.get(session.id) === settled) this.#refreshing.delete(session.id);
  }

  async #applyChange(
    session: ManagedSession,
    agent: SessionAgent,
    context: BackendContext,
    needsRestart: boolean,
    signatures: Signatures,
    reason: string,
  ): Promise<void> {
    if (needsRestart) {
      const what = `Restart-required field changed for session ${session.id}`;
      sessionLogger().info(`${what}; recreating backend runtime (${reason})`);
      return this.dispose(session, 'restart-required runtime change');
    }
    if (await this.#updateInPlace(session, agent, context)) {
      this.#signatures.set(agent, signatures);
      return sessionLogger().info(`Refreshed runtime config for session ${session.id} (${reason})`);
    }
    sessionLogger().info(`Recreating backend runtime for session ${session.id} after config change (${reason})`);
    await this.dispose(session, 'runtime config refresh');
  }

  async #updateInPlace(session: ManagedSession, agent: SessionAgent, context: BackendContext): Promise<boolean> {
    const { connection, resolvedModel: model, authType } = context;
    if (!agent.updateRuntimeConfig) return false;
    const runtime = connection && {
      baseUrl: connection.baseUrl,
      piAuthProvider: connection.piAuthProvider,
      customEndpoint: connection.customEndpoint,
      customModels: connection.models?.map(toCustomModel),
    };
    try {
      const { providerType } = connection ?? {};
      const own = { model, miniModel: miniModelOf(connection), providerType, authType };
      return await agent.updateRuntimeConfig({ ...own, ...(runtime ? { runtime } : {}) });
    } catch (error) {
      sessionLogger().warn(`Runtime config in-place refresh failed for ${session.id}:`, error);
      return false;
    }
  }

  /** Never fails: a step that does is logged and the next one still runs. */
  async dispose(session: ManagedSession, reason: string): Promise<void> {
    const { agent } = session;
    session.agent = null;
    if (!agent) return;
    // Before any wait: the next agent registers its own under the same id.
    unregisterSessionScopedToolCallbacks(session.id);
    const disconnected = this.#engine.sources.disconnect(session);
    try {
      if (agent.disposeForRestart) await agent.disposeForRestart();
      else agent.dispose();
    } catch (error) {
      sessionLogger().error(`Failed to dispose the agent of session ${session.id} (${reason}):`, error);
    }
    await disconnected;
  }

  startWatch(): void {
    const look = () => {
      this.#engine.background.reconcileSilent();
      this.#idle.release();
    };
    this.#watch ??= setInterval(look, WATCH_MS).unref();
  }

  stopWatch(): void {
    clearInterval(this.#watch);
    this.#watch = undefined;
  }

  rest(session: ManagedSession): void {
    this.#idle.noteDone(session);
    this.#idle.release();
    // The session's turn may still be winding down, and an agent in a turn keeps its process.
    setImmediate(() => this.#idle.release());
  }

  /** Makes the session's agent the last used one, for which an older one may have to go. */
  noteUse(session: ManagedSession): void {
    this.#idle.noteUse(session);
    this.#idle.release();
  }

  async refreshConnection(slug: string): Promise<void> {
    for (const session of this.#engine.sessions.values()) {
      if (session.llmConnection !== slug) continue;
      await this.refresh(session, 'connection update').catch((error: unknown) =>
        sessionLogger().warn(`refreshConnectionRuntime failed for ${session.id}:`, error),
      );
    }
  }

  /** Loads ahead what the agents need: with the first message, it would hold up the first answer. */
  async preload(): Promise<void> {
    const { loadSdk } = await loadBackends();
    const providers = getLlmConnections().map(({ providerType }) => providerTypeToAgentProvider(providerType));
    if (providers.includes('anthropic')) loadSdk();
  }

  /** Builds the agent before the first message, so that the first answer comes sooner. Never fails. */
  async warm(sessionId: string): Promise<void> {
    if (!this.#engine.sessions.get(sessionId)?.agent) await this.expectMessage(sessionId);
  }

  /** The user is writing to the session: its agent's process takes a third of a second to start. Never fails. */
  async expectMessage(sessionId: string): Promise<void> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session || session.isProcessing) return;
    this.#idle.noteExpected(session);
    this.#idle.release();
    this.#expected = session;
    try {
      await wait(HASTE_MS);
      if (this.#expected !== session || session.isProcessing || session.isDeleted) return;
      await this.starts.next();
      const agent = await this.getOrCreate(session);
      await this.#engine.sources.prepareTurn(session);
      if (session.agent === agent) await agent.startProcess?.();
    } catch (error) {
      sessionLogger().warn('warmSession failed; first message will build the agent normally', sessionId, error);
    }
  }

  /**
   * Each agent carries its own connection's credentials. What this process was started with stays as it was, so that
   * no key of one connection reaches the agents and shells of another.
   */
  async resetProcessAuth(changedSlug?: string): Promise<void> {
    if (changedSlug) this.#setups.set(changedSlug, (this.#setups.get(changedSlug) ?? 0) + 1);
    resetManagedAnthropicAuthEnvVars();
    resetSummarizationClient();
  }

  /**
   * Without pictures that the model can't see: its server would refuse the whole message. The agent learns where they
   * lie, and may read their text with a program.
   */
  usableAttachments(session: ManagedSession, attachments?: AgentAttachment[]): AgentAttachment[] | undefined {
    if (!attachments?.length) return undefined;
    const { connection, resolvedModel } = resolveContext(session);
    const { omittedImages } = filterAttachmentsForModelInput(attachments, connection, resolvedModel);
    if (omittedImages.length === 0) return attachments;
    const names = omittedImages.map(({ name }) => name).join(', ');
    const notice = tell({ message: say('engine.notice.picturesLeftOut', { model: resolvedModel ?? '', names }) });
    this.#engine.events.emit(session, 'info', { ...notice, level: 'warning', timestamp: Date.now() });
    return attachments.map((file) => (omittedImages.includes(file) ? { ...file, base64: undefined } : file));
  }
}
