export class TimeLimitError extends Error {}

/** The outcome of the work, or a failure with the complaint. The work itself goes on, unheard. */
export async function withinLimit<T>(ms: number, complaint: string, work: Promise<T>): Promise<T> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new TimeLimitError(complaint)), ms);
  try {
    return await Promise.race([work, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
