import { useEffect, useState } from 'react';
import { showSettingFailure, useSetting } from '../../../hooks/use-setting.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useLastSave } from '../../../lib/use-last-save.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { throwIfRefused } from '../../../lib/throw-if-refused.ts';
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
  /** Whether all that was typed is stored. */
  const save = async () => {
    if (Object.keys(changes).length === 0) return true;
    try {
      await store(changes);
      await file.reload();
      setChanges((current) => without(current, changes));
      setFailed(false);
      return true;
    } catch (failure) {
      setFailed(true);
      showSettingFailure(failure);
      return false;
    }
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
