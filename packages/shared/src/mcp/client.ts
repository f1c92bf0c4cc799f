import { homedir } from 'node:os';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import {
  ErrorCode,
  McpError,
  ToolListChangedNotificationSchema,
  type CallToolResult,
  type Tool,
} from '@modelcontextprotocol/sdk/types.js';
import { EngineError, say } from '../i18n/say.ts';
import { createLogger } from '../utils/debug.ts';
import { refuseGuardedFiles } from './guarded-arguments.ts';
import { LocalServerTransport, type StdioConfig } from './local-server-transport.ts';
import { refusedStatusOf, RemoteServerTransport } from './remote-server-transport.ts';
import { createSdkClient } from './sdk-client.ts';
import { lastWordsIn, quoteLastWords } from './stdio-failure.ts';
import { TOOL_SILENCE_LIMIT_MS } from './types.ts';
import { hideSecrets, hideSecretsInError, secretsOf } from './quoted-secrets.ts';
import { isLoopbackHost } from '../utils/network/loopback.ts';
import { messageOf } from '../utils/message-of.ts';

export { BLOCKED_ENV_VARS } from '@velto/session-tools-core/runtime/sandbox-env';

const log = createLogger('mcp');

export type McpClientConfig =
  | ({ transport: 'stdio' } & StdioConfig)
  | { transport: 'http'; url: string; headers?: Record<string, string> };

/** Local servers install themselves, or load a model, before they answer; nobody waits for them meanwhile. */
const START_LIMIT_MS = 5 * 60_000;
/** A server could hand out further pages for ever. */
const MAX_TOOL_PAGES = 50;

const createTransport = (config: McpClientConfig): Transport =>
  config.transport === 'http'
    ? new RemoteServerTransport(config.url, config.headers)
    : new LocalServerTransport(config);

/** The library keeps the status out of its text, and callers tell a refused sign-in by it. */
function withStatus(error: unknown): unknown {
  const status = refusedStatusOf(error);
  return status ? new Error(`HTTP ${status}: ${messageOf(error)}`, { cause: error }) : error;
}

/**
 * Whether the server doesn't know our session, as after its restart. Many say so with a 400, as the library's examples
 * do.
 */
function isForgotten(error: unknown): boolean {
  const status = refusedStatusOf(error);
  return status === 404 || (status === 400 && /session/i.test(messageOf(error)));
}

const hasEnded = (error: unknown): boolean => error instanceof McpError && error.code === ErrorCode.ConnectionClosed;

export async function listAllTools(client: Client, timeout?: number): Promise<Tool[]> {
  const tools: Tool[] = [];
  let cursor: string | undefined;
  for (let page = 0; page < MAX_TOOL_PAGES; page++) {
    const listing = await client.listTools(cursor ? { cursor } : undefined, { timeout });
    tools.push(...listing.tools);
    cursor = listing.nextCursor;
    if (!cursor) break;
  }
  return tools;
}

export async function callPatiently(client: Client, name: string, args: Record<string, unknown>, signal?: AbortSignal) {
  // Only a request that listens to progress is sent any.
  const patience = { timeout: TOOL_SILENCE_LIMIT_MS, resetTimeoutOnProgress: true, onprogress: () => {} };
  return (await client.callTool({ name, arguments: args }, undefined, { ...patience, signal })) as CallToolResult;
}

/** The client of one MCP server, local or remote. It connects when it is first used. */
export class VeltoMcpClient {
  readonly #config: McpClientConfig;
  readonly #secrets: string[];
  #client: Client | undefined;
  #connection: Promise<Client> | undefined;
  /**
   * Whose sessions the server has forgotten. Closing one at once would cut off its other calls, which can be repeated.
   */
  readonly #outdated = new Set<Client>();
  #openRequests = 0;
  /** The server has said that its tools changed, or was started again, since they were listed. */
  #mayHaveOtherTools = false;

  constructor(config: McpClientConfig) {
    this.#config = config;
    this.#secrets = secretsOf(config);
  }

  /** Not while it rests: it would be started only to be asked. */
  get hasOtherTools(): boolean {
    return this.#mayHaveOtherTools && this.#client !== undefined;
  }

  async connect(): Promise<void> {
    await this.#connected();
  }

  listTools(): Promise<Tool[]> {
    return this.#use(async (client) => {
      this.#mayHaveOtherTools = false;
      try {
        return await listAllTools(client);
      } catch (error) {
        this.#mayHaveOtherTools = true;
        throw error;
      }
    });
  }

  async callTool(name: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<CallToolResult> {
    // Started by somebody else on this machine, it sees all files. What we start is told apart by its transport.
    const isLocal = this.#config.transport === 'http' && isLoopbackHost(URL.parse(this.#config.url)?.hostname);
    if (isLocal) await refuseGuardedFiles(args, [homedir()]);
    return this.#use((client) => callPatiently(client, name, args, signal));
  }

  getServerInfo(): { name: string; version: string } | undefined {
    const info = this.#client?.getServerVersion();
    return info && { name: info.name, version: info.version };
  }

  /** Ends a local server that has nothing to do. */
  async rest(): Promise<void> {
    if (this.#config.transport === 'stdio' && this.#openRequests === 0) await this.close();
  }

  /** Also ends a connection that is still being made. */
  async close(): Promise<void> {
    const clients = [this.#client, ...this.#outdated];
    this.#forget(this.#client);
    this.#outdated.clear();
    await Promise.all(clients.map((client) => client?.close()));
  }

  #forget(client: Client | undefined): void {
    if (this.#client === client) this.#client = this.#connection = undefined;
  }

  async #use<T>(request: (client: Client) => Promise<T>): Promise<T> {
    this.#openRequests++;
    try {
      return hideSecrets(await this.#ask(request), this.#secrets);
    } catch (error) {
      throw hideSecretsInError(error, this.#secrets);
    } finally {
      this.#openRequests--;
    }
  }

  async #ask<T>(request: (client: Client) => Promise<T>, isRepeat = false): Promise<T> {
    const client = await this.#connected();
    const { transport } = client;
    try {
      return await request(client);
    } catch (error) {
      if (hasEnded(error)) throw this.#withLastWords(error, transport);
      if (!isForgotten(error)) throw withStatus(error);
      this.#forget(client);
      this.#outdated.add(client);
      if (isRepeat) throw withStatus(error);
      return this.#ask(request, true);
    }
  }

  #connected(): Promise<Client> {
    return (this.#connection ??= this.#open());
  }

  async #open(): Promise<Client> {
    const client = createSdkClient('velto-agent');
    this.#client = client;
    // A local server that has died is started again by the next request.
    client.onclose = () => this.#forget(client);
    client.setNotificationHandler(ToolListChangedNotificationSchema, () => void (this.#mayHaveOtherTools = true));
    const transport = createTransport(this.#config);
    try {
      const timeout = this.#config.transport === 'stdio' ? START_LIMIT_MS : undefined;
      await client.connect(transport, { timeout });
      await client.listTools().catch((error: unknown) => {
        throw new Error(`MCP connection failed health check: ${messageOf(withStatus(error))}`, { cause: error });
      });
      this.#mayHaveOtherTools = true;
      return client;
    } catch (error) {
      await client.close().catch((failure: unknown) => log.debug('Closing failed:', failure));
      this.#forget(client);
      throw this.#withLastWords(withStatus(error), transport);
    }
  }

  #withLastWords(error: unknown, transport: Transport | undefined): unknown {
    if (!(transport instanceof LocalServerTransport)) return error;
    const words = lastWordsIn(hideSecrets(transport.stderr, this.#secrets));
    if (!words) return error;
    if (hasEnded(error)) return new EngineError(say('engine.source.ended', { words }), { cause: error });
    return new Error(messageOf(error) + quoteLastWords(words), { cause: error });
  }
}
