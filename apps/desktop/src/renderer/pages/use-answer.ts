import { describeFailure } from '@velto/shared/i18n/engine-text';
import { useEffect, useState } from 'react';

/** Asks again whenever `ask` or `version` changes. The last good answer stays meanwhile, and after a failure. */
export function useAnswer<Value>(ask: () => Promise<Value>, version: unknown) {
  const [state, setState] = useState<{ value?: Value; error?: string; isLoading: boolean }>({ isLoading: true });
  useEffect(() => {
    let isCurrent = true;
    const fail = (error: unknown) =>
      setState(({ value }) => ({ value, error: describeFailure(error), isLoading: false }));
    ask().then(
      (value) => isCurrent && setState({ value, isLoading: false }),
      (error: unknown) => isCurrent && fail(error),
    );
    return () => {
      isCurrent = false;
    };
  }, [ask, version]);
  return state;
}
