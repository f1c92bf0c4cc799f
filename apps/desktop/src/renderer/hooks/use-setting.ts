import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { useCallback, useEffect, useRef, useState } from 'react';
import { toast } from '../components/ui/toaster.tsx';
import { announceSettingsChange, onSettingsChange } from '../lib/settings-changes.ts';
import { throwIfRefused } from '../lib/throw-if-refused.ts';
import { useLatest } from '../lib/use-latest.ts';

export interface SettingSource<Value> {
  /** Shown until the first read has answered. */
  initial: Value;
  read: () => Promise<Value>;
  /**
   * Fails by throwing, or by answering `success: false`. Absent for a value that is only shown. `basedOn` is what was
   * shown when the user changed it.
   */
  write?: (value: Value, basedOn: Value) => Promise<unknown>;
}

export interface Setting<Value> {
  value: Value;
  /** Shows the value at once. Answers whether it was stored; if not, the old one is back and the user was told. */
  set: (value: Value) => Promise<boolean>;
  reload: () => Promise<void>;
  isLoading: boolean;
  /** Why nothing could be read yet. A later read that fails keeps the last value. */
  error?: string;
}

export function showSettingFailure(failure: unknown): void {
  toast.error(i18n.t('toast.failedToSaveSetting'), { id: 'setting-not-saved', description: describeFailure(failure) });
}

/** A stored value, read again whenever it may have changed. For another owner, mount its component with another key. */
export function useSetting<Value>(source: SettingSource<Value>): Setting<Value> {
  const latest = useLatest(source);
  const [state, setState] = useState<Pick<Setting<Value>, 'value' | 'isLoading' | 'error'>>({
    value: source.initial,
    isLoading: true,
  });
  const shown = useLatest(state.value);
  const known = useRef({ stored: source.initial, isRead: false, turn: 0, writes: 0 });

  const reload = useCallback(async () => {
    const facts = known.current;
    // The answer could be older than what is being written.
    if (facts.writes > 0) return;
    const turn = ++facts.turn;
    const take = (value: Value) => {
      if (turn !== facts.turn) return;
      facts.stored = value;
      facts.isRead = true;
      setState({ value, isLoading: false });
    };
    const fail = (failure: unknown) => {
      if (turn !== facts.turn || facts.isRead) return;
      setState({ value: facts.stored, isLoading: false, error: describeFailure(failure) });
    };
    await latest().read().then(take, fail);
  }, [latest]);

  const set = useCallback(
    async (value: Value) => {
      const facts = known.current;
      const basedOn = shown();
      facts.turn += 1;
      facts.writes += 1;
      setState({ value, isLoading: false });
      try {
        throwIfRefused(await latest().write?.(value, basedOn));
        facts.stored = value;
        return true;
      } catch (failure) {
        showSettingFailure(failure);
        return false;
      } finally {
        facts.writes -= 1;
        if (facts.writes === 0) setState({ value: facts.stored, isLoading: false });
        announceSettingsChange();
      }
    },
    [latest, shown],
  );

  useEffect(() => {
    void reload();
    return onSettingsChange(() => void reload());
  }, [reload]);

  return { ...state, set, reload };
}
