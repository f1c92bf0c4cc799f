import type { PlatformServices } from '../platform/types.ts';

/** Where agent backends find the programs that ship with the application. */
export type BackendHostRuntimeContext = Pick<PlatformServices, 'appRootPath' | 'resourcesPath' | 'isPackaged'>;

export function buildBackendHostRuntimeContext({
  appRootPath,
  resourcesPath,
  isPackaged,
}: BackendHostRuntimeContext): BackendHostRuntimeContext {
  return { appRootPath, resourcesPath, isPackaged };
}
