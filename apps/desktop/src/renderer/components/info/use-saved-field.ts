import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { useCallback, useEffect, useRef, useState, type ChangeEvent, type KeyboardEvent } from 'react';
import { useLatest } from '../../lib/use-latest.ts';
import { toast } from '../ui/toaster.tsx';
import { BEFORE_CLOSE } from '../window/use-window-close.ts';

type Field = HTMLInputElement | HTMLTextAreaElement;

const LEAVING = [BEFORE_CLOSE, 'pagehide'];

/**
 * The properties of a text field that is saved however it is left. `save` settles once `saved` is up to date; a text
 * that it passes over snaps back. Key the field by what it edits, so that a last text goes to its own owner.
 */
export function useSavedField(saved: string, save: (text: string) => Promise<unknown>) {
  const [draft, setDraft] = useState<string>();
  const unsent = useRef<string>(undefined);
  const latestSave = useLatest(save);

  const commit = useCallback(async () => {
    const text = unsent.current;
    if (text === undefined) return;
    unsent.current = undefined;
    try {
      await latestSave()(text);
      setDraft((shown) => (shown === text && unsent.current === undefined ? undefined : shown));
    } catch (error) {
      unsent.current ??= text;
      toast.error(i18n.t('toast.notSaved'), { description: describeFailure(error) });
    }
  }, [latestSave]);

  useEffect(() => {
    const leave = () => void commit();
    for (const name of LEAVING) window.addEventListener(name, leave);
    return () => {
      for (const name of LEAVING) window.removeEventListener(name, leave);
      // Rows open on the press, so the field is gone before it could lose the focus.
      leave();
    };
  }, [commit]);

  return {
    value: draft ?? saved,
    onChange({ target }: ChangeEvent<Field>) {
      unsent.current = target.value;
      setDraft(target.value);
    },
    onBlur: () => void commit(),
    onKeyDown({ key, currentTarget, nativeEvent }: KeyboardEvent<Field>) {
      if (key === 'Enter' && currentTarget.tagName === 'INPUT' && !nativeEvent.isComposing) currentTarget.blur();
    },
  };
}
