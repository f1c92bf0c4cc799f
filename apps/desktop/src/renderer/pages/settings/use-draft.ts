import { atom, useAtom } from 'jotai';
import { useEffect, useState } from 'react';
import { beforeClose } from '../../lib/before-close.ts';

/** By form. Changes outlive the form's page, and last as long as the window. */
const changesAtom = atom<Record<string, object>>({});
const unsavedForms = new Set<string>();
beforeClose(() => unsavedForms.size === 0);

/** A form's changes, laid over what is stored: the fields that the user left alone follow other windows. */
export function useDraft<Form extends object>(id: string, stored: Form) {
  const [all, setAll] = useAtom(changesAtom);
  const [isSaving, setSaving] = useState(false);
  const changes = (all[id] ?? {}) as Partial<Form>;
  const setChanges = (next: (known: object) => object) =>
    setAll((known) => ({ ...known, [id]: next(known[id] ?? {}) }));
  const form: Form = { ...stored, ...changes };
  const isDirty = (Object.keys(changes) as (keyof Form)[]).some((field) => changes[field] !== stored[field]);
  useEffect(() => {
    if (isDirty) unsavedForms.add(id);
    else unsavedForms.delete(id);
  }, [id, isDirty]);
  return {
    form,
    isSaving,
    isDirty,
    change: (next: Partial<Form>) => setChanges((known) => ({ ...known, ...next })),
    reset: () => setChanges(() => ({})),
    /** What could not be stored stays in the form, as does what was typed meanwhile. */
    save: async (write: () => Promise<boolean>) => {
      setSaving(true);
      if (await write()) setChanges((known) => (known === changes ? {} : known));
      setSaving(false);
    },
  };
}
