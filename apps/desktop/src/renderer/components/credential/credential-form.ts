/*
 * Turns a request for a key or a password into form fields, tells whether what was typed is
 * enough, and builds the answer from it. The mode picks the shape: a user name with a password,
 * one field per header, or a single value. No state is shared, but the steps must agree on the
 * field names, since the typed values are kept and read back by them.
 */
import type { Message } from '@velto/core/index';
import { i18n } from '@velto/shared/i18n/instance';
import type { AuthRequest, CredentialResponse } from '@velto/shared/protocol/sessions';
import type { TFunction } from 'i18next';

/**
 * The user name is needed in either case. An undefined passwordRequired counts as true through the
 * default, so a spec that is silent about it asks for both.
 */
export const validateBasicAuthCredentials = (username: string, password: string, passwordRequired = true): boolean =>
  username.trim() !== '' && (!passwordRequired || password.trim() !== '');

/** A service that takes no password gets the empty one, whatever a password manager filled in. */
export const getPasswordValue = (password: string, passwordRequired = true): string =>
  passwordRequired ? password.trim() : '';

export const getPasswordLabel = (baseLabel: string, passwordRequired = true): string =>
  passwordRequired ? baseLabel : i18n.t('credential.optional', { label: baseLabel });

export const getPasswordPlaceholder = (baseLabel: string, passwordRequired = true): string =>
  passwordRequired ? askFor(baseLabel) : i18n.t('credential.leaveBlank');

/** "Enter password", and "Enter API key". German nouns keep their capital. */
function askFor(label: string): string {
  // Lowers only a capital that a small letter follows: "API Key" becomes "API key", since each
  // letter of "API" stands before a capital or a blank.
  const within = label.replace(/\p{Lu}(?=\p{Ll})/gu, (capital) => capital.toLocaleLowerCase());
  return i18n.t('credential.enter', { label: i18n.language === 'de' ? label : within });
}

/** What a form for a key or a password is made from; a stored message and a pushed request both give it. */
export type CredentialFormSpec = Pick<
  AuthRequest,
  'requestId' | 'mode' | 'labels' | 'headerName' | 'headerNames' | 'sourceUrl' | 'otherReceivers' | 'passwordRequired'
>;

interface CredentialField {
  name: string;
  label: string;
  placeholder: string;
  kind: 'user' | 'password' | 'key';
  autoComplete: string;
}

/**
 * The mode is only cast, so an absent or unknown one passes through and ends in the single-value
 * case below.
 */
export function specFromMessage(message: Message): CredentialFormSpec {
  return {
    requestId: message.authRequestId ?? '',
    mode: message.authCredentialMode as CredentialFormSpec['mode'],
    labels: message.authLabels,
    headerName: message.authHeaderName,
    headerNames: message.authHeaderNames,
    sourceUrl: message.authSourceUrl,
    otherReceivers: message.authOtherReceivers,
    passwordRequired: message.authPasswordRequired,
  };
}

export function getCredentialFields(spec: CredentialFormSpec, t: TFunction): CredentialField[] {
  const { mode, labels = {}, headerName, headerNames = [], passwordRequired } = spec;
  if (mode === 'basic') {
    const username = labels.username ?? t('credential.username');
    const password = labels.password ?? t('credential.password');
    return [
      {
        name: 'username',
        label: username,
        placeholder: askFor(username),
        kind: 'user',
        autoComplete: 'username',
      },
      {
        name: 'password',
        label: getPasswordLabel(password, passwordRequired),
        placeholder: getPasswordPlaceholder(password, passwordRequired),
        kind: 'password',
        autoComplete: 'current-password',
      },
    ];
  }
  // Without header names there would be no fields, and a check over no fields counts as complete.
  // Such a spec falls through to the single value, and toCredentialResponse has to choose the same
  // way.
  if (mode === 'multi-header' && headerNames.length > 0) {
    // The placeholder bypasses askFor, which would turn "X-Api-Key" into "X-api-key".
    return headerNames.map((name) => ({
      name,
      label: name,
      placeholder: t('credential.enter', { label: name }),
      kind: 'key',
      autoComplete: 'off',
    }));
  }
  const label = labels.credential ?? t(mode === 'bearer' ? 'credential.token' : 'credential.key');
  return [
    {
      name: 'value',
      label: mode === 'header' && headerName ? `${label} (${headerName})` : label,
      placeholder: askFor(label),
      kind: 'key',
      autoComplete: 'current-password',
    },
  ];
}

export type CredentialValues = Readonly<Record<string, string>>;

export function isCredentialComplete(
  spec: CredentialFormSpec,
  fields: CredentialField[],
  values: CredentialValues,
): boolean {
  const { username = '', password = '' } = values;
  if (spec.mode === 'basic') return validateBasicAuthCredentials(username, password, spec.passwordRequired);
  // A missing value gives undefined and a blank one the empty string; both are falsy, so one such
  // field makes the form incomplete.
  return fields.every(({ name }) => values[name]?.trim());
}

/**
 * Doesn't check completeness: what is missing is answered as an empty string, so callers ask
 * isCredentialComplete first.
 */
export function toCredentialResponse(spec: CredentialFormSpec, values: CredentialValues): CredentialResponse {
  const valueOf = (name: string) => values[name]?.trim() ?? '';
  const answer = { type: 'credential', cancelled: false } as const;
  if (spec.mode === 'basic') {
    const password = getPasswordValue(values['password'] ?? '', spec.passwordRequired);
    return { ...answer, username: valueOf('username'), password };
  }
  if (spec.mode === 'multi-header' && spec.headerNames?.length) {
    return { ...answer, headers: Object.fromEntries(spec.headerNames.map((name) => [name, valueOf(name)])) };
  }
  return { ...answer, value: valueOf('value') };
}
