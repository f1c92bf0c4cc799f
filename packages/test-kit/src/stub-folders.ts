import { vi } from 'vitest';

const NAMES = { home: ['HOME', 'USERPROFILE'], temporary: ['TMPDIR', 'TEMP', 'TMP'] };

/** Moves the user's home or the folder for temporary files, by the names that any system has for it. */
export function stubFolder(folder: keyof typeof NAMES, path: string): void {
  for (const name of NAMES[folder]) vi.stubEnv(name, path);
}
