import { i18n } from '@velto/shared/i18n/instance';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { NEW_FLOW } from '../../../atoms/entities/flows.ts';
import { useAnswer } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { describeFirstError } from '../../../lib/text/first-error.ts';
import { getUnsavedForm, keepForm, useUnsavedForm } from '../../../lib/unsaved-forms.ts';
import { confirmDiscard, confirmOverwrite } from '../../ui/confirm.ts';
import { failWith } from '../../ui/show-failure.ts';
import { blankForm, openSpec, type FlowForm } from '../form/flow-form.ts';

interface Draft {
  form: FlowForm;
  /** The file as it was read. An edit by hand changes it without counting the revision up. */
  yaml?: string;
}

const keyOf = (workspaceId: string, slug: string): string => `flow/${workspaceId}/${slug}`;

/** The changes to a deleted flow can't be opened any more, and must not hold up the window's closing. */
export const forgetFlowDraft = (workspaceId: string, slug: string): void =>
  keepForm(keyOf(workspaceId, slug), undefined);

export type FormChange = Partial<FlowForm> | ((form: FlowForm) => Partial<FlowForm>);

/** JSON is YAML too, and the server writes the file in its own layout. */
export const serializeSpec = (spec: object): string => JSON.stringify(spec);

async function readBeforeSaving(workspaceId: string, slug: string) {
  const file = await desktopApi().getFlow(workspaceId, slug);
  if (file.yaml !== undefined && !file.spec) throw new Error(i18n.t('engine.runs.unreadableFile'));
  return file;
}

/** One flow from reading to saving. */
export function useFlowDraft(workspaceId: string, slug: string) {
  const { t } = useTranslation();
  const isNew = slug === NEW_FLOW;
  const key = keyOf(workspaceId, slug);
  const changed = useUnsavedForm<Draft>(key);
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

  const change = (patch: FormChange) => {
    const last = getUnsavedForm<Draft>(key) ?? draft;
    if (!last) return;
    const changes = typeof patch === 'function' ? patch(last.form) : patch;
    keepForm(key, { ...last, form: { ...last.form, ...changes } });
  };

  const write = async (spec: object): Promise<string | undefined> => {
    let accepted = draft?.yaml;
    let now = isNew ? undefined : await readBeforeSaving(workspaceId, slug);
    // The file can change again while the question is open.
    while (now?.yaml !== accepted) {
      if (!(await confirmOverwrite())) return undefined;
      accepted = now?.yaml;
      now = await readBeforeSaving(workspaceId, slug);
    }
    const yaml = serializeSpec({ ...spec, ...(now?.spec && { revision: now.spec.revision }) });
    const saved = await desktopApi().saveFlow(workspaceId, { yaml, isNew, basedOn: now?.yaml });
    if (!saved.validation.valid) throw new Error(describeFirstError(saved.validation));
    keepForm(key, undefined);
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
    if (changed && !(await confirmDiscard())) return false;
    keepForm(key, undefined);
    return true;
  };
  const fileProblem = file && !file.spec ? describeFirstError(file.validation) : undefined;
  const isUntouched = isNew && !changed;
  return { form: draft?.form, isUntouched, read, fileProblem, isSaving, change, save, discard };
}
