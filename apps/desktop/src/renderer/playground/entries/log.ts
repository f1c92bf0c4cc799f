/** A handler that only tells the console what would have happened. */
export const log =
  (what: string) =>
  (...values: unknown[]): void =>
    console.info(`[Playground] ${what}`, ...values);
