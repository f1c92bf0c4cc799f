// Plain JavaScript: for a file that the cache doesn't hold, Node first loads its type stripper, which takes longer than
// many modules.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// Halves the time until the engines are loaded. Everything else is imported after it.
enableCompileCache(join(import.meta.dirname, '../../../../.cache/compiled'));
const { launch } = await import('./launch.ts');
await launch(process.argv.slice(2));
