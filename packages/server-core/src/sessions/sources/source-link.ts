import { getAuthToolName } from '@velto/shared/agent/managers/source-auth';
import { McpClientPool, mcpConfigChanged } from '@velto/shared/mcp/pool';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { getSourceCredentialManager } from '@velto/shared/sources/credential-manager';
import {
  getSourcesBySlugs,
  loadAllSources,
  loadSourceConfig,
  loadSourceOrThrow,
  markSourceWorking,
} from '@velto/shared/sources/storage';
import { TokenRefreshManager } from '@velto/shared/sources/token-refresh-manager';
import { isSourceUsable, sourceNeedsAuthentication, whyRefused, type LoadedSource } from '@velto/shared/sources/types';
import { createKeyedMutex } from '@velto/shared/utils/keyed-mutex';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

/** A server that refuses a token this young will refuse the next one too. */
const FRESH_TOKEN_MS = 60_000;

const loadBuilder = () => import('./build-servers.ts');

function unusable(source: LoadedSource): Error {
  const tool = sourceNeedsAuthentication(source) && getAuthToolName(source);
  if (!tool) return new Error('The source is switched off.');
  return new Error(`The user is no longer signed in to this source. Ask for a new sign-in with ${tool}.`);
}

/** Joins one agent to the sources of its session: its pool of clients, and the tokens that these need. */
export class SourceLink {
  readonly pool: McpClientPool;
  readonly tokens = new TokenRefreshManager(getSourceCredentialManager(), {
    log: (line) => sessionLogger().debug(line),
  });
  readonly #session: ManagedSession;
  readonly #sessionPath: string;
  readonly #inTurn = createKeyedMutex();
  readonly #renewedAt = new Map<string, number>();
  #toldFailed: string[] = [];

  constructor(session: ManagedSession) {
    const { rootPath } = session.workspace;
    this.#session = session;
    this.#sessionPath = getSessionPath(rootPath, session.id);
    this.pool = new McpClientPool({
      debug: (line) => sessionLogger().info(line),
      workspaceRootPath: rootPath,
      sessionPath: this.#sessionPath,
      beforeCall: (slug) => this.#beforeCall(slug),
      onUnauthorized: (slug, refused) => this.#inTurn(`renew ${slug}`, () => this.#renew(slug, refused)),
      onConnected: this.#clearFailure,
    });
    this.pool.setSummarizeCallback(this.#summarize);
  }

  #summarize = async (prompt: string) => (await this.#session.agent?.runMiniCompletion(prompt)) ?? null;

  /** The server of an API source runs here, and is always reached. */
  #clearFailure = (slug: string): void => {
    const { rootPath } = this.#session.workspace;
    try {
      if (loadSourceConfig(rootPath, slug)?.type === 'mcp') markSourceWorking(rootPath, slug);
    } catch (error) {
      sessionLogger().warn(`The status of ${slug} could not be saved:`, error);
    }
  };

  /** Gives the agent the sources as they are now, and tells which. Their servers go on connecting afterwards. */
  apply(): Promise<LoadedSource[]> {
    return this.#inTurn('apply', async () => {
      const { agent, workspace, enabledSourceSlugs = [] } = this.#session;
      const all = loadAllSources(workspace.rootPath);
      const enabled = all.filter((source) => enabledSourceSlugs.includes(source.config.slug) && isSourceUsable(source));
      // A refused refresh makes a source unusable, so one that is usable was signed in to since, perhaps elsewhere.
      for (const { config } of enabled) this.tokens.clearCooldown(config.slug);
      const servers = enabled.length > 0 ? await this.#build(enabled) : { mcpServers: {}, apiServers: {} };
      // Servers that were started for an agent that has gone would never be ended.
      if (!agent || this.#session.agent !== agent || this.#session.sourcePool !== this.pool) return [];
      agent.setAllSources(all);
      const slugs = enabled.map(({ config }) => config.slug);
      void agent.setSourceServers(servers.mcpServers, servers.apiServers, slugs);
      return enabled;
    });
  }

  async #build(sources: LoadedSource[]) {
    const { buildServersFromSources } = await loadBuilder();
    const built = await buildServersFromSources(sources, this.#sessionPath, this.tokens, this.#summarize);
    if (built.errors.length > 0) sessionLogger().warn('Source build errors:', built.errors);
    return built;
  }

  /** The session's sources that wait for a sign-in. A renewal may have failed for a reason that passes. */
  getLapsed(): LoadedSource[] {
    const { workspace, enabledSourceSlugs = [] } = this.#session;
    const isLapsed = (source: LoadedSource) => source.config.enabled !== false && !isSourceUsable(source);
    return getSourcesBySlugs(workspace.rootPath, enabledSourceSlugs).filter(isLapsed);
  }

  takeFailed(): string[] {
    const { workspace, enabledSourceSlugs = [] } = this.#session;
    const failed = enabledSourceSlugs.filter(this.pool.hasFailed);
    const news = failed.filter((slug) => !this.#toldFailed.includes(slug));
    this.#toldFailed = failed;
    return getSourcesBySlugs(workspace.rootPath, news).map(({ config }) => config.name);
  }

  /** Settles when the source is connected with a token that is not about to expire, or has failed. */
  async whenReady(source: LoadedSource): Promise<void> {
    await this.#refreshIfDue(source);
    await this.pool.whenSettled(source.config.slug);
  }

  /** An API source in use asks for its token itself. One without an expiry is renewed when it is refused. */
  async #refreshIfDue(source: LoadedSource): Promise<void> {
    const credentials = getSourceCredentialManager();
    const isInUse = isSourceUsable(source);
    const stored = isInUse && source.config.type === 'api' ? null : await credentials.load(source);
    if (!stored || !credentials.needsRefresh(stored)) return;
    const { refreshExpiredCredentials } = await loadBuilder();
    const { refreshedCount, failedSources } = await refreshExpiredCredentials([source], this.tokens);
    if (failedSources.length > 0) sessionLogger().warn('Token refresh failed:', failedSources);
    if (refreshedCount > 0 || isInUse !== isSourceUsable(source)) await this.apply();
  }

  /** Read anew, since the user may have signed out or deleted the source in the middle of the turn. */
  #usableSource(slug: string): LoadedSource {
    const source = loadSourceOrThrow(this.#session.workspace.rootPath, slug);
    if (!isSourceUsable(source)) throw unusable(source);
    return source;
  }

  async #beforeCall(slug: string): Promise<void> {
    await this.#refreshIfDue(this.#usableSource(slug));
    this.#usableSource(slug);
  }

  async #renew(slug: string, refused: unknown): Promise<boolean> {
    const source = this.#usableSource(slug);
    if (!getAuthToolName(source)) return false;
    const current = (await this.#build([source])).mcpServers[slug];
    // Another call or another session may have renewed it already.
    const isRenewed = (current && mcpConfigChanged(refused, current)) || (await this.#refreshRefused(source));
    if (!isRenewed) getSourceCredentialManager().markSourceNeedsReauth(source, whyRefused(source));
    await this.apply();
    this.#usableSource(slug);
    return isRenewed;
  }

  async #refreshRefused(source: LoadedSource): Promise<boolean> {
    const { slug } = source.config;
    if (Date.now() - (this.#renewedAt.get(slug) ?? 0) < FRESH_TOKEN_MS) return false;
    this.#renewedAt.set(slug, Date.now());
    return (await getSourceCredentialManager().refresh(source)) !== null;
  }

  signedIn(slug: string): void {
    this.tokens.clearCooldown(slug);
    this.#renewedAt.delete(slug);
  }
}
