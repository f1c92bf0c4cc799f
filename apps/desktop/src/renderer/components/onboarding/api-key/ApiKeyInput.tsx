import { mayReceive } from '@velto/shared/utils/network/server-of';
import { Brain } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useRemoteHost } from '../../../hooks/desktop/use-transport-connection-state.ts';
import { getProviderIcon } from '../../../lib/providers/provider-icons.ts';
import { ProviderIcon } from '../../ui/display/provider-icon.tsx';
import { ErrorText, Field, VERBATIM } from '../../ui/field.tsx';
import { Input } from '../../ui/input.tsx';
import { SecretInput } from '../../ui/secret-input.tsx';
import { Select, type SelectOption } from '../../ui/select.tsx';
import type { ApiKeyInitialValues, ApiKeySubmitData, CredentialStatus } from '../records.ts';
import { changeBaseUrl, createKeyForm, selectPreset, type KeyForm, type TextField } from './key-form.ts';
import { BEDROCK, CUSTOM, findPreset, getPresetsForProvider, type KeyFormMode } from './presets.ts';
import {
  asksForModels,
  completeAddress,
  resolvePiAuthProviderForSubmit,
  submitKeyForm,
  type FormProblem,
} from './submit-helpers.ts';
import { TierFields, useTiers } from './tiers.tsx';

export const API_KEY_FORM = 'api-key-form';

export interface ApiKeyInputProps {
  status: CredentialStatus;
  errorMessage?: string;
  providerType?: KeyFormMode;
  /** Read once. */
  initialValues?: ApiKeyInitialValues;
  onSubmit: (data: ApiKeySubmitData) => void;
}

interface Editing {
  form: KeyForm;
  isBusy: boolean;
  problem?: FormProblem;
  change: (next: KeyForm) => void;
}

interface TextProps {
  editing: Editing;
  name: TextField;
  label: string;
  hint?: string;
  placeholder?: string;
  isSecret?: boolean;
  autoFocus?: boolean;
}

function Text({ editing: { form, isBusy, problem, change }, name, label, hint, isSecret, ...input }: TextProps) {
  const { t } = useTranslation();
  const Control = isSecret ? SecretInput : Input;
  const edit = (text: string) => change(name === 'baseUrl' ? changeBaseUrl(form, text) : { ...form, [name]: text });
  return (
    <Field label={label} help={hint} error={problem?.field === name && t(problem.messageKey)}>
      {(control) => (
        <Control
          {...control}
          {...input}
          {...VERBATIM}
          readOnly={isBusy}
          value={form[name]}
          onChange={(event) => edit(event.target.value)}
        />
      )}
    </Field>
  );
}

interface ChoiceProps {
  editing: Editing;
  name: 'activePreset' | 'customApi' | 'bedrockAuthMethod';
  label: string;
  items: SelectOption[];
}

function Choice({ editing: { form, isBusy, change }, name, label, items }: ChoiceProps) {
  const choose = (key: string) => change(name === 'activePreset' ? selectPreset(form, key) : { ...form, [name]: key });
  return (
    <Field label={label}>
      {(control) => <Select {...control} disabled={isBusy} items={items} value={form[name]} onValueChange={choose} />}
    </Field>
  );
}

function PresetChoice({ editing }: { editing: Editing }) {
  const { t } = useTranslation();
  const items = getPresetsForProvider(editing.form.mode).map(({ key, label }) => ({
    value: key,
    label: key === CUSTOM ? t('apiSetup.custom') : label,
    icon: (
      <ProviderIcon
        src={getProviderIcon('pi', null, resolvePiAuthProviderForSubmit(key))}
        fallback={<Brain className="size-3.5 shrink-0 opacity-50" />}
      />
    ),
  }));
  return <Choice editing={editing} name="activePreset" label={t('apiSetup.provider')} items={items} />;
}

function BedrockFields({ editing }: { editing: Editing }) {
  const { t } = useTranslation();
  const methods = [
    { value: 'iam_credentials', label: t('apiSetup.iamCredentials') },
    { value: 'environment', label: t('apiSetup.environmentCredentials') },
  ];
  return (
    <>
      <Choice editing={editing} name="bedrockAuthMethod" label={t('apiSetup.authentication')} items={methods} />
      {editing.form.bedrockAuthMethod === 'iam_credentials' && (
        <>
          <Text editing={editing} name="accessKeyId" label={t('apiSetup.accessKeyId')} placeholder="AKIA..." />
          <Text editing={editing} name="secretAccessKey" label={t('apiSetup.secretAccessKey')} isSecret />
          <Text editing={editing} name="sessionToken" label={t('apiSetup.sessionToken')} isSecret />
        </>
      )}
      <Text editing={editing} name="awsRegion" label={t('apiSetup.region')} />
    </>
  );
}

function KeyFields({ editing, hint }: Pick<TextProps, 'editing' | 'hint'>) {
  const { t } = useTranslation();
  const { mode, activePreset, baseUrl } = editing.form;
  const protocols = [
    { value: 'openai-completions', label: t('apiSetup.compatibleWith', { name: 'OpenAI' }) },
    { value: 'anthropic-messages', label: t('apiSetup.compatibleWith', { name: 'Anthropic' }) },
  ];
  return (
    <>
      <Text
        editing={editing}
        name="apiKey"
        label={t('onboarding.apiKey')}
        placeholder={findPreset(mode, activePreset)?.placeholder ?? t('apiSetup.pasteKey')}
        hint={hint}
        isSecret
        autoFocus
      />
      <Text editing={editing} name="baseUrl" label={t('onboarding.baseUrl')} placeholder="https://" />
      {activePreset === CUSTOM && baseUrl.trim() && (
        <Choice editing={editing} name="customApi" label={t('apiSetup.protocol')} items={protocols} />
      )}
    </>
  );
}

/** A key goes to no other server than the one that it was given for. */
const isForServer = (keyAddress: string, address: string): boolean =>
  address.trim() === keyAddress || mayReceive([completeAddress(address)], [keyAddress]);

/** A provider with its key and models. It has no buttons, and leaves testing and saving to its owner. */
export function ApiKeyInput(props: ApiKeyInputProps) {
  const { status, providerType = 'anthropic', initialValues, onSubmit } = props;
  const { t } = useTranslation();
  const [form, setForm] = useState(() => createKeyForm(providerType, initialValues));
  const [keyAddress] = useState(form.baseUrl);
  const [problem, setProblem] = useState<FormProblem>();
  const tierChoice = useTiers(form, initialValues?.models);
  const isBusy = status === 'validating';
  const change = (next: KeyForm) => {
    setForm(next);
    setProblem(undefined);
  };
  const editing = { form, isBusy, problem, change };
  const submit = (event: React.FormEvent) => {
    event.preventDefault();
    const result = submitKeyForm(form, tierChoice?.tiers);
    if ('field' in result) setProblem(result);
    else if (!isBusy) onSubmit(result);
  };
  const server = useRemoteHost();
  const placeHint = server ? t('onboarding.keyHintRemote', { server }) : t('onboarding.keyHint');
  const storedHint = t(
    isForServer(keyAddress, form.baseUrl) ? 'apiSetup.keyStays' : 'onboarding.errors.keyForNewServer',
  );
  const keyHint = initialValues?.hasStoredKey ? storedHint : placeHint;
  return (
    <form id={API_KEY_FORM} className="flex w-full flex-col gap-3" onSubmit={submit}>
      <PresetChoice editing={editing} />
      {form.activePreset === BEDROCK ? (
        <BedrockFields editing={editing} />
      ) : (
        <KeyFields editing={editing} hint={keyHint} />
      )}
      {tierChoice && <TierFields {...tierChoice} disabled={isBusy} />}
      {!tierChoice && asksForModels(form) && (
        <Text editing={editing} name="modelText" label={t('onboarding.model')} hint={t('apiSetup.modelsHint')} />
      )}
      <ErrorText>{status === 'error' && props.errorMessage}</ErrorText>
    </form>
  );
}
