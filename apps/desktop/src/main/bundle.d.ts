/**
 * Declares types only; a search that finds no bundle gives undefined.
 */
export const BUNDLE_FOLDER: string;
export const BUNDLE_RECORD: string;
export function versionOf(path: string): string;
export function findCurrentBundle(record?: string): string | undefined;
