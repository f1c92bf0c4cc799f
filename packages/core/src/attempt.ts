/** What it reads, and `otherwise` where that throws. */
export function attempt<T>(read: () => T): T | undefined;
export function attempt<T>(read: () => T, otherwise: NoInfer<T>): T;
export function attempt<T>(read: () => T, otherwise?: T): T | undefined {
  try {
    return read();
  } catch {
    return otherwise;
  }
}
