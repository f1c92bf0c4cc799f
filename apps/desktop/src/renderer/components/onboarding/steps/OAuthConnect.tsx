/*
 * Shows the input for a pasted authorization code, an error box or nothing, depending on what the
 * owner passes in. The owner holds the sign-in state; only the text being typed lives here.
 * Buttons can stand outside and submit through the form's id.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Input } from '../../ui/input.tsx';
import type { CredentialStatus } from '../records.ts';
import { ErrorText, Field, VERBATIM } from '../../ui/field.tsx';

export const AUTH_CODE_FORM = 'auth-code-form';

interface OAuthConnectProps {
  status: CredentialStatus;
  errorMessage?: string;
  isWaitingForCode?: boolean;
  formId?: string;
  onSubmitAuthCode?: (code: string) => void;
  /** This and the next belong to the owner's buttons; the field calls neither. */
  onStartOAuth?: () => void;
  onCancelOAuth?: () => void;
}

/** The field for the code that a provider's page shows; while none is awaited, only what went wrong. */
export function OAuthConnect(props: OAuthConnectProps) {
  const { status, errorMessage, isWaitingForCode, formId = AUTH_CODE_FORM, onSubmitAuthCode } = props;
  const { t } = useTranslation();
  // Declared before the early return, as hooks must run in the same order on each render. The text
  // therefore outlives a spell in which no code is awaited, as long as the component stays
  // mounted.
  const [code, setCode] = useState('');
  const error = status === 'error' && errorMessage;
  if (!isWaitingForCode) {
    return error ? (
      <div className="bg-destructive/8 rounded-lg p-3 text-center">
        <ErrorText>{error}</ErrorText>
      </div>
    ) : null;
  }
  const submit = (event: React.FormEvent) => {
    event.preventDefault();
    // Spaces around a pasted code are dropped, and a blank field submits nothing.
    if (code.trim()) onSubmitAuthCode?.(code.trim());
  };
  return (
    <form id={formId} onSubmit={submit}>
      <Field label={t('apiSetup.authorizationCode')} help={t('apiSetup.pasteAuthCode')} error={error}>
        {(control) => (
          <Input
            {...control}
            {...VERBATIM}
            autoFocus
            readOnly={status === 'validating'}
            className="font-mono"
            value={code}
            onChange={(event) => setCode(event.target.value)}
          />
        )}
      </Field>
    </form>
  );
}
