// Plain JavaScript: for a file that the cache doesn't hold, Node first loads its type stripper, which takes longer than
// many modules.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

enableCompileCache(join(import.meta.dirname, '../../../.cache/compiled'));
await import('./serve.ts');
