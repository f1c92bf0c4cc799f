import { getPersistedUiLanguage, setPersistedUiLanguage } from '@velto/shared/config/preferences/preferences';
import { i18n } from '@velto/shared/i18n/instance';
import { type LanguageCode, SUPPORTED_LANGUAGE_CODES } from '@velto/shared/i18n/languages';
import { setupI18n } from '@velto/shared/i18n/setup';
import { mainLog } from '../logger/index.ts';

const isSupported = (code: unknown): code is LanguageCode =>
  typeof code === 'string' && (SUPPORTED_LANGUAGE_CODES as readonly string[]).includes(code);

/** The main process speaks the language that the user chose in a window, from the first dialog on. */
export function hydrateLanguage(): void {
  setupI18n();
  const persisted = getPersistedUiLanguage();
  if (persisted) void i18n.changeLanguage(persisted);
  mainLog.info('[i18n] startup hydration', {
    persistedUiLanguage: persisted ?? null,
    resolvedLanguageAfterHydration: i18n.resolvedLanguage ?? null,
  });
}

export async function changeLanguage(code: unknown): Promise<void> {
  const previousResolved = i18n.resolvedLanguage ?? null;
  if (!isSupported(code)) {
    return mainLog.warn('[i18n] changeLanguage IPC rejected — unsupported code', { incoming: code, previousResolved });
  }
  await i18n.changeLanguage(code);
  setPersistedUiLanguage(code);
  const newResolved = i18n.resolvedLanguage ?? null;
  mainLog.info('[i18n] changeLanguage IPC applied', { incoming: code, previousResolved, newResolved });
}
