import type { i18n as I18n, Module } from 'i18next';
import { i18n } from './instance.ts';
import { SUPPORTED_LANGUAGE_CODES } from './languages.ts';
import { LOCALE_REGISTRY } from './registry.ts';
import { I18N_SETTINGS } from './settings.ts';

let isSetUp = false;

/** Sets the instance up once; later calls get it as it is. The texts are there as soon as this returns. */
export function setupI18n(plugins: Module[] = []): I18n {
  if (isSetUp) return i18n;
  isSetUp = true;
  for (const plugin of plugins) i18n.use(plugin);
  const hasDetector = plugins.some(({ type }) => type === 'languageDetector');
  void i18n.init({
    resources: Object.fromEntries(
      SUPPORTED_LANGUAGE_CODES.map((code) => [code, { translation: LOCALE_REGISTRY[code].messages }]),
    ),
    ...(!hasDetector && { lng: 'en' }),
    ...I18N_SETTINGS,
  });
  return i18n;
}
