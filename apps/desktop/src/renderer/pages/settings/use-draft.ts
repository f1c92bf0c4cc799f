import { useEffect, useState } from 'react';
import { beforeClose } from '../../lib/before-close.ts';

/** A form's changes, laid over what is stored: the fields that the user left alone follow other windows. */
export function useDraft<Form extends object>(stored: Form) {
  const [changes, setChanges] = useState<Partial<Form>>({});
  const [isSaving, setSaving] = useState(false);
  const form: Form = { ...stored, ...changes };
  const isDirty = (Object.keys(changes) as (keyof Form)[]).some((field) => changes[field] !== stored[field]);
  useEffect(() => beforeClose(() => !isDirty), [isDirty]);
  return {
    form,
    isSaving,
    isDirty,
    change: (next: Partial<Form>) => setChanges((known) => ({ ...known, ...next })),
    reset: () => setChanges({}),
    /** What could not be stored stays in the form, as does what was typed meanwhile. */
    save: async (write: () => Promise<boolean>) => {
      setSaving(true);
      if (await write()) setChanges((known) => (known === changes ? {} : known));
      setSaving(false);
    },
  };
}
