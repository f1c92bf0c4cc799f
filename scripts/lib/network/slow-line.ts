import { connect, createServer, type AddressInfo, type Socket } from 'node:net';
import { pipeline } from 'node:stream/promises';
import { setTimeout as wait } from 'node:timers/promises';

/** A line to a server that carries only so many bytes a second each way. */
export async function openSlowLine(serverUrl: string, bytesPerSecond: number) {
  const sockets = new Set<Socket>();
  async function* slowly(pieces: AsyncIterable<Buffer>) {
    for await (const piece of pieces) {
      await wait((piece.length / bytesPerSecond) * 1000);
      yield piece;
    }
  }
  const line = createServer((near) => {
    const far = connect(Number(new URL(serverUrl).port), '127.0.0.1');
    sockets.add(near).add(far);
    // Either end notices a broken line by itself.
    void Promise.allSettled([pipeline(near, slowly, far), pipeline(far, slowly, near)]);
  });
  await new Promise<void>((resolve) => line.listen(0, '127.0.0.1', resolve));
  const cut = () => sockets.forEach((socket) => socket.destroy());
  return {
    url: `ws://127.0.0.1:${(line.address() as AddressInfo).port}`,
    cut,
    async close(): Promise<void> {
      cut();
      await new Promise((resolve) => line.close(resolve));
    },
  };
}
