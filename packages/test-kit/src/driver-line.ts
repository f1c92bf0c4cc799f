import { once } from 'node:events';
import { setImmediate } from 'node:timers';
import type { ConnectOverCDPTransport } from 'playwright-core';
import { WebSocket } from 'ws';

/** Pictures of whole windows pass through it. */
const LARGEST_MESSAGE = 256 * 1024 * 1024;

/** The driver's own line to a browser packs all that they tell each other, which costs both more than the sending. */
export async function openDriverLine(address: string): Promise<ConnectOverCDPTransport> {
  const socket = new WebSocket(address, { perMessageDeflate: false, maxPayload: LARGEST_MESSAGE });
  const line: ConnectOverCDPTransport = {
    send: (message) => socket.send(JSON.stringify(message)),
    close: () => socket.close(),
  };
  // What waits for one message goes on before the next, as the driver expects.
  socket.on('message', (data) => setImmediate(() => line.onmessage?.(JSON.parse(String(data)) as object)));
  socket.on('close', (_code, reason) => line.onclose?.(String(reason)));
  await once(socket, 'open');
  return line;
}
