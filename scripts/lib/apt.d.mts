/**
 * Declares the types of apt.mjs, which is plain JavaScript, for TypeScript callers.
 */
export function canInstall(): boolean;
export function install(...packages: string[]): void;
