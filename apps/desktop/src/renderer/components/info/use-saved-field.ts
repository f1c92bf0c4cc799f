import { i18n } from '@velto/shared/i18n/instance';
import { useCallback, useEffect, useRef, useState, type ChangeEvent, type KeyboardEvent } from 'react';
import { beforeClose } from '../../lib/before-close.ts';
import { useLatest } from '../../lib/use-latest.ts';
import { holdUnsaved } from '../ui/hold-unsaved.tsx';
import { failWith } from '../ui/show-failure.ts';

type Field = HTMLInputElement | HTMLTextAreaElement;

/** A long text is also saved while it is being written: a crash would take all of it. Half a name is none. */
const LONGEST_UNSAVED_MS = 2000;

/**
 * The properties of a text field that is saved however it is left. `save` settles once `saved` is up to date; a text
 * that it passes over snaps back. Key the field by what it edits, so that a last text goes to its own owner.
 */
export function useSavedField(saved: string, save: (text: string) => Promise<unknown>) {
  const [draft, setDraft] = useState<{ text: string; isStored?: boolean }>();
  const unsent = useRef<string>(undefined);
  const lastSent = useRef<string>(undefined);
  const saving = useRef<Promise<void>>(undefined);
  const isGone = useRef(false);
  const latestSave = useLatest(save);

  const send = useCallback(async () => {
    const text = unsent.current;
    if (text === undefined) return;
    unsent.current = undefined;
    lastSent.current = text;
    try {
      await latestSave()(text);
      setDraft((shown) => (shown?.text === text && unsent.current === undefined ? { text, isStored: true } : shown));
    } catch (error) {
      // A later text is on its way, and takes this one's place.
      if (lastSent.current !== text) return;
      unsent.current ??= text;
      if (isGone.current) return holdUnsaved(text, latestSave(), error);
      failWith(i18n.t('toast.notSaved'))(error);
    }
  }, [latestSave]);

  /** Whether the text is stored, also one that the loss of the focus has sent a moment ago. */
  const commit = useCallback(async () => {
    if (unsent.current !== undefined) saving.current = send();
    await saving.current;
    return unsent.current === undefined;
  }, [send]);

  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const saveSoon = () => {
    timer.current ??= setTimeout(() => {
      timer.current = undefined;
      void commit();
    }, LONGEST_UNSAVED_MS);
  };

  useEffect(() => {
    isGone.current = false;
    const leave = () => void commit();
    const stopKeeping = beforeClose(() => commit());
    window.addEventListener('pagehide', leave);
    return () => {
      window.removeEventListener('pagehide', leave);
      isGone.current = true;
      clearTimeout(timer.current);
      timer.current = undefined;
      // Rows open on the press, so the field is gone before it could lose the focus.
      void commit().finally(stopKeeping);
    };
  }, [commit]);

  // Who comes back from another program goes on behind the space that was typed last, which is not stored.
  const isOutdated = !draft || (draft.isStored && draft.text.trim() !== saved.trim());
  return {
    value: isOutdated ? saved : draft.text,
    onChange({ target }: ChangeEvent<Field>) {
      unsent.current = target.value;
      setDraft({ text: target.value });
      if (target.tagName === 'TEXTAREA') saveSoon();
    },
    onBlur: () => void commit(),
    onKeyDown({ key, currentTarget, nativeEvent }: KeyboardEvent<Field>) {
      if (key === 'Enter' && currentTarget.tagName === 'INPUT' && !nativeEvent.isComposing) currentTarget.blur();
    },
  };
}
