/*
 * Draws the form that connects to a workspace on a server, both for adding one and for giving a
 * known one a new address or token. All state lives in useRemoteForm; its whole result is spread
 * into the two helper components, which draw nothing until it holds a certificate or a server. The
 * user therefore sees address and token first, then a question about the certificate if there is
 * one, then the workspaces that the server offers.
 */
import { Check, Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { ErrorText, Field, VERBATIM } from '../ui/field.tsx';
import { SettingsToggle } from '../settings/SettingsToggle.tsx';
import { Input } from '../ui/input.tsx';
import { SecretInput } from '../ui/secret-input.tsx';
import { Select } from '../ui/select.tsx';
import { AddWorkspaceContainer, AddWorkspacePrimaryButton, NameField } from './primitives.tsx';
import { CREATE_NEW_VALUE, useRemoteForm, type RemoteStepProps } from './use-remote-form.ts';

/**
 * The entry for a new workspace always ends the list. With two workspaces on the server the picker
 * has three entries; with none the picker is left out, and the name field shows as long as
 * CREATE_NEW_VALUE is selected.
 */
function ServerWorkspaces({ server, selected, setSelected, newName, setNewName }: ReturnType<typeof useRemoteForm>) {
  const { t } = useTranslation();
  if (!server) return null;
  const items = [
    ...server.workspaces.map(({ id, name }) => ({ value: id, label: name })),
    { value: CREATE_NEW_VALUE, label: t('workspace.createNew'), icon: <Plus /> },
  ];
  return (
    <>
      <p role="status" className="text-success-ink flex items-center gap-1.5">
        <Check className="size-4" />
        {[t('onboarding.connected'), server.version].filter(Boolean).join(' · ')}
      </p>
      {server.workspaces.length > 0 && (
        <Field label={t('workspace.selectWorkspace')}>
          {(control) => <Select {...control} items={items} value={selected} onValueChange={setSelected} />}
        </Field>
      )}
      {selected === CREATE_NEW_VALUE && <NameField value={newName} onChange={setNewName} />}
    </>
  );
}

/**
 * Shows the fingerprint as selectable text, so that it can be compared with the one known from the
 * server. A certificate that differs from an earlier one gets its own wording and the colour of an
 * error.
 */
function CertificateQuestion({ certificate, accept }: ReturnType<typeof useRemoteForm>) {
  const { t } = useTranslation();
  if (!certificate) return null;
  return (
    <div className="bg-info/8 ring-info/25 flex flex-col gap-2 rounded-lg p-3 ring-1 ring-inset">
      <p role="alert" className={certificate.hasChanged ? 'text-destructive-ink' : undefined}>
        {t(certificate.hasChanged ? 'workspace.certificateChanged' : 'workspace.certificateUnknown')}
      </p>
      <code className="text-muted text-sm break-all select-all">{certificate.fingerprint}</code>
      <SettingsToggle
        inCard={false}
        className="py-0"
        label={t('workspace.trustCertificate')}
        checked={Boolean(certificate.isAccepted)}
        onCheckedChange={accept}
      />
    </div>
  );
}

export function ConnectRemoteStep(props: RemoteStepProps) {
  const { reconnectWorkspace, isCreating, onBack } = props;
  const { t } = useTranslation();
  const form = useRemoteForm(props);
  const { typed, type, isBusy } = form;
  // Binds a text field to its entry in typed. While the form is busy the field is read-only rather
  // than disabled, which keeps the focus and lets the text still be selected.
  const input = (name: keyof typeof typed) => ({
    ...VERBATIM,
    readOnly: isBusy,
    value: typed[name],
    // Passes on just the field that changed: typing in the address calls type({ url: '…' }) and
    // doesn't mention the token.
    onChange: (event: React.ChangeEvent<HTMLInputElement>) => type({ [name]: event.target.value }),
  });
  // The button asks to validate until a server has answered, and to connect from then on. A
  // reconnect shows the second label from the start.
  return (
    <AddWorkspaceContainer
      title={t('workspace.connectRemote')}
      description={reconnectWorkspace?.name ?? t('workspace.connectRemoteDesc')}
      isBusy={isCreating}
      onBack={onBack}
      onSubmit={form.submit}
    >
      <Field label={t('workspace.serverUrl')}>
        {(control) => <Input {...control} {...input('url')} autoFocus placeholder="wss://" />}
      </Field>
      <Field label={t('workspace.serverToken')}>{(control) => <SecretInput {...control} {...input('token')} />}</Field>
      <CertificateQuestion {...form} />
      <ServerWorkspaces {...form} />
      <ErrorText>{form.error}</ErrorText>
      <AddWorkspacePrimaryButton disabled={!form.canSubmit} loading={isBusy} loadingText={t('onboarding.connecting')}>
        {t(form.server || reconnectWorkspace ? 'onboarding.connect' : 'settings.ai.validateConnection')}
      </AddWorkspacePrimaryButton>
    </AddWorkspaceContainer>
  );
}
