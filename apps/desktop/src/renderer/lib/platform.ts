import type { TFunction } from 'i18next';

export const isMac = navigator.platform.toLowerCase().includes('mac');
export const isWindows = navigator.platform.toLowerCase().startsWith('win');
export const isLinux = navigator.platform.toLowerCase().includes('linux');
/** A build that is served to a browser instead of shown in a desktop window. */
export const isWebUI = Boolean(import.meta.env['RENDERER_IS_WEBUI']);

/** Of this machine; a path may belong to a server that uses the other one. */
export const PATH_SEP = isWindows ? '\\' : '/';

/** The last part of a path; empty for a root. */
export const getPathBasename = (path: string): string => path.split(/[\\/]/).filter(Boolean).at(-1) ?? '';

/** "~/code/file.ts" for a file in a macOS home folder. */
export const formatFilePath = (path: string): string => path.replace(/^\/Users\/[^/]+\/(?=.)/, '~/');

/** In the form that follows "Show in"; other sentences would have to bend it. */
export function getFileManagerName(t: TFunction): string {
  if (isMac) return 'Finder';
  return isWindows ? 'Explorer' : t('common.fileManager');
}
