// What an agent's process is started with. Plain JavaScript, so that the cache is on before our modules are compiled:
// without it, each start loads Node's type stripper for them.
import { createRequire, enableCompileCache } from 'node:module';
import { join } from 'node:path';

enableCompileCache(process.env.VELTO_COMPILE_CACHE ?? join(import.meta.dirname, '../../../../.cache/compiled'));
createRequire(import.meta.url)('../unified-network-interceptor.ts');
