import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BackendModule } from 'i18next';

/** For a process that speaks one language at a time. All of them together load longer than its own code. */
export const languageFiles: BackendModule = {
  type: 'backend',
  init() {},
  // Not asynchronous: what is said right after a change is in the new language.
  read(code, _namespace, done) {
    try {
      done(null, JSON.parse(readFileSync(join(import.meta.dirname, 'locales', `${code}.json`), 'utf8')));
    } catch (error) {
      done(error as Error, false);
    }
  },
};
