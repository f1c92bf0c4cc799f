/**
 * Types for the plain JavaScript in bundle.js, used by TypeScript callers.
 */
export const BUNDLE_FOLDER: string;
export const BUNDLES: Record<string, string>;
export function recordOf(bundle: string): string;
export function versionOf(path: string): string;
export function findCurrentBundle(record: string): string | undefined;
