import { stampOfFile } from '../../../utils/disk/files.ts';

/**
 * The files that the model knows as they are. One that it writes whole would take away what somebody else has written
 * since it read the file, or what it never saw.
 */
export class KnownFiles {
  readonly #stamps = new Map<string, string>();
  readonly #changing = new Set<string>();

  /** Also one that doesn't exist. */
  isKnown(path: string): boolean {
    const stamp = stampOfFile(path);
    return stamp === '' || stamp === this.#stamps.get(path);
  }

  noteRead(path: string): void {
    this.#stamps.set(path, stampOfFile(path));
  }

  /** An edit fits in with what somebody else wrote elsewhere in the file, and leaves that unseen. */
  noteChange(path: string): void {
    if (this.isKnown(path)) this.#changing.add(path);
    else this.#changing.delete(path);
  }

  /** Several edits of one file may run at once, and each end counts. */
  noteChanged(path: string): void {
    if (this.#changing.has(path)) this.noteRead(path);
  }
}
