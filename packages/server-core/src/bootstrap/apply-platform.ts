import { initializeBackendHostRuntime } from '@velto/shared/agent/backend/factory';
import { buildBackendHostRuntimeContext } from '../domain/index.ts';
import { setFetcherPlatform } from '../models/index.ts';
import type { PlatformServices } from '../platform/types.ts';
import { setImageProcessor } from '../services/image.ts';
import { setSearchPlatform } from '../services/session-search.ts';
import { setSessionPlatform } from '../sessions/runtime-hooks.ts';

/** Hands the host's services to everything in the server that keeps them for the whole process. */
export function applyPlatformToServer(platform: PlatformServices): void {
  setFetcherPlatform(platform);
  setSessionPlatform(platform);
  setImageProcessor(platform.imageProcessor);
  setSearchPlatform(platform);
  initializeBackendHostRuntime({ hostRuntime: buildBackendHostRuntimeContext(platform) });
}
