export const NO_BROWSER: string;
export function isProgram(file: string): boolean;
export function findBrowser(): string | undefined;
