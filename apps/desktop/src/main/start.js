// Plain JavaScript: for a file that the cache doesn't hold, Node first loads its type stripper, which takes longer than
// many modules.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { findCurrentBundle, recordOf } from '@velto/shared/utils/bundle';

// Halves the time until the engines are loaded. Everything else is imported after it.
enableCompileCache(process.env.VELTO_COMPILE_CACHE ?? join(import.meta.dirname, '../../../../.cache/compiled'));

function load(name) {
  const bundle = findCurrentBundle(recordOf(name));
  return import(bundle ? pathToFileURL(bundle).href : `./${name}.ts`);
}

/** `mayGoOn` is asked while the browser starts. Answers false when it refuses: then nothing of this start is left. */
export async function start(argv, mayGoOn = () => true) {
  const { canGoAhead, takeFirstSteps } = await load('first-steps');
  const claiming = canGoAhead ? takeFirstSteps(argv) : undefined;
  // Whoever started us from a menu sees no terminal, so a failure is told by `launch`.
  const claim = await claiming?.catch(() => null);
  // Who handed over to one that runs already has nothing more to start.
  if (claim !== null && !mayGoOn()) {
    claim?.letGo();
    return false;
  }
  const { launch } = await load('launch');
  await launch(argv, claiming);
  return true;
}
