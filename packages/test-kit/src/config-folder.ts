import { copyFileSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { forgetWorkspaceFolders } from '@velto/shared/utils/disk/workspace-presence';

const SHIPPED_DEFAULTS = join(import.meta.dirname, '../../../apps/desktop/resources/config-defaults.json');

/**
 * Gives the test a configuration folder as a first start leaves it, with the default workspaces folder below it.
 * Test files of one worker share that folder: each begins with an empty one, and can ask for it again.
 */
export function freshConfigFolder(): string {
  const home = globalThis.veltoWorkerHome;
  if (!home) throw new Error('No temporary home: the set-up file of the tests did not run');
  const folder = join(home, '.velto');
  // What an earlier test has begun to write may still arrive in a folder that is being removed.
  rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 20 });
  forgetWorkspaceFolders();
  mkdirSync(folder);
  copyFileSync(SHIPPED_DEFAULTS, join(folder, 'config-defaults.json'));
  return folder;
}
