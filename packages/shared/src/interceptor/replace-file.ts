import { renameSync, rmSync, writeFileSync } from 'node:fs';

/** Another process reads these files at any moment: it must find the old text or the new, never a part. */
export function replaceFile(path: string, text: string): void {
  const temporary = `${path}.tmp`;
  try {
    writeFileSync(temporary, text);
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
