import { i18n } from '@velto/shared/i18n/instance';

export const validateBasicAuthCredentials = (username: string, password: string, passwordRequired = true): boolean =>
  username.trim() !== '' && (!passwordRequired || password.trim() !== '');

/** A service that takes no password gets the empty one, whatever a password manager filled in. */
export const getPasswordValue = (password: string, passwordRequired = true): string =>
  passwordRequired ? password.trim() : '';

export const getPasswordLabel = (baseLabel: string, passwordRequired = true): string =>
  passwordRequired ? baseLabel : i18n.t('credential.optional', { label: baseLabel });

export const getPasswordPlaceholder = (baseLabel: string, passwordRequired = true): string =>
  passwordRequired ? askFor(baseLabel) : i18n.t('credential.leaveBlank');

/** "Enter password". German nouns keep their capital. */
export const askFor = (label: string): string =>
  i18n.t('credential.enter', { label: i18n.language === 'de' ? label : label.toLocaleLowerCase() });
