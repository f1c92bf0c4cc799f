/*
 * Asks the user for the credential that a request needs and hands back a response, either the
 * values or a cancellation. The request's mode decides which fields are drawn, and their names are
 * the keys of the form's state and later of the response. Saving waits until the required fields
 * hold more than blanks; cancelling needs nothing filled in.
 */
import type { CredentialResponse } from '@velto/shared/protocol/sessions';
import { Check, X } from 'lucide-react';
import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PendingCredentialRequest } from '../../event-processor/index.ts';
import { Button } from '../ui/button.tsx';
import { Input, Label } from '../ui/input.tsx';
import { RequestCard } from './RequestCard.tsx';

interface Field {
  name: string;
  label: string;
  isSecret: boolean;
  isRequired: boolean;
}

/**
 * The names become keys of the response in toResponse, so they can't be changed here alone. A
 * label from the request wins over the translated one, even an empty one, since only null and
 * undefined fall through.
 */
function useFields(request: PendingCredentialRequest): Field[] {
  const { t } = useTranslation();
  const { mode, labels = {}, headerNames = [], passwordRequired = true } = request;
  if (mode === 'basic') {
    return [
      { name: 'username', label: labels.username ?? t('credential.username'), isSecret: false, isRequired: true },
      {
        name: 'password',
        label: labels.password ?? t('credential.password'),
        isSecret: true,
        isRequired: passwordRequired,
      },
    ];
  }
  if (mode === 'multi-header') {
    return headerNames.map((name) => ({ name, label: name, isSecret: true, isRequired: true }));
  }
  return [{ name: 'value', label: labels.credential ?? t('credential.key'), isSecret: true, isRequired: true }];
}

/**
 * Blanks around a value are cut, in secrets too: in basic mode ' ann ' and an empty optional
 * password give username 'ann' and password ''.
 */
function toResponse(mode: PendingCredentialRequest['mode'], values: Record<string, string>): CredentialResponse {
  const trimmed = Object.fromEntries(Object.entries(values).map(([name, value]) => [name, value.trim()]));
  // Headers sit in an object of their own, so a header called type can't overwrite the response's
  // own type in the spread below.
  const fields = mode === 'multi-header' ? { headers: trimmed } : trimmed;
  return { type: 'credential', cancelled: false, ...fields };
}

interface CredentialRequestProps {
  request: PendingCredentialRequest;
  onResponse: (response: CredentialResponse) => void;
}

export function CredentialRequest({ request, onResponse }: CredentialRequestProps) {
  const { t } = useTranslation();
  const id = useId();
  const fields = useFields(request);
  // Runs on the first render only: another request needs a fresh mount, or values typed for the
  // last one stay under the same names.
  const [values, setValues] = useState<Record<string, string>>(() =>
    Object.fromEntries(fields.map(({ name }) => [name, ''])),
  );
  const isComplete = fields.every(({ name, isRequired }) => !isRequired || values[name]?.trim());
  return (
    <form
      className="flex min-h-0 flex-col"
      onSubmit={(event) => {
        // Otherwise the browser would send the form itself and load a page.
        event.preventDefault();
        if (isComplete) onResponse(toResponse(request.mode, values));
      }}
    >
      <RequestCard
        title={t('credential.title', { name: request.sourceName })}
        actions={
          <>
            <Button type="submit" size="sm" disabled={!isComplete}>
              <Check />
              {t('common.save')}
            </Button>
            <Button
              type="button"
              variant="ghost"
              size="sm"
              onClick={() => onResponse({ type: 'credential', cancelled: true })}
            >
              <X />
              {t('common.cancel')}
            </Button>
          </>
        }
      >
        {request.description && <p className="text-muted">{request.description}</p>}
        {fields.map(({ name, label, isSecret }) => (
          <div key={name} className="mt-2.5 flex flex-col gap-1">
            <Label htmlFor={id + name}>{label}</Label>
            <Input
              id={id + name}
              type={isSecret ? 'password' : 'text'}
              autoComplete="off"
              className="bg-paper"
              value={values[name] ?? ''}
              onChange={(event) => setValues({ ...values, [name]: event.target.value })}
            />
          </div>
        ))}
        {request.hint && <p className="text-faint mt-2 text-sm">{request.hint}</p>}
      </RequestCard>
    </form>
  );
}
