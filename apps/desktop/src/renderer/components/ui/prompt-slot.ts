import { useSyncExternalStore } from 'react';

/** The one question of a kind that waits for the user: any code asks it, and one host draws it. */
export function createPromptSlot<Request, Answer>(cancelled: Answer) {
  let pending: { request: Request; resolve: (answer: Answer) => void } | null = null;
  const listeners = new Set<() => void>();
  const replace = (next: typeof pending, answerToLast: Answer) => {
    const last = pending;
    pending = next;
    for (const listener of listeners) listener();
    last?.resolve(answerToLast);
  };
  const subscribe = (listener: () => void) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  return {
    /** A newer question cancels an open one. */
    ask: (request: Request) => new Promise<Answer>((resolve) => replace({ request, resolve }, cancelled)),
    isAsking: () => pending !== null,
    settle: (answer: Answer) => replace(null, answer),
    useRequest: () => useSyncExternalStore(subscribe, () => pending?.request ?? null),
  };
}
