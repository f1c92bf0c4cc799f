export const NAVIGATION_LIMIT_MS = 30_000;

export class TimeLimitError extends Error {}

export async function withinLimit<T>(ms: number, complaint: string, work: Promise<T>): Promise<T> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new TimeLimitError(complaint)), ms);
  try {
    return await Promise.race([work, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}

export const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value));

/** How long a caller's wait may take. */
export const waitLimit = (timeoutMs: number | undefined): number => clamp(timeoutMs ?? 10_000, 100, 120_000);
