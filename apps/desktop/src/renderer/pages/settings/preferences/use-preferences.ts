import { useEffect, useRef, useState } from 'react';
import { holdUnsaved } from '../../../components/ui/hold-unsaved.tsx';
import { showSettingFailure, useSetting } from '../../../hooks/use-setting.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { throwIfRefused } from '../../../lib/throw-if-refused.ts';
import { useLastSave } from '../../../lib/use-last-save.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import {
  applyPreferenceChanges,
  readPreferencesForm,
  type PreferenceField,
  type PreferencesFormState,
} from './preferences-form.ts';

const SAVE_DELAY_MS = 500;

type Changes = Partial<PreferencesFormState>;

/** One after the other, also across visits of the page: each save starts from the file that the last one left. */
let lastSave: Promise<unknown> = Promise.resolve();

function store(changes: Changes): Promise<void> {
  const api = desktopApi();
  const saving = lastSave.then(async () => {
    const { content } = await api.readPreferences();
    throwIfRefused(await api.writePreferences(applyPreferenceChanges(content, changes, Date.now())));
  });
  lastSave = saving.catch(() => undefined);
  return saving;
}

const without = (changes: Changes, saved: Changes): Changes =>
  Object.fromEntries(Object.entries(changes).filter(([field, text]) => saved[field as PreferenceField] !== text));

/** For a field that is gone: a toast keeps its text. */
function hold(changes: Changes, failure: unknown): void {
  for (const [field, text] of Object.entries(changes))
    holdUnsaved(text, (unsaved) => store({ [field]: unsaved }), failure);
}

/** Saves shortly after typing, and on leaving. A text that could not be stored stays in its field for another try. */
export function usePreferences() {
  const file = useSetting({
    initial: { content: '{}', exists: false, path: '' },
    read: () => lastSave.then(() => desktopApi().readPreferences()),
  });
  const { reload } = file;
  // An agent may add to the notes while they are shown, and the next letter would save the old ones again.
  useEffect(() => desktopApi().onPreferencesChanged(() => void reload()), [reload]);
  const [changes, setChanges] = useState<Changes>({});
  const [hasFailed, setFailed] = useState(false);
  const isGone = useRef(false);
  useEffect(() => {
    isGone.current = false;
    return () => void (isGone.current = true);
  }, []);
  const write = async () => {
    try {
      await store(changes);
      await file.reload();
      setChanges((current) => without(current, changes));
      setFailed(false);
      return true;
    } catch (failure) {
      setFailed(true);
      if (isGone.current) hold(changes, failure);
      else showSettingFailure(failure);
      return false;
    }
  };
  const writing = useRef<{ changes: Changes; result: Promise<boolean> }>(undefined);
  /** Whether all that was typed is stored. A field loses the focus just before it goes, and both save the same text. */
  const save = async () => {
    if (Object.keys(changes).length === 0) return true;
    if (writing.current?.changes === changes) return writing.current.result;
    const result = write().finally(() => (writing.current = undefined));
    writing.current = { changes, result };
    return result;
  };
  const latestSave = useLatest(save);
  useEffect(() => {
    if (Object.keys(changes).length === 0) return undefined;
    const timer = setTimeout(() => void latestSave()(), SAVE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [changes, latestSave]);
  useLastSave(save);
  return {
    file,
    hasFailed,
    save,
    form: { ...readPreferencesForm(file.value.content), ...changes },
    change: (field: PreferenceField, text: string) => setChanges((current) => ({ ...current, [field]: text })),
  };
}
