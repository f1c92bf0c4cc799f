/*
 * Asks for the input and parameters of a flow and starts it. The atom holds the flow that is to be
 * run and so also decides whether the dialog shows: any part of the application that sets it opens
 * the dialog, and null closes it.
 */
import { useAtom } from 'jotai';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { flowRunRequestAtom } from '../../atoms/entities/flows.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { FlowParamFields, useParamForm } from '../entities/flows/FlowParamFields.tsx';
import { Field } from '../ui/field.tsx';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Textarea } from '../ui/textarea.tsx';
import { runFlow } from './use-flows.ts';

export function FlowRunDialog() {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const [flow, setFlow] = useAtom(flowRunRequestAtom);
  const [input, setInput] = useState('');
  // Stands before the early return because hooks must run in the same order on each render;
  // without a flow the form gets undefined.
  const params = useParamForm(flow ?? undefined);
  if (!flow) return null;
  const start = async () => {
    // Sends the coerced values, not the raw ones from the fields. The dialog closes only when
    // runFlow reports success, so after a failure the entries are still there for another try.
    if (await runFlow(activeWorkspaceId, { slug: flow.slug, params: params.coerced, input })) setFlow(null);
  };
  return (
    <FormDialog
      title={t('flows.run.dialogTitle', { title: flow.title })}
      submitLabel={t('flows.run')}
      canSubmit={params.isReady}
      onSubmit={start}
      onClose={() => setFlow(null)}
    >
      <Field label={t('flows.run.inputLabel')}>
        {(control) => (
          <Textarea
            {...control}
            rows={5}
            placeholder={t('flows.run.inputPlaceholder')}
            value={input}
            onChange={(event) => setInput(event.target.value)}
          />
        )}
      </Field>
      <FlowParamFields {...params} />
    </FormDialog>
  );
}
