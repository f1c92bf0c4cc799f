import { freshConfigFolder } from './config-folder.ts';
import { makeTestHome } from './test-home.ts';

declare global {
  var veltoWorkerHome: string | undefined;
}

/**
 * Runs before every test file. The configuration folder is fixed when its module loads, and test files of one worker
 * share their modules, so the first import must already find a temporary home: else a test writes to the developer's.
 */
if (!globalThis.veltoWorkerHome) {
  const home = makeTestHome();
  home.enter();
  globalThis.veltoWorkerHome = home.path;
}
// A workspace of the file before would be the first one of this.
freshConfigFolder();
