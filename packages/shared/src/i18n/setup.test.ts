/*
 * Checks the shared i18next instance as `setupI18n` leaves it: ready on return, set up once, with
 * plurals, fallback and raw values working.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { getDateLocale } from './date-locale.ts';
import { i18n } from './instance.ts';
import { setupI18n } from './setup.ts';

afterEach(() => i18n.changeLanguage('en'));

describe('translations', () => {
  it('are there at once, in English, and set up only once', () => {
    expect(setupI18n()).toBe(i18n);
    const init = vi.fn<() => void>();
    // The instance is set up by now, so this call returns before it registers the plugin.
    expect(setupI18n([{ type: '3rdParty', init } as never]).t('common.save')).toBe('Save');
    expect(init).not.toHaveBeenCalled();
  });

  // Polish needs three forms, for 1, 3 and 5, and Japanese one. French is not offered and falls
  // back to English.
  it.each([
    ['en', 2, '2 files changed'],
    ['pl', 1, '1 zmieniony plik'],
    ['pl', 3, '3 zmienione pliki'],
    ['pl', 5, '5 zmienionych plików'],
    ['ja', 1, '1 個のファイルを変更'],
    ['fr', 1, '1 file changed'],
  ])('in %s count %i as "%s"', async (language, count, expected) => {
    await setupI18n().changeLanguage(language);
    expect(i18n.t('turn.filesChanged', { count })).toBe(expected);
  });

  // Escaping is off in the settings, so markup characters arrive unchanged.
  it('insert values as they are', () => {
    expect(setupI18n().t('search.noResults', { query: '<a & b>' })).toContain('<a & b>');
  });
});

it.each([
  ['zh-Hans', 'zh-CN'],
  ['fr', 'en-US'],
])('dates in %s are written as in %s', (code, locale) => expect(getDateLocale(code)).toBe(locale));
