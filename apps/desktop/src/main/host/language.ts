/*
 * Keeps the language of the main process in step with the user's choice. Hydration sets up `i18n`
 * once at startup and applies the stored language; later changes come from windows, are checked,
 * applied and then stored for the next start. Both log the language that was really resolved,
 * which can differ from the one asked for.
 */
import { getPersistedUiLanguage, setPersistedUiLanguage } from '@velto/shared/config/preferences/preferences';
import { ENGLISH } from '@velto/shared/i18n/english';
import { i18n } from '@velto/shared/i18n/instance';
import { languageFiles } from '@velto/shared/i18n/language-files';
import { type LanguageCode, SUPPORTED_LANGUAGE_CODES } from '@velto/shared/i18n/languages';
import { I18N_SETTINGS } from '@velto/shared/i18n/settings';
import { mainLog } from '../logger/index.ts';

const isSupported = (code: unknown): code is LanguageCode =>
  typeof code === 'string' && (SUPPORTED_LANGUAGE_CODES as readonly string[]).includes(code);

/** The main process speaks the language that the user chose in a window, from the first dialog on. */
export function hydrateLanguage(): void {
  // English is built in. `partialBundledLanguages` makes i18next still ask the language files for
  // the others, which it would not do with `resources` alone.
  const resources = { en: { translation: ENGLISH } };
  const settings = { ...I18N_SETTINGS, resources, partialBundledLanguages: true, lng: 'en' };
  // A second call skips the setup and only applies the stored language.
  if (!i18n.isInitialized) void i18n.use(languageFiles).init(settings);
  const persisted = getPersistedUiLanguage();
  if (persisted) void i18n.changeLanguage(persisted);
  mainLog.info('[i18n] startup hydration', {
    persistedUiLanguage: persisted ?? null,
    resolvedLanguageAfterHydration: i18n.resolvedLanguage ?? null,
  });
}

export async function changeLanguage(code: unknown): Promise<void> {
  // Read before the change, as the log names both the old and the new language.
  const previousResolved = i18n.resolvedLanguage ?? null;
  if (!isSupported(code)) {
    return mainLog.warn('[i18n] changeLanguage IPC rejected — unsupported code', { incoming: code, previousResolved });
  }
  // Applied before it is stored: if this rejects, the stored choice stays as it was.
  await i18n.changeLanguage(code);
  setPersistedUiLanguage(code);
  const newResolved = i18n.resolvedLanguage ?? null;
  mainLog.info('[i18n] changeLanguage IPC applied', { incoming: code, previousResolved, newResolved });
}
