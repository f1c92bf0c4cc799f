import {
  buildBackendHostRuntimeContext,
  CONSOLE_LOGGER,
  createScopedLogger,
  type BackendHostRuntimeContext,
  type Logger,
} from '../domain/index.ts';
import type { PlatformServices } from '../platform/types.ts';

let platform: PlatformServices | undefined;
let log = createScopedLogger(CONSOLE_LOGGER, 'models');

/** The backends find their programs through the host's paths, so it calls this before the first refresh. */
export function setFetcherPlatform(services: PlatformServices): void {
  platform = services;
  log = createScopedLogger(services.logger, 'models');
}

export const modelLog = (): Logger => log;

export function getFetcherRuntime(): BackendHostRuntimeContext {
  if (!platform) throw new Error('The model fetchers have no platform services yet');
  return buildBackendHostRuntimeContext(platform);
}
