import { useLayoutEffect, useState } from 'react';

/** A function that answers the value of the last render, for callbacks that must stay the same. */
export function useLatest<T>(value: T): () => T {
  const [box] = useState(() => {
    let current = value;
    return {
      read: () => current,
      write: (next: T) => {
        current = next;
      },
    };
  });
  useLayoutEffect(() => box.write(value));
  return box.read;
}
