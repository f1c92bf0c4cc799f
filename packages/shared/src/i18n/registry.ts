/*
 * Joins each language's name and date locale with its message table. The tables are static
 * imports, so all of them are loaded along with this module, and `setupI18n` can pass them to
 * i18next without waiting.
 */
import { LANGUAGES, type Language, type LanguageCode } from './languages.ts';
import de from './locales/de.json' with { type: 'json' };
import en from './locales/en.json' with { type: 'json' };
import es from './locales/es.json' with { type: 'json' };
import hu from './locales/hu.json' with { type: 'json' };
import ja from './locales/ja.json' with { type: 'json' };
import pl from './locales/pl.json' with { type: 'json' };
import uk from './locales/uk.json' with { type: 'json' };
import zhHans from './locales/zh-Hans.json' with { type: 'json' };

interface LocaleEntry extends Language {
  messages: Readonly<Record<string, string>>;
}

const entry = (code: LanguageCode, messages: LocaleEntry['messages']): LocaleEntry => ({
  ...LANGUAGES[code],
  messages,
});

/**
 * Keyed by `LanguageCode`, so a language added to the list fails to compile until it has an entry
 * here.
 */
export const LOCALE_REGISTRY: Readonly<Record<LanguageCode, LocaleEntry>> = {
  en: entry('en', en),
  es: entry('es', es),
  'zh-Hans': entry('zh-Hans', zhHans),
  ja: entry('ja', ja),
  hu: entry('hu', hu),
  de: entry('de', de),
  pl: entry('pl', pl),
  uk: entry('uk', uk),
};
