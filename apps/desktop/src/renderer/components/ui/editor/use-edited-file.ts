/*
 * Carries one file's text from reading through editing to saving. Edits that differ from the file
 * also go into the unsaved forms, together with the text they began from, so they outlive the
 * component, and the next mounting takes them up instead of reading. Saving reads the file once
 * more and asks before it replaces anything other than that first text.
 */
import { describeFailure, translateEngineText } from '@velto/shared/i18n/engine-text';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '@velto/shared/utils/message-of';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { getUnsavedForm, keepForm } from '../../../lib/unsaved-forms.ts';
import { confirmOverwrite } from '../confirm.ts';
import { toast } from '../toaster.tsx';

type Reading = { status: 'loading' } | { status: 'failed'; message: string } | { status: 'read'; text: string };

const keyOf = (path: string): string => `file/${path}`;
/**
 * `stored` is the text that the edits began from. It is kept with them so that a save after a new
 * mounting can still tell whether the file has changed.
 */
const getKept = (path: string) => getUnsavedForm<{ stored: string; edited: string }>(keyOf(path));

export const hasUnsavedText = (path: string): boolean => getKept(path) !== undefined;

/** Only a file that isn't there yet begins empty; after any other failure, saving would write over what is unread. */
async function readOrEmpty(path: string): Promise<string> {
  try {
    return await desktopApi().readFile(path);
  } catch (failure) {
    if (messageOf(failure).includes('ENOENT')) return '';
    throw failure;
  }
}

/** One file from reading to saving. */
export function useEditedFile(path: string) {
  const { t } = useTranslation();
  const [kept] = useState(() => getKept(path));
  // With kept edits the file is not read at mounting; a change made to it meanwhile comes to light
  // when saving.
  const [reading, setReading] = useState<Reading>(kept ? { status: 'read', text: kept.stored } : { status: 'loading' });
  const [edited, setEdited] = useState(kept?.edited);
  const [isSaving, setSaving] = useState(false);

  // `retry` merely sets the status back to loading, which flips this flag and makes the effect
  // read again.
  const isLoading = reading.status === 'loading';
  useEffect(() => {
    if (!isLoading) return undefined;
    // An answer that arrives after unmounting or a change of path is dropped.
    let isCurrent = true;
    readOrEmpty(path).then(
      (text) => isCurrent && setReading({ status: 'read', text }),
      (failure) => isCurrent && setReading({ status: 'failed', message: translateEngineText(messageOf(failure)) }),
    );
    return () => void (isCurrent = false);
  }, [path, isLoading]);

  const discard = () => keepForm(keyOf(path), undefined);
  const edit = (text: string) => {
    setEdited(text);
    // Typing back to the text that was read also clears the kept copy: with 'a' read, 'b' is kept,
    // and a return to 'a' discards it.
    if (reading.status === 'read' && text !== reading.text)
      keepForm(keyOf(path), { stored: reading.text, edited: text });
    else discard();
  };

  /** What is to be replaced; undefined where the user wants to keep it. */
  const askWhatToReplace = async (known: string) => {
    const stored = await readOrEmpty(path);
    // A file that has vanished reads as '', which is an answer too; only undefined stops the save.
    return stored === known || (await confirmOverwrite()) ? stored : undefined;
  };

  /** Answers the text that was written, if any was. */
  const save = async (): Promise<string | undefined> => {
    if (reading.status !== 'read' || edited === undefined) return undefined;
    setSaving(true);
    try {
      const replaced = await askWhatToReplace(reading.text);
      if (replaced === undefined) return undefined;
      await desktopApi().writeFile(path, edited, replaced);
      // Comes after the write, so that a failed one leaves the edits kept.
      discard();
      toast.success(t('editor.saved'));
      return edited;
    } catch (failure) {
      toast.error(t('editor.saveFailed'), { description: describeFailure(failure) });
      return undefined;
    } finally {
      setSaving(false);
    }
  };

  const isDirty = reading.status === 'read' && edited !== undefined && edited !== reading.text;
  const retry = () => setReading({ status: 'loading' });
  return { reading, kept: kept?.edited, edited, isDirty, isSaving, edit, save, discard, retry };
}
