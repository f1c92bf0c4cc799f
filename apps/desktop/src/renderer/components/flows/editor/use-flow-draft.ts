import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { atom, useAtom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { NEW_FLOW } from '../../../atoms/flows.ts';
import { useAnswer } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { confirm } from '../../ui/confirm-dialog.tsx';
import { failWith } from '../../window/show-failure.ts';
import { blankForm, openSpec, type FlowForm } from '../form/flow-form.ts';

interface Draft {
  form: FlowForm;
  /** The file as it was read. An edit by hand changes it without counting the revision up. */
  yaml?: string;
}

/** Changed forms outlive their page, so that a click in the sidebar loses nothing. */
const changedDrafts = atomFamily((_workspaceAndSlug: string) => atom<Draft | undefined>(undefined));

export type FormChange = Partial<FlowForm> | ((form: FlowForm) => Partial<FlowForm>);

/** JSON is YAML too, and the server writes the file in its own layout. */
export const serializeSpec = (spec: object): string => JSON.stringify(spec);

/** One flow from reading to saving. */
export function useFlowDraft(workspaceId: string, slug: string) {
  const { t } = useTranslation();
  const isNew = slug === NEW_FLOW;
  const [changed, setChanged] = useAtom(changedDrafts(`${workspaceId}/${slug}`));
  const [blank] = useState(() => ({ form: blankForm(t('flows.editor.defaultStepTitle', { index: 1 })) }));
  const read = useAnswer(async () => (isNew ? undefined : desktopApi().getFlow(workspaceId, slug)));
  const file = read.value;
  // The folder names the flow, whatever id its file holds.
  const stored = useMemo(
    () => file?.spec && { form: openSpec({ ...file.spec, id: slug }), yaml: file.yaml },
    [file, slug],
  );
  const draft: Draft | undefined = changed ?? (isNew ? blank : stored);
  const [isSaving, setSaving] = useState(false);

  const change = (patch: FormChange) =>
    setChanged(
      (last = draft) =>
        last && { ...last, form: { ...last.form, ...(typeof patch === 'function' ? patch(last.form) : patch) } },
    );

  const write = async (spec: object): Promise<string | undefined> => {
    const now = isNew ? undefined : await desktopApi().getFlow(workspaceId, slug);
    const question = {
      title: t('editor.changedTitle'),
      description: t('editor.changedBody'),
      confirmLabel: t('editor.overwrite'),
    };
    if (now?.yaml !== draft?.yaml && !(await confirm({ ...question, destructive: true }))) return undefined;
    const yaml = serializeSpec({ ...spec, ...(now?.spec && { revision: now.spec.revision }) });
    const saved = await desktopApi().saveFlow(workspaceId, { yaml, isNew });
    if (!saved.validation.valid) throw new Error(saved.validation.errors[0]?.message);
    setChanged(undefined);
    read.reload();
    return saved.slug;
  };
  /** Answers the slug under which it was stored, if it was. */
  const save = (spec: object) => {
    setSaving(true);
    return write(spec)
      .catch(failWith(t('editor.saveFailed')))
      .finally(() => setSaving(false));
  };
  const discard = async () => {
    const question = { title: t('editor.discardTitle'), confirmLabel: t('editor.discard'), destructive: true };
    if (changed && !(await confirm(question))) return false;
    setChanged(undefined);
    return true;
  };
  const fileProblem = file && !file.spec ? translateEngineText(file.validation.errors[0]?.message ?? '') : undefined;
  return { form: draft?.form, read, fileProblem, isSaving, change, save, discard };
}
