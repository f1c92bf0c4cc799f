/*
 * Checks the menu tables as plain data: labelled entries need a message in each supported
 * language, and shortcut texts must follow the platform.
 */
import { SUPPORTED_LANGUAGE_CODES } from '@velto/shared/i18n/languages';
import { LOCALE_REGISTRY } from '@velto/shared/i18n/registry';
import { expect, it } from 'vitest';
import { DEBUG_MENU, getShortcutDisplay, HELP_LINKS, MENU_SECTIONS, ROOT_MENU, WINDOW_MENU } from './menu-schema.ts';

it('has a text in every language for every entry', () => {
  const sections = [...MENU_SECTIONS, DEBUG_MENU];
  const items = [...sections.flatMap((section) => section.items), ...Object.values(ROOT_MENU), ...HELP_LINKS];
  // Separators have no `labelKey`; the empty array makes flatMap drop them, so they don't count as
  // missing texts.
  const keys = [...sections, ...items].flatMap((entry) => ('labelKey' in entry ? entry.labelKey : []));
  const missing = SUPPORTED_LANGUAGE_CODES.flatMap((code) =>
    keys.filter((key) => !LOCALE_REGISTRY[code].messages[key]).map((key) => `${code}: ${key}`),
  );
  // Comparing the list itself, not its length, makes a failure name the language and key.
  expect(missing).toEqual([]);
});

it('shows a shortcut only where the platform has one', () => {
  const [minimise, maximise] = WINDOW_MENU.items as Parameters<typeof getShortcutDisplay>[0][];
  expect([getShortcutDisplay(minimise!, true), getShortcutDisplay(minimise!, false)]).toEqual(['⌘M', '']);
  expect(getShortcutDisplay(maximise!, true)).toBe('');
});
