/*
 * Opens a client to another server and turns the outcome into a value: a connected client, or a
 * reason with the certificate that the user may accept. An address in clear over the network is
 * refused before a client exists; a "wss:" address gets its line from openSecureSocket, which
 * checks the certificate. A client that fails to connect is destroyed here, a connected one
 * belongs to the caller. invokeOnServer wraps this for a single call and throws the reason
 * instead.
 */
import { createNodeClient } from '@velto/server-core/transport/node-client';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import type { UntrustedCertificate } from '@velto/shared/protocol/host';
import { say } from '@velto/shared/i18n/say';
import { isClearOverNetwork } from '../../../shared/server-url.ts';
import { openSecureSocket, UntrustedCertificateError } from './secure-socket.ts';

export type RemoteConnection =
  | { client: WsRpcClient; error: null }
  | { client: null; error: string; certificate?: UntrustedCertificate };

/** A client of another server, which the caller destroys. It connects again only for a call that needs it. */
export async function connectToRemote(
  url: string,
  token: string,
  workspaceId?: string,
  acceptedFingerprint?: string,
): Promise<RemoteConnection> {
  // No window could follow: the pages' content policy forbids such an address.
  if (isClearOverNetwork(url)) return { client: null, error: say('engine.server.clearText').words };
  let failure: unknown;
  // The error is kept aside as well as passed on, since the result needs the certificate that
  // hangs on the error object, not just a message.
  const openLine = () =>
    openSecureSocket(url, acceptedFingerprint).catch((error: unknown) => {
      failure = error;
      throw error;
    });
  const isSecure = URL.parse(url)?.protocol === 'wss:';
  const options = { token, workspaceId, mode: 'remote', autoReconnect: false } as const;
  const client = createNodeClient(url, { ...options, ...(isSecure && { openLine }) });
  const state = await new Promise<TransportConnectionState>((resolve) => {
    // Other states are steps on the way and are passed over. The microtask lets the listener
    // finish before it is removed, and `unsubscribe` has its value by then even if the callback
    // ran during the subscription.
    const unsubscribe = client.onConnectionStateChanged(({ status }) => {
      if (status !== 'connected' && status !== 'failed') return;
      queueMicrotask(() => {
        unsubscribe();
        resolve(client.getConnectionState());
      });
    });
    client.connect();
  });
  if (state.status === 'connected') return { client, error: null };
  client.destroy();
  const certificate = failure instanceof UntrustedCertificateError ? failure.certificate : undefined;
  // What the line itself reported comes first, then the client's last error; `||` lets an empty
  // message fall through to the general text.
  const reason = failure instanceof Error ? failure.message : state.lastError?.message;
  return { client: null, error: reason || say('engine.server.connectionFailed').words, certificate };
}

export async function invokeOnServer(url: string, token: string, channel: string, args: unknown[]): Promise<unknown> {
  const { client, error } = await connectToRemote(url, token);
  if (!client) throw new Error(error);
  try {
    // Without `await` the client would be destroyed before the answer arrives.
    return await client.invoke(channel, ...args);
  } finally {
    client.destroy();
  }
}
