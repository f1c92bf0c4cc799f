import { CFB } from '@e965/xlsx';
import { engineError } from '@velto/shared/i18n/say';

interface Container {
  FullPaths: string[];
  FileIndex: { content?: Uint8Array }[];
}

/** What Microsoft's programs wrote until 2007, and write around what has a password: a file of files. */
export class Compound {
  readonly #parts: ReadonlyMap<string, Buffer>;

  constructor(bytes: Buffer) {
    try {
      const { FullPaths: paths, FileIndex: files } = CFB.read(bytes, { type: 'buffer' }) as Container;
      this.#parts = new Map(
        paths.map((path, index) => [path.slice(path.indexOf('/') + 1), Buffer.from(files[index]?.content ?? [])]),
      );
    } catch {
      // The library stumbles over a broken directory, and says only where.
      throw engineError('engine.document.damaged');
    }
  }

  get names(): string[] {
    return [...this.#parts.keys()];
  }

  has(name: string): boolean {
    return this.#parts.has(name);
  }

  /** Empty for a part that is missing. */
  read(name: string): Buffer {
    return this.#parts.get(name) ?? Buffer.alloc(0);
  }
}
