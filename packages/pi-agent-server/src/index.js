// Plain JavaScript, so that the cache is on before the library's many modules are compiled.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { findCurrentBundle, recordOf } from '@velto/shared/utils/bundle';

enableCompileCache(process.env.VELTO_COMPILE_CACHE ?? join(import.meta.dirname, '../../../.cache/compiled'));
// The library would otherwise download helper programs and catalogues.
process.env.PI_OFFLINE = '1';
// Standard output belongs to the protocol, whatever a library thinks worth logging.
console.log = console.info = console.debug = console.error;
const bundle = findCurrentBundle(recordOf('pi-agent-server'));
await import(bundle ? pathToFileURL(bundle).href : './main.ts');
