/*
 * Form of the set-up for a model server reached by URL. Two text states hold the raw input, and
 * the trimmed address and the parsed model list are derived from them on each render. The continue
 * button stands outside the form and submits it through the form's id, so a click and the Enter
 * key both run submit. The step never tests the connection itself: it hands the data to onSubmit
 * and shows the outcome that comes back as status and errorMessage.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useRemoteHost } from '../../../hooks/desktop/use-transport-connection-state.ts';
import { Field, VERBATIM } from '../../ui/field.tsx';
import { Input } from '../../ui/input.tsx';
import { BackButton, ContinueButton, StepFormLayout } from '../../ui/step-form.tsx';
import { parseModelList } from '../api-key/submit-helpers.ts';
import type { CredentialStatus, LocalModelSubmitData } from '../records.ts';

interface LocalModelStepProps {
  status?: CredentialStatus;
  errorMessage?: string;
  onSubmit: (data: LocalModelSubmitData) => void;
  onBack: () => void;
}

export function LocalModelStep({ status, errorMessage, onSubmit, onBack }: LocalModelStepProps) {
  const { t } = useTranslation();
  const [endpoint, setEndpoint] = useState('http://localhost:11434');
  const [modelText, setModelText] = useState('qwen3-coder');
  // Keeps both "required" messages back until the first submit; from then on they come and go as
  // the fields are edited.
  const [wasSubmitted, setSubmitted] = useState(false);
  const server = useRemoteHost();
  const isBusy = status === 'validating';
  const baseUrl = endpoint.trim();
  const models = parseModelList(modelText);
  const submit = (event: React.FormEvent) => {
    event.preventDefault();
    setSubmitted(true);
    // The first name in the list is sent as model and the full list as models, so an empty list
    // stops the submit. So does a run that is still validating, which keeps a second request from
    // starting.
    if (baseUrl && models[0] && !isBusy) onSubmit({ baseUrl, model: models[0], models });
  };
  // Read-only rather than disabled, which would take the focus away.
  const input = { ...VERBATIM, readOnly: isBusy };
  return (
    <StepFormLayout
      title={t('onboarding.localModel.title')}
      description={
        server ? t('onboarding.localModel.descriptionRemote', { server }) : t('onboarding.localModel.description')
      }
      actions={
        <>
          <BackButton onClick={onBack} />
          <ContinueButton form="local-model-form" loading={isBusy} loadingText={t('onboarding.connecting')} />
        </>
      }
    >
      <form id="local-model-form" className="flex flex-col gap-4" onSubmit={submit}>
        <Field
          label={t('onboarding.localModel.endpoint')}
          help={t('onboarding.localModel.endpointHelper')}
          error={
            wasSubmitted && !baseUrl ? t('onboarding.localModel.endpointRequired') : status === 'error' && errorMessage
          }
        >
          {(control) => (
            <Input {...control} {...input} autoFocus value={endpoint} onChange={(e) => setEndpoint(e.target.value)} />
          )}
        </Field>
        <Field
          label={t('onboarding.model')}
          help={t('apiSetup.modelsHint')}
          error={wasSubmitted && models.length === 0 && t('onboarding.localModel.modelRequired')}
        >
          {(control) => (
            <Input {...control} {...input} value={modelText} onChange={(e) => setModelText(e.target.value)} />
          )}
        </Field>
      </form>
    </StepFormLayout>
  );
}
