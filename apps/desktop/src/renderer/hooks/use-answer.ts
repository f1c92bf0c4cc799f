import { describeFailure } from '@velto/shared/i18n/engine-text';
import { useCallback, useEffect, useState } from 'react';
import { useLatest } from '../lib/use-latest.ts';

interface Answer<Value> {
  value?: Value;
  error?: string;
}

/**
 * Asks at once, and again whenever `cue` changes; the last answer stays meanwhile and an overtaken one is dropped.
 * For something else to ask about, mount the component anew.
 */
export function useAnswer<Value>(ask: () => Promise<Value>, cue?: unknown) {
  const latest = useLatest(ask);
  const [answer, setAnswer] = useState<Answer<Value>>();
  const [turn, setTurn] = useState(0);
  useEffect(() => {
    let isCurrent = true;
    latest()().then(
      (value) => isCurrent && setAnswer({ value }),
      (failure) => isCurrent && setAnswer((last) => ({ ...last, error: describeFailure(failure) ?? String(failure) })),
    );
    return () => void (isCurrent = false);
  }, [latest, cue, turn]);
  const reload = useCallback(() => setTurn((last) => last + 1), []);
  return { ...answer, isLoading: answer === undefined, reload };
}

/** What is known of `subject`: undefined without one, until the answer has come, and when there is none. */
export function useAnswerFor<Subject, Value>(
  subject: Subject | undefined,
  ask: (subject: Subject) => Promise<Value>,
): Value | undefined {
  const latest = useLatest(ask);
  const [answer, setAnswer] = useState<{ subject: Subject; value: Value }>();
  useEffect(() => {
    if (subject === undefined) return undefined;
    let isCurrent = true;
    latest()(subject).then(
      (value) => isCurrent && setAnswer({ subject, value }),
      () => undefined,
    );
    return () => void (isCurrent = false);
  }, [latest, subject]);
  return answer && answer.subject === subject ? answer.value : undefined;
}
