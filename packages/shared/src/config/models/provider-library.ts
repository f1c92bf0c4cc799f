import { lazyModule } from '../../utils/lazy-module.ts';

/** What the coding agent's library knows of its providers. */
export const providerLibrary = lazyModule<typeof import('@earendil-works/pi-ai/providers/all')>(
  '@earendil-works/pi-ai/providers/all',
);
