import { isPathSegment } from '@velto/core/path-segment';
import type { SourceActivation } from '@velto/session-tools-core/engine-services';
import { cleanupSourceRuntimeArtifacts } from '@velto/shared/agent/backend/factory';
import { getSourcesBySlugs, loadSource } from '@velto/shared/sources/storage';
import { isSourceUsable, type LoadedSource } from '@velto/shared/sources/types';
import { UNSPACED } from '@velto/shared/utils/unspaced';
import { type EngineText, say } from '@velto/shared/i18n/say';
import type { SessionRecords } from '../records/records.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import { SourceLink } from './source-link.ts';

/** How long a turn waits for a source to connect, and for one that its message names. */
const SOURCE_PATIENCE_MS = 500;
const NAMED_SOURCE_PATIENCE_MS = 15_000;

/** Each counts as a word, also beside a name in Latin letters. */
const UNSPACED_LETTER = new RegExp(`[${UNSPACED}]`, 'gu');

const words = (text: string) =>
  ` ${text
    .toLowerCase()
    .replace(UNSPACED_LETTER, ' $& ')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()} `;

export const namesSource = (message: string, { slug, name }: { slug: string; name?: unknown }): boolean =>
  [slug, name].some((text) => typeof text === 'string' && words(text).trim() && words(message).includes(words(text)));

/** A folder or a site is reached with tools that the agent has anyway. */
const hasServer = ({ config }: LoadedSource) => config.type === 'mcp' || config.type === 'api';

export const answeredWithout = (name: string): EngineText => say('engine.source.notConnected', { source: name });

const logFailure = (error: unknown) => sessionLogger().warn('The sources of a session could not be applied:', error);

async function waitAtMost(milliseconds: number, work: Promise<void>): Promise<void> {
  const { promise: late, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, milliseconds);
  await Promise.race([work.catch(logFailure), late]);
  clearTimeout(timer);
}

/** Which sources each session uses, and when its agent learns of a change. */
export class SessionSources {
  readonly #engine: SessionRecords;
  readonly #links = new WeakMap<ManagedSession, SourceLink>();

  constructor(engine: SessionRecords) {
    this.#engine = engine;
  }

  /** For an agent that is about to be built. */
  connect(session: ManagedSession): SourceLink {
    const link = new SourceLink(session);
    this.#links.set(session, link);
    session.sourcePool = link.pool;
    return link;
  }

  /** For a session whose agent ends. */
  async disconnect(session: ManagedSession): Promise<void> {
    const { sourcePool } = session;
    session.sourcePool = undefined;
    this.#links.delete(session);
    await sourcePool?.disconnectAll();
  }

  signedIn(session: ManagedSession, slug: string): void {
    this.#links.get(session)?.signedIn(slug);
  }

  /** The names of the session's sources that could not be connected, each once until it is. */
  takeFailed(session: ManagedSession): string[] {
    return this.#links.get(session)?.takeFailed() ?? [];
  }

  /** Never fails: a chat goes on without its sources. */
  async reload(session: ManagedSession): Promise<LoadedSource[]> {
    return (await this.#links.get(session)?.apply().catch(logFailure)) ?? [];
  }

  /** A running turn keeps what it has; its next one begins with `prepareTurn`. */
  async reloadWorkspace(rootPath: string): Promise<void> {
    for (const session of this.#engine.sessions.values()) {
      if (session.agent && session.workspace.rootPath === rootPath && !session.isProcessing) await this.reload(session);
    }
  }

  /** The tools of a source that is late join at the next turn. */
  async prepareTurn(session: ManagedSession, message = ''): Promise<void> {
    const link = this.#links.get(session);
    if (!link) return;
    const sources = [...(await this.reload(session)), ...link.getLapsed()];
    const waits = sources.map((source) => {
      const patience = namesSource(message, source.config) ? NAMED_SOURCE_PATIENCE_MS : SOURCE_PATIENCE_MS;
      return waitAtMost(patience, link.whenReady(source));
    });
    await Promise.all(waits);
    session.sourcesOfTurn = link.pool.getConnectedSlugs();
  }

  /** The session's sources whose tools its last turn lacked. */
  #getMissing({ workspace, enabledSourceSlugs = [], sourcesOfTurn }: ManagedSession): LoadedSource[] {
    if (!sourcesOfTurn) return [];
    const missing = enabledSourceSlugs.filter((slug) => !sourcesOfTurn.includes(slug));
    return getSourcesBySlugs(workspace.rootPath, missing).filter(hasServer);
  }

  /** The message names one that was switched on, or came, too late for the running turn. */
  comesTooLateFor(session: ManagedSession, message: string): boolean {
    return this.#getMissing(session).some(({ config }) => namesSource(message, config));
  }

  /** The name of the first of these whose tools the session's last turn lacked. */
  firstMissing(session: ManagedSession, mentions: readonly string[]): string | undefined {
    return this.#getMissing(session).find(({ config }) => mentions.includes(config.slug))?.config.name;
  }

  async set(session: ManagedSession, slugs: string[]): Promise<void> {
    const removed = (session.enabledSourceSlugs ?? []).filter((slug) => !slugs.includes(slug));
    await this.#engine.properties.set(session, 'enabledSourceSlugs', slugs);
    await cleanupSourceRuntimeArtifacts(session.workspace.rootPath, removed.filter(isPathSegment)).catch(logFailure);
    await this.reload(session);
  }

  async enable(session: ManagedSession, slug: string): Promise<void> {
    const slugs = session.enabledSourceSlugs ?? [];
    if (!slugs.includes(slug)) await this.#engine.properties.set(session, 'enabledSourceSlugs', [...slugs, slug]);
  }

  /** The agent wants the tools of a source. True when they are there; else the session stays as it was. */
  async activate(session: ManagedSession, slug: string): Promise<boolean> {
    const source = loadSource(session.workspace.rootPath, slug);
    const link = this.#links.get(session);
    const wasEnabled = session.enabledSourceSlugs?.includes(slug);
    // The running turn began with it, so the user has switched it off since, perhaps because of what the agent does.
    const isWithdrawn = !wasEnabled && session.sourcesOfTurn?.includes(slug);
    if (!link || !source || !isSourceUsable(source) || !hasServer(source) || isWithdrawn) {
      sessionLogger().warn(`Source ${slug} cannot be activated in session ${session.id}`);
      return false;
    }
    await this.enable(session, slug);
    await this.reload(session);
    await link.whenReady(source).catch(logFailure);
    if (link.pool.isConnected(slug)) return true;
    if (!wasEnabled) await this.set(session, session.enabledSourceSlugs?.filter((other) => other !== slug) ?? []);
    return false;
  }

  /** After a source has passed its test. The turn runs again only for tools that it lacks, or it would never end. */
  async activateTested(session: ManagedSession, slug: string): Promise<SourceActivation> {
    const source = loadSource(session.workspace.rootPath, slug);
    if (source && !hasServer(source)) {
      await this.enable(session, slug);
      await this.reload(session);
      return { ok: true, availability: 'now' };
    }
    if (!(await this.activate(session, slug))) {
      const cause = 'source may be unusable (disabled/unauthenticated) or server build failed';
      return { ok: false, reason: `Activation failed — ${cause}. Check session logs.` };
    }
    if (session.sourcesOfTurn?.includes(slug)) return { ok: true, availability: 'now' };
    const userMessage = session.agent?.getCurrentTurnUserMessage();
    if (userMessage) session.agent?.setPendingSourceActivationRestart?.({ sourceSlug: slug, userMessage });
    return { ok: true, availability: 'next-turn' };
  }
}
