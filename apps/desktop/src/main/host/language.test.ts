/*
 * Checks that the main process takes up the stored language at startup, and that a change made in
 * a window is applied and stored, or refused without a trace. All tests share one `i18n` instance,
 * so each starts from an empty configuration folder and from English.
 */
import { existsSync } from 'node:fs';
import { i18n } from '@velto/shared/i18n/instance';
import {
  getPersistedUiLanguage,
  getPreferencesPath,
  setPersistedUiLanguage,
} from '@velto/shared/config/preferences/preferences';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, expect, it, vi } from 'vitest';
import { mainLog } from '../logger/index.ts';
import { changeLanguage, hydrateLanguage } from './language.ts';

beforeEach(async () => {
  freshConfigFolder();
  hydrateLanguage();
  // The instance keeps the language of the test before, and hydration without a stored language
  // does not reset it.
  await i18n.changeLanguage('en');
});

it('speaks the stored language before any window has opened', () => {
  const info = vi.spyOn(mainLog, 'info').mockReturnValue();
  setPersistedUiLanguage('de');
  hydrateLanguage();
  // Nothing is awaited after hydration, so the German texts must be there at once.
  expect(i18n.resolvedLanguage).toBe('de');
  expect(info).toHaveBeenCalledWith('[i18n] startup hydration', {
    persistedUiLanguage: 'de',
    resolvedLanguageAfterHydration: 'de',
  });
});

it('follows the language of a window, and remembers it', async () => {
  // English is already spoken here, but choosing it is still stored.
  await changeLanguage('en');
  expect(getPersistedUiLanguage()).toBe('en');
  await changeLanguage('de');
  expect([i18n.resolvedLanguage, getPersistedUiLanguage()]).toEqual(['de', 'de']);
});

// Only exact codes from the list pass: 'zh' and 'zh-CN' are not mapped to a relative. A refusal
// does not even create the preferences file.
it.each(['xx', 'zh', 'zh-CN', 5, null])('refuses %s', async (code) => {
  const warn = vi.spyOn(mainLog, 'warn').mockReturnValue();
  await changeLanguage(code);
  expect(warn).toHaveBeenCalledWith('[i18n] changeLanguage IPC rejected — unsupported code', {
    incoming: code,
    previousResolved: 'en',
  });
  expect([i18n.resolvedLanguage, existsSync(getPreferencesPath())]).toEqual(['en', false]);
});
