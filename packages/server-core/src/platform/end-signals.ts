let isEnding = false;

/**
 * Ctrl+C and a closed terminal tell every program that was started there, so the agents may end before this process.
 */
export const isToldToEnd = (): boolean => isEnding;

export function onEndSignal(end: () => void): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      isEnding = true;
      end();
    });
  }
}
