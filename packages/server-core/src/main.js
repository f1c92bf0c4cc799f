// Plain JavaScript: for a file that the cache doesn't hold, Node first loads its type stripper, which takes longer than
// many modules.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { findCurrentBundle, recordOf } from '@velto/shared/utils/bundle';

enableCompileCache(join(import.meta.dirname, '../../../.cache/compiled'));
const bundle = findCurrentBundle(recordOf('server'));
await import(bundle ? pathToFileURL(bundle).href : './serve.ts');
