import { LANGUAGES, type LanguageCode } from './languages.ts';
import de from './locales/de.json' with { type: 'json' };
import en from './locales/en.json' with { type: 'json' };
import es from './locales/es.json' with { type: 'json' };
import hu from './locales/hu.json' with { type: 'json' };
import ja from './locales/ja.json' with { type: 'json' };
import pl from './locales/pl.json' with { type: 'json' };
import uk from './locales/uk.json' with { type: 'json' };
import zhHans from './locales/zh-Hans.json' with { type: 'json' };

export interface LocaleEntry {
  nativeName: string;
  messages: Readonly<Record<string, string>>;
  /** How dates are written in the language, as a locale of `Intl`. */
  dateLocale: string;
}

const entry = (code: LanguageCode, messages: LocaleEntry['messages'], dateLocale: string): LocaleEntry => ({
  ...LANGUAGES[code],
  messages,
  dateLocale,
});

export const LOCALE_REGISTRY: Readonly<Record<LanguageCode, LocaleEntry>> = {
  en: entry('en', en, 'en-US'),
  es: entry('es', es, 'es'),
  'zh-Hans': entry('zh-Hans', zhHans, 'zh-CN'),
  ja: entry('ja', ja, 'ja'),
  hu: entry('hu', hu, 'hu'),
  de: entry('de', de, 'de'),
  pl: entry('pl', pl, 'pl'),
  uk: entry('uk', uk, 'uk'),
};
