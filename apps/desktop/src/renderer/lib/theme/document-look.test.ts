/*
 * Checks how `decideLook` turns a preset, the user's colours and two modes into one look. `look`
 * fills in a plain light choice, so a case names only what differs from it. The `nord` cases take
 * their expected values from the bundled file itself.
 */
import type { ThemeFile } from '@velto/shared/config/themes/theme';
import { expect, it } from 'vitest';
import { BUNDLED_THEMES } from './bundled-themes.ts';
import { decideLook, type ThemeChoice } from './document-look.ts';

const look = (choice: Partial<ThemeChoice>) =>
  decideLook({ preset: null, appTheme: null, resolvedMode: 'light', systemPreference: 'light', ...choice });

const nord = BUNDLED_THEMES.get('nord')!;
const darkOnly: ThemeFile = { background: '#111111', supportedModes: ['dark'] };
const scenic: ThemeFile = { background: '#111111', mode: 'scenic', backgroundImage: 'data:image/png;base64,"x"' };

// A mismatch arises in two ways: the forced dark mode differs from the system's light, while the
// light-only theme lacks the dark mode that user and system agree on.
it.each<[string, Partial<ThemeChoice>, object]>([
  ['the default look', {}, { mode: 'light', css: '', isMismatched: false }],
  ['a forced mode', { resolvedMode: 'dark' }, { mode: 'dark', css: '', isMismatched: true }],
  ['a theme for dark windows alone', { preset: darkOnly }, { mode: 'dark', isMismatched: true }],
  [
    'a theme for light windows alone',
    { preset: { ...darkOnly, supportedModes: ['light'] }, resolvedMode: 'dark', systemPreference: 'dark' },
    { mode: 'light', isMismatched: true },
  ],
  ['a scenic theme', { preset: scenic }, { mode: 'dark', isScenic: true, backgroundImage: scenic.backgroundImage }],
  ['a scenic theme without its image', { preset: { mode: 'scenic' } }, { mode: 'light', isScenic: false }],
])('%s', (_name, choice, expected) => {
  expect(look(choice)).toMatchObject(expected);
});

it("lays the user's colours over the preset, each mode's as a whole", () => {
  const dark = { preset: nord, resolvedMode: 'dark' } as const;
  expect(look(dark).css).toContain(`--accent: ${nord.dark!.accent};`);
  // The user's `dark` replaces the preset's whole `dark` object, as the spread is shallow, so the
  // background comes from the preset's top level.
  const { css } = look({ ...dark, appTheme: { dark: { accent: '#ff0000' } } });
  expect(css).toContain('--accent: #ff0000;');
  expect(css).toContain(`--background: ${nord.background};`);
});

it('leaves the surfaces alone when only single colours are changed', () => {
  // Without a background, properties that end in `var(--background);` are filtered out, so only
  // the accent and the mode remain.
  expect(look({ appTheme: { accent: 'oklch(0.6 0.2 20)' } }).css).toBe(
    '--accent: oklch(0.6 0.2 20); --theme-mode: solid;',
  );
  expect(look({ appTheme: { background: '#fff' } }).css).toContain('--paper: #fff;');
});
