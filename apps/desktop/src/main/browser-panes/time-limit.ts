export const NAVIGATION_LIMIT_MS = 30_000;

export const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value));

/** How long a caller's wait may take. */
export const waitLimit = (timeoutMs: number | undefined): number => clamp(timeoutMs ?? 10_000, 100, 120_000);
