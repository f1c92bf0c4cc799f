import { isDeepStrictEqual } from 'node:util';
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js';
import { BUILT_IN_MCP_SERVERS } from '../sources/built-in-servers.ts';
import { isRecord } from '../utils/is-record.ts';
import { guardLargeResult, type Summarize } from '../utils/large-response.ts';
import { isLocalMcpEnabled } from '../workspaces/settings.ts';
import type { McpClientConfig } from './client.ts';
import { lazyClient, type PoolClient } from './lazy-client.ts';
import { keepOrder, saysItWrites, selectOfferedTools, toProxyToolDef } from './offered-tools.ts';
import { resultText } from './result-text.ts';
import { firstLineOf } from './stdio-failure.ts';
import { splitProxyToolName, type McpServerConfig, type PoolToolResult, type ProxyToolDef } from './types.ts';
import { messageOf } from '../utils/message-of.ts';

interface McpClientPoolOptions {
  debug?: (line: string) => void;
  /** With it the workspace's switch for local servers counts. */
  workspaceRootPath?: string;
  /** Where media and large results are saved. */
  sessionPath?: string;
  /** The moment to renew a token that is about to expire. */
  beforeCall?: (slug: string) => Promise<void>;
  /** The server has refused the credential. True when there is a new one, with which the call is worth repeating. */
  onUnauthorized?: (slug: string, refusedConfig: unknown) => Promise<boolean>;
  /** A new client has reached its source. */
  onConnected?: (slug: string) => void;
}

interface Entry {
  client: PoolClient;
  /** What the client was made from. */
  origin?: unknown;
  /** Absent while the source is still connecting. */
  tools?: Tool[];
  ready: Promise<void>;
  calls: Set<Promise<unknown>>;
}

/** An error text is never saved to a file, yet it must not fill the model's context. */
const MAX_ERROR_LENGTH = 48_000;

export function sdkConfigToClientConfig(config: McpServerConfig): McpClientConfig | undefined {
  if (config.type === 'stdio')
    return { transport: 'stdio', command: config.command, args: config.args, env: config.env };
  const isRemote = config.type === 'http' || config.type === 'sse';
  return isRemote ? { transport: 'http', url: config.url, headers: config.headers } : undefined;
}

/** Any difference counts: keys also travel in other headers and in a local server's environment. */
export const mcpConfigChanged = (old: unknown, next: unknown): boolean => !isDeepStrictEqual(old, next);

/** Only the client's own words count: a tool's error may quote the 401 of another service, after it did its work. */
export const isUnauthorized = (error: unknown) =>
  /^(MCP connection failed health check: )?HTTP 401: /.test(messageOf(error));

/** The clients of one session's sources, whose tools it offers under their proxy names. */
export class McpClientPool {
  onToolsChanged: (() => void) | undefined;
  readonly #options: McpClientPoolOptions;
  /** A source has its entry from the moment it begins to connect, so that no second attempt can start beside it. */
  readonly #entries = new Map<string, Entry>();
  /** Whose last attempt came to nothing; a new one may be under way. */
  readonly #failed = new Set<string>();
  /** Replaced clients that still finish their calls. */
  readonly #retired = new Set<Entry>();
  readonly #runningCalls = new Set<AbortController>();
  #summarize: Summarize | undefined;

  constructor(options: McpClientPoolOptions = {}) {
    this.#options = options;
  }

  setSummarizeCallback(summarize: Summarize): void {
    this.#summarize = summarize;
  }

  #log(line: string): void {
    this.#options.debug?.(`[McpClientPool] ${line}`);
  }

  registerClient(slug: string, client: PoolClient, origin?: unknown): Promise<void> {
    const replaced = this.#entries.get(slug);
    if (replaced) this.#retire(replaced);
    // Until the new client is there the old tools stay on offer; their calls wait for it.
    const entry: Entry = { client, origin, tools: replaced?.tools, ready: Promise.resolve(), calls: new Set() };
    this.#entries.set(slug, entry);
    entry.ready = this.#listTools(slug, entry);
    return entry.ready;
  }

  async #listTools(slug: string, entry: Entry): Promise<void> {
    try {
      await this.#readTools(slug, entry);
      this.#failed.delete(slug);
      this.#options.onConnected?.(slug);
    } catch (error) {
      if (await this.#isRenewed(slug, entry, error).catch(() => false)) {
        const successor = this.#entries.get(slug);
        if (successor && successor !== entry) return successor.ready;
      }
      if (this.#entries.get(slug) === entry) {
        this.#entries.delete(slug);
        this.#failed.add(slug);
      }
      await close(entry);
      throw error;
    }
  }

  async #readTools(slug: string, entry: Entry): Promise<void> {
    const listed = await entry.client.listTools();
    const logRefused = (name: string) => this.#log(`Left out tool ${JSON.stringify(name)} of ${slug}`);
    entry.tools = keepOrder(selectOfferedTools(listed, logRefused), entry.tools);
    this.#log(`Connected source ${slug}: ${entry.tools.length} tools`);
  }

  /** A server that is too busy to answer may be at work on a call, which has to go on. */
  async #relistTools(slug: string, entry: Entry): Promise<void> {
    await this.#readTools(slug, entry).catch((error: unknown) =>
      this.#log(`Kept the earlier tools of ${slug}: ${firstLineOf(messageOf(error))}`),
    );
  }

  async #isRenewed(slug: string, { origin }: Entry, error: unknown): Promise<boolean> {
    return isUnauthorized(error) && ((await this.#options.onUnauthorized?.(slug, origin)) ?? false);
  }

  #retire(entry: Entry): void {
    this.#retired.add(entry);
    void Promise.allSettled(entry.calls)
      .then(() => close(entry))
      .then(() => this.#retired.delete(entry));
  }

  async connect(slug: string, config: McpServerConfig): Promise<void> {
    const entry = this.#entries.get(slug);
    if (entry && !mcpConfigChanged(entry.origin, config)) {
      if (entry.client.hasOtherTools) entry.ready = this.#relistTools(slug, entry);
      return entry.ready;
    }
    if (entry) this.#log(`Config changed for ${slug}, reconnecting with fresh credentials`);
    const clientConfig = sdkConfigToClientConfig(config);
    if (!clientConfig) return this.#log(`Unknown MCP server type for ${slug}: ${config.type}`);
    const client = lazyClient(async () => new (await import('./client.ts')).VeltoMcpClient(clientConfig));
    await this.registerClient(slug, client, config);
  }

  /** A server is replaced by another one, since the source's address or way of signing in may have changed. */
  async connectInProcess(slug: string, server: McpServer): Promise<void> {
    const entry = this.#entries.get(slug);
    if (entry?.origin === server) return entry.ready;
    const client = lazyClient(async () => new (await import('./api-source-client.ts')).ApiSourcePoolClient(server));
    await this.registerClient(slug, client, server);
  }

  async disconnect(slug: string): Promise<void> {
    const entry = this.#entries.get(slug);
    this.#entries.delete(slug);
    if (entry) await close(entry);
    this.#log(`Disconnected source: ${slug}`);
  }

  async disconnectAll(): Promise<void> {
    const entries = [...this.#entries.values(), ...this.#retired];
    this.#entries.clear();
    await Promise.all(entries.map(close));
    this.#log('Disconnected all MCP clients');
  }

  /** Ends the local servers. Their tools stay on offer, and a call starts its server again. */
  async rest(): Promise<void> {
    await Promise.allSettled([...this.#entries.values()].map(async ({ client }) => client.rest?.()));
  }

  /** The servers are told, and a call that was not sent yet never is. */
  cancelCalls(): void {
    for (const call of this.#runningCalls) call.abort(new Error('Stopped by the user'));
  }

  /** Connects all sources at once, so that a slow one delays no other. Gives the slugs of those that failed. */
  async sync(mcpServers: Record<string, unknown>, apiServers: Record<string, unknown> = {}): Promise<string[]> {
    const wanted = this.#wanted(mcpServers as Record<string, McpServerConfig>, apiServers);
    const leaving = [...this.#entries.keys()].filter((slug) => !wanted.has(slug)).map((slug) => this.disconnect(slug));
    const attempts = [...wanted].map(async ([slug, connect]) => {
      try {
        await connect();
        return [];
      } catch (error) {
        this.#log(`Failed to connect source ${slug}: ${firstLineOf(messageOf(error))}`);
        return [slug];
      }
    });
    const [failures] = await Promise.all([Promise.all(attempts), ...leaving]);
    this.onToolsChanged?.();
    return failures.flat();
  }

  #wanted(mcpServers: Record<string, McpServerConfig>, apiServers: Record<string, unknown>) {
    const { workspaceRootPath } = this.#options;
    const allowsLocal = !workspaceRootPath || isLocalMcpEnabled(workspaceRootPath);
    const wanted = new Map<string, () => Promise<void>>();
    for (const [slug, config] of Object.entries(mcpServers)) {
      if (config.type !== 'stdio' || allowsLocal) wanted.set(slug, () => this.connect(slug, config));
      else this.#log(`Filtering out stdio source "${slug}" (local MCP disabled)`);
    }
    for (const [slug, server] of Object.entries(apiServers)) {
      if (!isRecord(server) || server.type !== 'sdk' || !server.instance) continue;
      wanted.set(slug, () => this.connectInProcess(slug, server.instance as McpServer));
    }
    // The tools of a source with such a name would pass for the session's own.
    for (const name of BUILT_IN_MCP_SERVERS) wanted.delete(name);
    return wanted;
  }

  getTools = (slug: string): Tool[] => this.#entries.get(slug)?.tools ?? [];
  isConnected = (slug: string): boolean => this.#entries.get(slug)?.tools !== undefined;
  getConnectedSlugs = (): string[] => [...this.#entries.keys()].filter(this.isConnected);
  getConnectingSlugs = (): string[] => [...this.#entries.keys()].filter((slug) => !this.isConnected(slug));
  hasFailed = (slug: string): boolean => this.#failed.has(slug);
  isProxyTool = (name: string): boolean => this.#find(name) !== undefined;

  mayToolWrite(name: string): boolean {
    const { slug = '', toolName } = splitProxyToolName(name) ?? {};
    const tools = this.getTools(slug);
    return tools.some((tool) => tool.name === toolName && saysItWrites(tool, tools));
  }

  /** Settles when the source's attempt to connect has ended, either way. */
  async whenSettled(slug: string): Promise<void> {
    await this.#entries.get(slug)?.ready.catch(() => {});
  }

  getProxyToolDefs(slugs = this.getConnectedSlugs()): ProxyToolDef[] {
    return slugs.flatMap((slug) => this.getTools(slug).map((tool) => toProxyToolDef(slug, tool)));
  }

  #find(proxyName: string) {
    const target = splitProxyToolName(proxyName);
    return target && this.getTools(target.slug).some(({ name }) => name === target.toolName) ? target : undefined;
  }

  /** Never throws. */
  async callTool(proxyName: string, args: Record<string, unknown>): Promise<PoolToolResult> {
    const target = this.#find(proxyName);
    if (!target) return { content: `Unknown MCP proxy tool: ${proxyName}`, isError: true };
    const { slug, toolName } = target;
    const call = new AbortController();
    this.#runningCalls.add(call);
    try {
      await this.#options.beforeCall?.(slug);
      const result = await this.#call(slug, (client) => client.callTool(toolName, args, call.signal));
      if (result) return await this.#answer(result, proxyName, args);
      return { content: `MCP client for source "${slug}" is not connected.`, isError: true, sourceSlug: slug };
    } catch (error) {
      const content = `MCP tool "${toolName}" (source: ${slug}) failed: ${messageOf(error).slice(0, MAX_ERROR_LENGTH)}`;
      return { content, isError: true, sourceSlug: slug };
    } finally {
      this.#runningCalls.delete(call);
    }
  }

  async #call(
    slug: string,
    send: (client: PoolClient) => Promise<CallToolResult>,
    isRepeat = false,
  ): Promise<CallToolResult | undefined> {
    const entry = this.#entries.get(slug);
    if (!entry) return undefined;
    const call = entry.ready.then(() => send(entry.client));
    entry.calls.add(call);
    try {
      return await call.finally(() => entry.calls.delete(call));
    } catch (error) {
      const isRenewed = await this.#isRenewed(slug, entry, error);
      if (!isRenewed || isRepeat) throw error;
      return this.#call(slug, send, true);
    }
  }

  async #answer(result: CallToolResult, toolName: string, input: Record<string, unknown>): Promise<PoolToolResult> {
    const { sessionPath } = this.#options;
    const text = resultText(result, toolName, sessionPath);
    if (result.isError) return { content: text.slice(0, MAX_ERROR_LENGTH), isError: true };
    if (!sessionPath) return { content: text, isError: false };
    const replacement = await guardLargeResult(text, { sessionPath, toolName, input, summarize: this.#summarize });
    return { content: replacement ?? text, isError: false };
  }
}

const close = ({ client }: Entry): Promise<void> => client.close().catch(() => {});
