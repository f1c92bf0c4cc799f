import { appendFileSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { redactSecrets } from '@velto/shared/utils/redact-secrets';

/** Appends whole lines to a file that is moved to "<file>.1" before it grows past its limit. */
export class LogFile {
  readonly path: string;
  readonly #limit: number;
  readonly #onRotationFailed: (error: unknown) => void;

  constructor(path: string, limit: number, onRotationFailed: (error: unknown) => void = () => {}) {
    this.path = path;
    this.#limit = limit;
    this.#onRotationFailed = onRotationFailed;
  }

  /** The line is on its way to the disk when this returns; throws when it can't be written. */
  append(line: string): void {
    const text = `${redactSecrets(line)}\n`;
    mkdirSync(dirname(this.path), { recursive: true });
    this.#rotateBefore(Buffer.byteLength(text));
    appendFileSync(this.path, text);
  }

  #rotateBefore(bytes: number): void {
    try {
      const size = statSync(this.path, { throwIfNoEntry: false })?.size;
      if (size === undefined || size + bytes <= this.#limit) return;
      rmSync(`${this.path}.1`, { force: true });
      renameSync(this.path, `${this.path}.1`);
    } catch (error) {
      this.#onRotationFailed(error);
    }
  }
}
