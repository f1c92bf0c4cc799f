import type { ClientRequestArgs } from 'node:http';
import type { Socket } from 'node:net';
import { callbackify } from 'node:util';
import { MAX_MESSAGE_BYTES } from '@velto/shared/protocol/limits';
import { WebSocket } from 'ws';
import { WsRpcClient, type WsRpcClientOptions } from './ws-rpc-client.ts';

interface NodeClientOptions extends Omit<WsRpcClientOptions, 'openSocket'> {
  /** False accepts any certificate: only for a server whose user turned the check off. */
  tlsRejectUnauthorized?: boolean;
  /** Gives each attempt a connection that the caller has checked. */
  openLine?: () => Promise<Socket>;
}

/**
 * A client for processes outside the browser, whose own WebSocket always checks certificates.
 * Kept apart from `WsRpcClient` because pages load that one.
 */
export function createNodeClient(
  url: string,
  { tlsRejectUnauthorized = true, openLine, ...options }: NodeClientOptions = {},
): WsRpcClient {
  const createConnection: ClientRequestArgs['createConnection'] =
    openLine && ((_options, done) => void callbackify(openLine)(done));
  const openSocket = (address: string) =>
    new WebSocket(address, {
      rejectUnauthorized: tlsRejectUnauthorized,
      perMessageDeflate: false,
      maxPayload: MAX_MESSAGE_BYTES,
      createConnection,
    });
  return new WsRpcClient(url, { ...options, openSocket });
}
