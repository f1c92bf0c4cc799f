// Plain JavaScript: for a file that the cache doesn't hold, Node first loads its type stripper, which takes longer than
// many modules.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { findCurrentBundle } from './bundle.js';

// Halves the time until the engines are loaded. Everything else is imported after it.
enableCompileCache(process.env.VELTO_COMPILE_CACHE ?? join(import.meta.dirname, '../../../../.cache/compiled'));
const bundle = findCurrentBundle();
const { launch } = await (bundle ? import(pathToFileURL(bundle).href) : import('./launch.ts'));
await launch(process.argv.slice(2));
