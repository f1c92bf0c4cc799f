import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport, StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js';
import { createLogger } from '../utils/debug.ts';
import { LocalServerTransport, type StdioConfig } from './local-server-transport.ts';
import { createSdkClient } from './sdk-client.ts';
import { hideSecrets, hideSecretsInError, secretsOf } from './quoted-secrets.ts';
import { messageOf } from '../utils/message-of.ts';

export { BLOCKED_ENV_VARS } from '@velto/session-tools-core/runtime/sandbox-env';

const log = createLogger('mcp');

export type McpClientConfig =
  | ({ transport: 'stdio' } & StdioConfig)
  | { transport: 'http'; url: string; headers?: Record<string, string> };

/** How long a tool may stay silent. The library's own minute would cut off tools that still work. */
export const TOOL_SILENCE_LIMIT_MS = 30 * 60_000;
/** A server could hand out further pages for ever. */
const MAX_TOOL_PAGES = 50;

function createTransport(config: McpClientConfig): Transport {
  if (config.transport === 'http') {
    return new StreamableHTTPClientTransport(new URL(config.url), { requestInit: { headers: config.headers } });
  }
  const transport = new LocalServerTransport(config);
  // Not logged: servers print their settings, secrets among them.
  transport.stderr.resume();
  return transport;
}

/** The library keeps the status out of its text, and callers tell a refused sign-in by it. */
function withStatus(error: unknown): unknown {
  if (!(error instanceof StreamableHTTPError) || !error.code || error.code < 100) return error;
  return new Error(`HTTP ${error.code}: ${error.message}`, { cause: error });
}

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
  #openRequests = 0;

  constructor(config: McpClientConfig) {
    this.#config = config;
    this.#secrets = secretsOf(config);
  }

  async connect(): Promise<void> {
    await this.#connected();
  }

  listTools(): Promise<Tool[]> {
    return this.#use(listAllTools);
  }

  callTool(name: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<CallToolResult> {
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
    const client = this.#client;
    this.#forget(client);
    await client?.close();
  }

  #forget(client: Client | undefined): void {
    if (this.#client === client) this.#client = this.#connection = undefined;
  }

  async #use<T>(request: (client: Client) => Promise<T>): Promise<T> {
    this.#openRequests++;
    try {
      return hideSecrets(await this.#ask(await this.#connected(), request), this.#secrets);
    } catch (error) {
      throw hideSecretsInError(error, this.#secrets);
    } finally {
      this.#openRequests--;
    }
  }

  async #ask<T>(client: Client, request: (client: Client) => Promise<T>): Promise<T> {
    try {
      return await request(client);
    } catch (error) {
      // A restarted server has forgotten our session; the next request makes a new one.
      const isForgotten = error instanceof StreamableHTTPError && error.code === 404;
      if (isForgotten) void client.close().catch(() => {});
      throw withStatus(error);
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
    try {
      await client.connect(createTransport(this.#config));
      await client.listTools().catch((error: unknown) => {
        throw new Error(`MCP connection failed health check: ${messageOf(withStatus(error))}`, { cause: error });
      });
      return client;
    } catch (error) {
      await client.close().catch((failure: unknown) => log.debug('Closing failed:', failure));
      this.#forget(client);
      throw withStatus(error);
    }
  }
}
