export const isMac = navigator.platform.toLowerCase().includes('mac');
const isWindows = navigator.platform.toLowerCase().startsWith('win');

export const PATH_SEP = isWindows ? '\\' : '/';

/** The last part of a path; empty for a root. */
export const getPathBasename = (path: string): string => path.split(/[\\/]/).filter(Boolean).at(-1) ?? '';
