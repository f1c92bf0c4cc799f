import type { Message } from '@velto/core/index';
import { i18n } from '@velto/shared/i18n/instance';
import type { AuthRequest, CredentialResponse } from '@velto/shared/protocol/sessions';
import type { TFunction } from 'i18next';

/** What a form for a key or a password is made from; a stored message and a pushed request both give it. */
export type CredentialFormSpec = Pick<
  AuthRequest,
  'requestId' | 'mode' | 'labels' | 'headerName' | 'headerNames' | 'sourceUrl' | 'passwordRequired'
>;

export interface CredentialField {
  name: string;
  label: string;
  placeholder: string;
  kind: 'user' | 'password' | 'key';
  isRequired: boolean;
  autoComplete: string;
}

export function specFromMessage(message: Message): CredentialFormSpec {
  return {
    requestId: message.authRequestId ?? '',
    mode: message.authCredentialMode as CredentialFormSpec['mode'],
    labels: message.authLabels,
    headerName: message.authHeaderName,
    headerNames: message.authHeaderNames,
    sourceUrl: message.authSourceUrl,
    passwordRequired: message.authPasswordRequired,
  };
}

/** German nouns keep their capital. */
const withinSentence = (label: string) => (i18n.language === 'de' ? label : label.toLocaleLowerCase());

export function getCredentialFields(spec: CredentialFormSpec, t: TFunction): CredentialField[] {
  const { mode, labels = {}, headerName, headerNames = [], passwordRequired = true } = spec;
  const enter = (label: string) => t('credential.enter', { label: withinSentence(label) });
  if (mode === 'basic') {
    const username = labels.username ?? t('credential.username');
    const password = labels.password ?? t('credential.password');
    return [
      {
        name: 'username',
        label: username,
        placeholder: enter(username),
        kind: 'user',
        isRequired: true,
        autoComplete: 'username',
      },
      {
        name: 'password',
        label: passwordRequired ? password : t('credential.optional', { label: password }),
        placeholder: passwordRequired ? enter(password) : t('credential.leaveBlank'),
        kind: 'password',
        isRequired: passwordRequired,
        autoComplete: 'current-password',
      },
    ];
  }
  if (mode === 'multi-header' && headerNames.length > 0) {
    return headerNames.map((name) => ({
      name,
      label: name,
      placeholder: t('credential.enter', { label: name }),
      kind: 'key',
      isRequired: true,
      autoComplete: 'off',
    }));
  }
  const label = labels.credential ?? t(mode === 'bearer' ? 'credential.token' : 'credential.key');
  return [
    {
      name: 'value',
      label: mode === 'header' && headerName ? `${label} (${headerName})` : label,
      placeholder: enter(label),
      kind: 'key',
      isRequired: true,
      autoComplete: 'current-password',
    },
  ];
}

export type CredentialValues = Readonly<Record<string, string>>;

export const isCredentialComplete = (fields: CredentialField[], values: CredentialValues): boolean =>
  fields.every(({ name, isRequired }) => !isRequired || values[name]?.trim());

export function toCredentialResponse(spec: CredentialFormSpec, values: CredentialValues): CredentialResponse {
  const valueOf = (name: string) => values[name]?.trim() ?? '';
  const answer = { type: 'credential', cancelled: false } as const;
  if (spec.mode === 'basic') {
    // A service that takes no password gets the empty one, whatever a password manager filled in.
    const password = spec.passwordRequired === false ? '' : valueOf('password');
    return { ...answer, username: valueOf('username'), password };
  }
  if (spec.mode === 'multi-header' && spec.headerNames?.length) {
    return { ...answer, headers: Object.fromEntries(spec.headerNames.map((name) => [name, valueOf(name)])) };
  }
  return { ...answer, value: valueOf('value') };
}
