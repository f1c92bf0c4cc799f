import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { mergeTexts } from '@velto/shared/utils/merge-texts';
import { useCallback, useEffect, useRef, useState, type ChangeEvent, type KeyboardEvent } from 'react';
import { useLatest } from '../../lib/use-latest.ts';
import { toast } from '../ui/toaster.tsx';
import { beforeClose } from '../../lib/before-close.ts';
import { holdUnsaved } from '../window/hold-unsaved.ts';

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
  /** One after the other: a text may show as saved long before the drive has it, and would pass for an agent's. */
  const saving = useRef<Promise<void>>(undefined);
  const isGone = useRef(false);
  const latestSave = useLatest(save);
  const latestSaved = useLatest(saved);
  /**
   * What a long text went on from, and what was stored then. An agent may change the same text while it is written; that
   * is shown when the field is left, since it would move the caret.
   */
  const start = useRef<{ text: string; saved: string }>(undefined);
  const isLeft = useRef(false);

  const settle = useCallback(() => {
    if (!isLeft.current || unsent.current !== undefined) return;
    start.current = undefined;
    setDraft((shown) => shown && { ...shown, isStored: true });
  }, []);

  const send = useCallback(async () => {
    const text = unsent.current;
    if (text === undefined) return;
    unsent.current = undefined;
    const stored = latestSaved();
    const { current: from } = start;
    const isChanged = from && ![from.text, from.saved].some((known) => known.trim() === stored.trim());
    // No space at the end is stored, and nobody has taken it away. Of two additions the one being written goes first.
    const merged = isChanged ? mergeTexts(from.text.trimEnd(), text.trimEnd(), stored) : text;
    try {
      await latestSave()(merged);
      if (from) start.current = { text, saved: stored };
      settle();
    } catch (error) {
      // A later text takes this one's place.
      if (unsent.current !== undefined) return;
      unsent.current = text;
      if (isGone.current) return holdUnsaved(text, latestSave(), error);
      toast.error(i18n.t('toast.notSaved'), { description: describeFailure(error) });
    }
  }, [latestSave, latestSaved, settle]);

  /** Whether the text is stored, also one that the loss of the focus has sent a moment ago. */
  const commit = useCallback(async () => {
    // At once where nothing is under way: with a canvas that closes, both the field and what keeps its text go.
    if (unsent.current !== undefined) saving.current = saving.current ? saving.current.then(send) : send();
    const last = saving.current;
    await last;
    if (saving.current === last) saving.current = undefined;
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
  const value = isOutdated ? saved : draft.text;
  return {
    value,
    onChange({ target }: ChangeEvent<Field>) {
      isLeft.current = false;
      unsent.current = target.value;
      setDraft({ text: target.value });
      if (target.tagName !== 'TEXTAREA') return;
      start.current ??= { text: value, saved };
      saveSoon();
    },
    onBlur() {
      isLeft.current = true;
      void commit().then(settle);
    },
    onKeyDown({ key, currentTarget, nativeEvent }: KeyboardEvent<Field>) {
      if (key === 'Enter' && currentTarget.tagName === 'INPUT' && !nativeEvent.isComposing) currentTarget.blur();
    },
  };
}
