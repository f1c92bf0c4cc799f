import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';

const require = createRequire(import.meta.url);

/**
 * A large library that the application can start without: it is loaded at the first call. Bundlers don't see it, so it
 * has to be installed beside a bundle.
 */
export function lazyModule<T>(name: string): () => T {
  let loaded: T | undefined;
  // Resolved as an import: some packages have no entry for `require`.
  return () => (loaded ??= require(fileURLToPath(import.meta.resolve(name))) as T);
}
