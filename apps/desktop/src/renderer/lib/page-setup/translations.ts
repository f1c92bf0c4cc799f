import { ENGLISH } from '@velto/shared/i18n/english';
import { i18n } from '@velto/shared/i18n/instance';
import { I18N_SETTINGS } from '@velto/shared/i18n/settings';
import type { BackendModule, i18n as I18n } from 'i18next';
import { initReactI18next } from 'react-i18next';
import { languageDetector } from './language-detector.ts';

const loaders = import.meta.glob<Record<string, string>>(['./*.json', '!./en.json'], {
  base: '../../../../../../packages/shared/src/i18n/locales',
  import: 'default',
});

const languageLoader: BackendModule = {
  type: 'backend',
  init() {},
  async read(code, _namespace, done) {
    try {
      done(null, await loaders[`./${code}.json`]!());
    } catch (error) {
      done(error as Error, false);
    }
  },
};

/**
 * English comes with the page; any other language is loaded when it is chosen, so a start never waits for all eight.
 */
export async function setupTranslations(): Promise<I18n> {
  i18n.use(languageLoader).use(languageDetector).use(initReactI18next);
  await i18n.init({ ...I18N_SETTINGS, resources: { en: { translation: ENGLISH } }, partialBundledLanguages: true });
  return i18n;
}
