// A server that takes large payloads, as a process of its own. It needs --expose-gc.
import { registerTransferHandlers, setTransferableHandler } from '@velto/server-core/transport/transfer';
import { WsRpcServer } from '@velto/server-core/transport/ws-rpc-server';

export interface LargeBundle {
  messages: { id: number; text: string }[];
  files: { name: string; data: string }[];
}

const server = new WsRpcServer({ requireAuth: false });
registerTransferHandlers(server);
setTransferableHandler('trial:import', (_context, bundle: LargeBundle) => ({
  messages: bundle.messages.length,
  lastText: bundle.messages.at(-1)?.text,
  characters: bundle.files.reduce((sum, { data }) => sum + data.length, 0),
}));
server.handle('trial:ping', () => true);
server.handle('trial:memory', async () => {
  for (let round = 0; round < 3; round++) {
    globalThis.gc?.();
    await new Promise(setImmediate);
  }
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
});
// Whoever started it may be gone without a word.
process.stdin.resume().on('end', () => process.exit());
await server.listen();
console.log(server.port);
