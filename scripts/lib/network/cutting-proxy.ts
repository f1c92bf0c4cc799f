import { connect, createServer, type AddressInfo, type Socket } from 'node:net';

/** A line between one client and its server that a trial can cut in the ways that networks do. */
export class CuttingProxy {
  readonly #targetPort: number;
  readonly #server = createServer((socket) => this.#join(socket));
  readonly #pairs = new Set<{ near: Socket; far: Socket }>();
  #awayUntil = 0;

  constructor(targetPort: number) {
    this.#targetPort = targetPort;
  }

  async listen(): Promise<number> {
    await new Promise<void>((resolve) => this.#server.listen(0, '127.0.0.1', resolve));
    return (this.#server.address() as AddressInfo).port;
  }

  /** Both ends notice. */
  cut(): void {
    for (const { near, far } of this.#pairs) {
      near.destroy();
      far.destroy();
    }
  }

  /** Only the client notices, as when it slept or changed its network. */
  cutUnnoticed(): void {
    for (const pair of this.#pairs) {
      this.#pairs.delete(pair);
      pair.near.unpipe(pair.far);
      pair.near.destroy();
      // Read on, or the server would see its messages pile up.
      pair.far.unpipe().resume();
    }
  }

  /** Nobody comes through for a while. */
  cutFor(ms: number): void {
    this.#awayUntil = Date.now() + ms;
    this.cut();
  }

  async close(): Promise<void> {
    this.cut();
    await new Promise((resolve) => this.#server.close(resolve));
  }

  #join(near: Socket): void {
    near.on('error', () => {});
    if (Date.now() < this.#awayUntil) {
      near.destroy();
      return;
    }
    const far = connect(this.#targetPort, '127.0.0.1');
    const pair = { near, far };
    this.#pairs.add(pair);
    far.on('error', () => {});
    near.pipe(far).pipe(near);
    const end = () => {
      if (!this.#pairs.delete(pair)) return;
      near.destroy();
      far.destroy();
    };
    near.on('close', end);
    far.on('close', end);
  }
}
