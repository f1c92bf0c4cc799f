import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Names of the folders that each hold a source or skill; one behind a link counts. Hidden ones are an import that still
 * runs or was cut off.
 */
export function listEntityFolders(path: string): string[] {
  const isFolder = (name: string) => statSync(join(path, name), { throwIfNoEntry: false })?.isDirectory();
  return readdirSync(path).filter((name) => !name.startsWith('.') && isFolder(name));
}
