import type { Socket } from 'node:net';
import { MAX_MESSAGE_BYTES } from '@velto/shared/protocol/limits';
import { WebSocket } from 'ws';
import { WsRpcClient, type WsRpcClientOptions } from './ws-rpc-client.ts';

export interface NodeClientOptions extends Omit<WsRpcClientOptions, 'openSocket'> {
  /** False accepts any certificate: only for a server whose user turned the check off. */
  tlsRejectUnauthorized?: boolean;
  /** A connection that the caller has opened and checked already. It serves once, so not with `autoReconnect`. */
  line?: Socket;
}

/**
 * A client for processes outside the browser, whose own WebSocket always checks certificates.
 * Kept apart from `WsRpcClient` because pages load that one.
 */
export function createNodeClient(
  url: string,
  { tlsRejectUnauthorized = true, line, ...options }: NodeClientOptions = {},
): WsRpcClient {
  const openSocket = (address: string) =>
    new WebSocket(address, {
      rejectUnauthorized: tlsRejectUnauthorized,
      perMessageDeflate: false,
      maxPayload: MAX_MESSAGE_BYTES,
      ...(line && { createConnection: () => line }),
    });
  return new WsRpcClient(url, { ...options, openSocket });
}
