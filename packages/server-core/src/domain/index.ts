export { validateFilePath } from './file-path-guard.ts';
export { buildBackendHostRuntimeContext, type BackendHostRuntimeContext } from './host-runtime-context.ts';
export { orFailure } from './or-failure.ts';
export { fitIntoFolder, sanitizeFilename } from './sanitize-filename.ts';
export { CONSOLE_LOGGER, createScopedLogger } from './scoped-logger.ts';
export { getWorkspaceAllowedDirs, getWorkspaceOrThrow } from './workspaces.ts';
export type { Logger } from '../platform/types.ts';
