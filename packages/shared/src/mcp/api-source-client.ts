/*
 * Reaches an MCP server object in this process through a linked pair of in-memory transports.
 * Listing and calling first await `connect`, then hand the client to the helpers that other kinds
 * of server use too.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js';
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js';
import { callPatiently, listAllTools } from './client.ts';

/** Reaches the server of an API source, which runs in this process. */
export class ApiSourcePoolClient {
  readonly #server: McpServer;
  readonly #client = new Client({ name: 'velto-pool-api-source', version: '1.0.0' });
  #connection: Promise<void> | undefined;

  constructor(server: McpServer) {
    this.#server = server;
  }

  connect(): Promise<void> {
    // The promise is stored before the link is up, so requests that overlap share one handshake.
    return (this.#connection ??= this.#open());
  }

  async #open(): Promise<void> {
    const [clientEnd, serverEnd] = InMemoryTransport.createLinkedPair();
    // The server must listen first: the client's `connect` waits for its answer to the initialize
    // request.
    await this.#server.connect(serverEnd);
    await this.#client.connect(clientEnd);
  }

  async listTools(): Promise<Tool[]> {
    await this.connect();
    return listAllTools(this.#client);
  }

  async callTool(name: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<CallToolResult> {
    await this.connect();
    return callPatiently(this.#client, name, args, signal);
  }

  async close(): Promise<void> {
    this.#connection = undefined;
    await this.#client.close().catch(() => {});
  }
}
