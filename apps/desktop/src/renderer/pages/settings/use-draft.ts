import { useEffect, useState } from 'react';
import { getUnsavedForm, keepForm, useUnsavedForm } from '../../lib/unsaved-forms.ts';

/** A form's changes, laid over what is stored: the fields that the user left alone follow other windows. */
export function useDraft<Form extends object>(id: string, stored: Form) {
  const key = `settings/${id}`;
  const changes = useUnsavedForm<Partial<Form>>(key);
  const [isSaving, setSaving] = useState(false);
  const isDirty = Object.entries(changes ?? {}).some(([field, value]) => value !== stored[field as keyof Form]);
  const reset = () => keepForm(key, undefined);
  useEffect(() => {
    // While it is being saved, the stored value is only hoped for.
    if (!isDirty && !isSaving) keepForm(key, undefined);
  }, [key, isDirty, isSaving]);
  return {
    form: { ...stored, ...changes } as Form,
    isSaving,
    isDirty,
    change: (next: Partial<Form>) => keepForm(key, { ...getUnsavedForm<Partial<Form>>(key), ...next }),
    reset,
    /** What could not be stored stays in the form, as does what was typed meanwhile. */
    save: async (write: () => Promise<boolean>) => {
      setSaving(true);
      if ((await write()) && getUnsavedForm(key) === changes) reset();
      setSaving(false);
    },
  };
}
