import type { WorkspaceFile } from './sessions.ts';

/** The files of one folder, with what they have in common said once: a sixth of the bytes of a flat list. */
export interface PackedFiles extends Pick<WorkspaceFile, 'sessionId' | 'sessionTitle' | 'origin' | 'category'> {
  /** The folder, with the server's separator at its end. */
  prefix: string;
  files: [name: string, size: number, mtime: number][];
}

/** The newest first. A server that doesn't pack answers with the files themselves. */
export function unpackFiles(answer: readonly (PackedFiles | WorkspaceFile)[]): WorkspaceFile[] {
  const all: WorkspaceFile[] = [];
  for (const entry of answer) {
    if (!('files' in entry)) {
      all.push(entry);
      continue;
    }
    const { prefix, sessionId, sessionTitle, origin, category } = entry;
    for (const [name, size, mtime] of entry.files)
      all.push({ name, path: prefix + name, size, mtime, sessionId, sessionTitle, origin, category });
  }
  return all.toSorted((a, b) => (b.mtime ?? 0) - (a.mtime ?? 0));
}
