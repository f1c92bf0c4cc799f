import type { IncomingMessage, RequestListener, Server } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import { MAX_MESSAGE_BYTES } from '@velto/shared/protocol/limits';
import { createHttpServer } from '@velto/shared/utils/network/http-server';
import type { AddressInfo } from 'node:net';
import { WebSocketServer, type WebSocket } from 'ws';

export interface TlsOptions {
  cert: string | Buffer;
  key: string | Buffer;
  ca?: string | Buffer;
  passphrase?: string;
}

interface ListenOptions {
  host: string;
  port: number;
  tls?: TlsOptions;
  /** For other machines, whose line may be slow: what they open shrinks to a third. */
  isCompressed?: boolean;
  /** Serves the plain HTTP requests that reach the port. */
  httpHandler?: RequestListener;
}

export interface SocketListener {
  readonly port: number;
  close(): Promise<void>;
}

/** Each message for itself: what one of them holds must not show in the length of another. */
const COMPRESSION = { serverNoContextTakeover: true, clientNoContextTakeover: true, zlibDeflateOptions: { level: 3 } };

const notFound: RequestListener = (_request, response) => {
  response.writeHead(426, { 'Content-Type': 'text/plain' }).end('Upgrade Required');
};

/** Listens for WebSocket connections on any path; completes once the port is bound. */
export async function listenForSockets(
  { host, port, tls, isCompressed = false, httpHandler = notFound }: ListenOptions,
  accept: (socket: WebSocket, request: IncomingMessage) => void,
): Promise<SocketListener> {
  const http = tls ? createHttpsServer(tls, httpHandler) : createHttpServer(httpHandler);
  const sockets = new WebSocketServer({
    server: http,
    maxPayload: MAX_MESSAGE_BYTES,
    perMessageDeflate: isCompressed && COMPRESSION,
    // Of hundreds of requests in one read, each gets a turn of its own, and the other clients get theirs in between.
    allowSynchronousEvents: false,
  });
  sockets.on('connection', accept);
  await bind(http, host, port, sockets);
  return {
    port: (http.address() as AddressInfo).port,
    close: () => close(http, sockets),
  };
}

function bind(http: Server, host: string, port: number, sockets: WebSocketServer): Promise<void> {
  return new Promise((resolve, reject) => {
    // The WebSocket server passes on the HTTP server's errors; unheard, they would end the process.
    sockets.on('error', reject);
    http.listen(port, host, resolve);
  });
}

/** Completes when every connection has told its listeners that it is gone. */
async function close(http: Server, sockets: WebSocketServer): Promise<void> {
  const gone = Array.from(sockets.clients, (socket) => new Promise((resolve) => socket.once('close', resolve)));
  for (const socket of sockets.clients) socket.terminate();
  sockets.close();
  const closed = new Promise((resolve) => http.close(resolve));
  http.closeAllConnections();
  await Promise.all([...gone, closed]);
}
