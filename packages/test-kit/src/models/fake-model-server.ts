import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { zstdDecompressSync } from 'node:zlib';
import type { RecordedRequest, Responder, ScriptedTurn } from './scripted-turn.ts';

export interface FakeModelServer {
  /** The base URL for a connection's settings. */
  url: string;
  /** Every request, oldest first. */
  requests: RecordedRequest[];
  /** Queues answers; each model call takes the next one. */
  script(...turns: ScriptedTurn[]): void;
  /** Replaces the answer given when no scripted turn waits. */
  respond(responder: Responder): void;
  close(): Promise<void>;
}

/** What differs between the two protocols. */
export interface ModelProtocol {
  isModelCall(request: RecordedRequest): boolean;
  /** The pieces of the answer in order, each written to the stream as it stands. */
  stream(turn: ScriptedTurn, request: RecordedRequest): string[];
  whole(turn: ScriptedTurn, request: RecordedRequest): unknown;
  error(turn: ScriptedTurn): unknown;
  /** Any other path, such as the list of models; undefined answers 404. */
  other(request: RecordedRequest): unknown;
}

const greet: Responder = () => ({ text: 'Hello from the fake model.' });

export async function startFakeModelServer(
  protocol: ModelProtocol,
  respond: Responder = greet,
): Promise<FakeModelServer> {
  const requests: RecordedRequest[] = [];
  const queue: ScriptedTurn[] = [];
  let responder = respond;

  const server = createServer((request, response) => {
    answer(request, response).catch(() => response.destroy());
  });
  // A request that meets the end of an idle connection fails, and agents here try nothing again.
  server.keepAliveTimeout = 0;

  async function answer(incoming: IncomingMessage, response: ServerResponse) {
    const request = await record(incoming);
    requests.push(request);
    if (!protocol.isModelCall(request)) {
      const body = protocol.other(request);
      return sendJson(response, body === undefined ? 404 : 200, body ?? { error: { message: 'not found' } });
    }
    const turn = queue.shift() ?? responder(request);
    await (typeof turn.delay === 'number' ? wait(turn.delay) : turn.delay);
    if (turn.status && turn.status >= 400) return sendJson(response, turn.status, protocol.error(turn), turn.headers);
    if (request.body.stream !== true) return sendJson(response, 200, protocol.whole(turn, request), turn.headers);
    await sendStream(response, turn, protocol.stream(turn, request));
  }

  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${port}`,
    requests,
    script: (...turns) => void queue.push(...turns),
    respond: (next) => {
      responder = next;
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

async function record(incoming: IncomingMessage): Promise<RecordedRequest> {
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk as Buffer);
  const bytes = Buffer.concat(chunks);
  const text = (incoming.headers['content-encoding'] === 'zstd' ? zstdDecompressSync(bytes) : bytes).toString('utf8');
  let body: Record<string, unknown> = {};
  try {
    body = text ? (JSON.parse(text) as Record<string, unknown>) : {};
  } catch {
    body = { unparsed: text };
  }
  return { method: incoming.method ?? '', path: incoming.url ?? '', headers: incoming.headers, body, at: Date.now() };
}

function sendJson(response: ServerResponse, status: number, body: unknown, headers: Record<string, string> = {}) {
  response.writeHead(status, { 'content-type': 'application/json', ...headers });
  response.end(JSON.stringify(body));
}

async function sendStream(response: ServerResponse, turn: ScriptedTurn, parts: string[]) {
  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache', ...turn.headers });
  for (const [index, part] of parts.entries()) {
    if (response.destroyed) return;
    if (turn.cutAfter === index) return response.destroy();
    if (turn.stallAfter === index) return;
    response.write(part);
    if (turn.pace) await wait(turn.pace);
  }
  response.end();
}
