import type { CredentialResponse } from '@velto/shared/protocol/sessions';
import { escapeToLine } from '@velto/ui';
import { KeyRound, Lock, User } from 'lucide-react';
import { useEffect, useId, useState, type KeyboardEvent, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Input, Label } from '../ui/input.tsx';
import { SecretInput } from '../ui/secret-input.tsx';
import {
  getCredentialFields,
  isCredentialComplete,
  toCredentialResponse,
  type CredentialFormSpec,
  type CredentialValues,
} from './credential-form.ts';
import { CredentialReceivers } from './CredentialReceivers.tsx';

const ICONS = { user: User, password: Lock, key: KeyRound };

/** By request. A look at another chat costs nobody a key; it is never written down, so it goes with the window. */
const unsent = new Map<string, CredentialValues>();

interface CredentialFormProps {
  spec: CredentialFormSpec;
  disabled?: boolean;
  className?: string;
  onResponse: (response: CredentialResponse) => void;
  children: (fields: ReactNode, isComplete: boolean, cancel: () => void) => ReactNode;
}

/**
 * The fields of a key or a password. Where they and the buttons stand is the caller's affair. They come unasked and
 * take no focus: what somebody is about to write would go into them unseen, and Enter would save that as the key.
 */
export function CredentialForm({ spec, disabled = false, className, onResponse, children }: CredentialFormProps) {
  const { t } = useTranslation();
  const id = useId();
  const [values, setValues] = useState(unsent.get(spec.requestId) ?? {});
  const reveal = useState(false);
  const fields = getCredentialFields(spec, t);
  const isComplete = isCredentialComplete(spec, fields, values);
  useEffect(() => {
    if (!disabled) unsent.set(spec.requestId, values);
  }, [disabled, spec.requestId, values]);
  const respond = (response: CredentialResponse) => {
    unsent.delete(spec.requestId);
    onResponse(response);
  };
  const cancel = () => respond({ type: 'credential', cancelled: true });
  const cancelOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
    event.stopPropagation();
    cancel();
  };
  const inputs = fields.map(({ name, label, placeholder, autoComplete, kind }) => {
    const isSecret = kind !== 'user';
    const Icon = ICONS[kind];
    const Field = isSecret ? SecretInput : Input;
    return (
      <div key={name} className="mt-3 flex flex-col gap-1.5">
        <Label htmlFor={id + name}>{escapeToLine(label)}</Label>
        <div className="relative">
          <Field
            {...(isSecret && { reveal })}
            id={id + name}
            name={name}
            autoComplete={autoComplete}
            disabled={disabled}
            placeholder={escapeToLine(placeholder)}
            className="bg-paper pl-8"
            value={values[name] ?? ''}
            onKeyDown={cancelOnEscape}
            onChange={(event) => setValues({ ...values, [name]: event.target.value })}
          />
          <Icon aria-hidden className="text-faint pointer-events-none absolute inset-y-0 left-2.5 my-auto size-3.5" />
        </div>
      </div>
    );
  });
  return (
    <form
      className={className}
      // Lets a password manager offer what it keeps for the service; the form itself is never sent.
      action={spec.sourceUrl}
      method="post"
      data-typed={Object.values(values).some(Boolean) || undefined}
      onSubmit={(event) => {
        event.preventDefault();
        if (isComplete && !disabled) respond(toCredentialResponse(spec, values));
      }}
    >
      {children(
        <>
          <CredentialReceivers spec={spec} />
          {inputs}
        </>,
        isComplete,
        cancel,
      )}
    </form>
  );
}
