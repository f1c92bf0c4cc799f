import { connect, createServer, type Server, type Socket } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';

/**
 * A SOCKS proxy of either version that leads every line to one port of this machine, whatever is asked for, and notes
 * what that was. Version 5 wants a login with the word "right" in it.
 */
export function makeSocksProxy(site: number, asked: string[]): Server {
  const next = (socket: Socket) => new Promise<Buffer>((resolve) => socket.once('data', resolve));
  const join = async (socket: Socket, answer: number[]) => {
    // No stream promises to bring it whole.
    socket.setNoDelay().write(Buffer.from(answer.slice(0, 3)));
    await delay(20);
    socket.write(Buffer.from(answer.slice(3)));
    const line = connect(site, '127.0.0.1').on('error', () => socket.destroy());
    socket.pipe(line).pipe(socket);
  };
  return createServer(async (socket) => {
    socket.on('error', () => {});
    const first = await next(socket);
    if (first[0] === 4) {
      asked.push(first.subarray(8).toString().replaceAll('\0', ' '));
      return join(socket, [0, 90, 0, 0, 0, 0, 0, 0]);
    }
    socket.write(Buffer.of(5, 2));
    const login = (await next(socket)).subarray(1).toString();
    socket.write(Buffer.of(1, login.includes('right') ? 0 : 1));
    if (!login.includes('right')) return;
    const request = await next(socket);
    asked.push(request.subarray(5, -2).toString());
    join(socket, [5, 0, 0, 1, 0, 0, 0, 0, 0, 0]);
  });
}
