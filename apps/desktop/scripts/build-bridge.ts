import { resolve } from 'node:path';
import { build } from 'esbuild';

/**
 * The text of the function expression that the shell injects before a window's page: see `bridge/contract.ts`.
 * Everything is inside the function, so nothing of it is on a global.
 */
export async function buildBridge(): Promise<string> {
  const result = await build({
    entryPoints: [resolve(import.meta.dirname, '../src/bridge/start-bridge.ts')],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'bridge',
    platform: 'browser',
    target: 'es2024',
    minify: true,
    legalComments: 'none',
    logLevel: 'warning',
  });
  return `(function (boot, native) {"use strict";${result.outputFiles[0]!.text}bridge.startBridge(boot, native);})`;
}
