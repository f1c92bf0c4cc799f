/**
 * By path, what a file held when it was first read in this step of the program; null for one that was missing. Nobody in
 * this process comes between reading and saving within a step, but another computer can, and then the change has to be
 * laid over what that has written.
 */
const texts = new Map<string, string | null>();

export function noteRead(path: string, text: string | null): void {
  if (texts.size === 0) queueMicrotask(() => texts.clear());
  if (!texts.has(path)) texts.set(path, text);
}

/** What is read from now on in this step is this. */
export function noteSaved(path: string, text: string | null): void {
  texts.delete(path);
  noteRead(path, text);
}

/** Undefined where nobody has looked: then the file is to be replaced whatever it holds. */
export const readInStep = (path: string): string | null | undefined => texts.get(path);
