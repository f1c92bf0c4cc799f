/*
 * Serves the tools of an McpClientPool as a stateless MCP endpoint under /mcp on 127.0.0.1. Each
 * accepted request gets a transport and an MCP server of its own, whose handlers ask the pool, so
 * whatever outlasts a request lives there. Tool names lose their prefix on the way out and get it
 * back on the way in. The system picks the port, so url is of use only once start has settled.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server as HttpServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import type { McpClientPool } from './pool.ts';
import { messageOf } from '../utils/message-of.ts';

/**
 * The pool's mcp__local__env is listed as local__env, and a call to local__env reaches the pool as
 * mcp__local__env.
 */
const PREFIX = 'mcp__';

/** Offers a pool's tools on the loopback interface, to a backend that can only reach MCP servers over HTTP. */
export class McpPoolServer {
  readonly #pool: McpClientPool;
  readonly #log: (line: string) => void;
  #http: HttpServer | undefined;
  /**
   * Kept as a promise, so that overlapping calls of start share one listener. stop clears it,
   * after which start listens anew, perhaps on another port.
   */
  #starting: Promise<string> | undefined;

  constructor(pool: McpClientPool, { debug }: { debug?: (line: string) => void } = {}) {
    this.#pool = pool;
    this.#log = (line) => debug?.(`[McpPoolServer] ${line}`);
  }

  get port(): number {
    return (this.#http?.address() as AddressInfo | null | undefined)?.port ?? 0;
  }

  get url(): string {
    return `http://127.0.0.1:${this.port}/mcp`;
  }

  start(): Promise<string> {
    return (this.#starting ??= this.#listen());
  }

  async #listen(): Promise<string> {
    this.#http = createServer((request, response) => {
      this.#answer(request, response).catch((error: unknown) => {
        this.#log(`Request failed: ${messageOf(error)}`);
        response.destroy();
      });
    });
    // once also rejects on an error event, so a listen that fails makes start reject instead of
    // leaving it to wait.
    await once(this.#http.listen(0, '127.0.0.1'), 'listening');
    this.#log(`Listening on 127.0.0.1:${this.port}`);
    return this.url;
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.url?.split('?')[0] !== '/mcp') return void response.writeHead(404).end('Not Found');
    // There is no login, and any web page can send requests to the loopback interface.
    if (request.headers.origin !== undefined) return void response.writeHead(403).end('Forbidden');
    // A transport without sessions serves one request only.
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    const server = this.#createMcpServer();
    response.on('close', () => void server.close().catch(() => {}));
    await server.connect(transport);
    await transport.handleRequest(request, response);
  }

  #createMcpServer(): Server {
    const server = new Server({ name: 'velto-pool-proxy', version: '1.0.0' }, { capabilities: { tools: {} } });
    server.setRequestHandler(ListToolsRequestSchema, () => ({
      tools: this.#pool.getProxyToolDefs().map((tool) => ({ ...tool, name: tool.name.slice(PREFIX.length) })),
    }));
    server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
      const { content, isError } = await this.#pool.callTool(PREFIX + params.name, params.arguments ?? {});
      return { content: [{ type: 'text', text: content }], ...(isError && { isError }) };
    });
    return server;
  }

  notifyToolsChanged(): void {
    this.#log('Tools changed (stateless mode — clients will discover on next connect)');
  }

  async stop(): Promise<void> {
    await this.#starting?.catch(() => {});
    const http = this.#http;
    this.#http = this.#starting = undefined;
    if (!http) return;
    // close refuses new connections but calls back only when the last open one has ended, so those
    // are cut right after it. A client that keeps its connection alive would otherwise hold up
    // stop.
    const closed = new Promise((resolve) => http.close(resolve));
    http.closeAllConnections();
    await closed;
    this.#log('Stopped');
  }
}
