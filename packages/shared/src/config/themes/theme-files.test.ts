/*
 * Runs the theme loaders against a temporary configuration folder, then measures the shipped theme
 * files themselves for valid content, contrast and known highlighter names. A test that needs
 * presets installed writes its files first and calls `load` after that, because installation
 * happens once per loaded module. Later writes are still seen, since the loaders read the disk on
 * each call.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, expect, it, vi } from 'vitest';
import type { ThemeFile } from './theme.ts';

const APP_FOLDER = join(import.meta.dirname, '../../../../../apps/desktop');
const SHIPPED = join(APP_FOLDER, 'resources/themes');

let folder: string;
beforeEach(() => {
  folder = freshConfigFolder();
  // Tests put files into this folder before an installation could create it.
  mkdirSync(join(folder, 'themes'));
});

/**
 * Strings go to disk as they are, which lets a test write broken JSON such as '{'.
 */
const write = (path: string, content: unknown) =>
  writeFileSync(join(folder, path), typeof content === 'string' ? content : JSON.stringify(content));

/** As in a new process, since presets are installed once in each. */
async function load() {
  // Without the reset, a later import would return the module whose installed flag is already set,
  // and no preset would be copied again.
  vi.resetModules();
  // Imported after the reset, so that the root is set on the same module instance that
  // `theme-files.ts` then gets.
  const { setBundledAssetsRoot } = await import('../../utils/paths.ts');
  setBundledAssetsRoot(APP_FOLDER);
  return import('./theme-files.ts');
}

it('installs the presets, and again over what is no theme any more', async () => {
  const mine = { name: 'My Nord', background: '#123456' };
  write('themes/nord.json', mine);
  write('themes/github.json', '');
  write('themes/zeta.json', { name: 'Alpha' });
  write('themes/odd.json', { name: 5 });
  write('themes/broken.json', '{');
  const { loadPresetTheme, loadPresetThemes, resetPresetTheme } = await load();
  const themes = loadPresetThemes();
  // `zeta` is sorted by its name "Alpha", not by its id, and `default` goes ahead of all names.
  expect(themes.slice(0, 3).map(({ id }) => id)).toEqual(['default', 'odd', 'zeta']);
  // The two extra ones are `odd` and `zeta`. The files for `nord` and `github` take the places of
  // shipped ones, and `broken.json` doesn't parse, so it isn't listed.
  expect(themes).toHaveLength(readdirSync(SHIPPED).length + 2);
  expect(loadPresetTheme('nord')?.theme).toEqual(mine);
  expect(loadPresetTheme('github')?.theme.name).toBe('GitHub');
  // A reset replaces even a valid version of the user, which installation left alone.
  expect(resetPresetTheme('nord')).toBe(true);
  expect(loadPresetTheme('nord')?.theme.name).toBe('Nord');
  // `zeta` has no shipped file to restore. '../themes/nord' would lead back to an existing file,
  // so its false comes from the check of the id.
  expect([resetPresetTheme('zeta'), resetPresetTheme('../themes/nord'), loadPresetTheme('../config')]).toEqual([
    false,
    false,
    null,
  ]);
});

it('reads the colours of the user, but none that would leave a window without any', async () => {
  const { loadAppTheme } = await load();
  expect(loadAppTheme()).toBeNull();
  // Each bad colour goes alone: 'blak' is no colour and 7 is no string, while their neighbours
  // stay.
  write('theme.json', { accent: '#f00', background: 'blak', dark: { paper: 7, input: 'oklch(0.2 0 0)' } });
  expect(loadAppTheme()).toEqual({ accent: '#f00', dark: { input: 'oklch(0.2 0 0)' } });
  write('theme.json', '{"accent": ');
  expect(loadAppTheme()).toBeNull();
});

it('puts an image beside the theme into it', async () => {
  const { loadPresetTheme } = await load();
  // Keeps the expected warning about `gone.png` out of the test output.
  vi.spyOn(console, 'warn').mockReturnValue();
  write('themes/bg.jpg', 'x');
  const read = (backgroundImage: string) => {
    write('themes/own.json', { backgroundImage });
    return loadPresetTheme('own')?.theme.backgroundImage;
  };
  // The file holds the single byte of "x", which is "eA==" in base64.
  expect(read('bg.jpg')).toBe('data:image/jpeg;base64,eA==');
  expect(read('https://a.example/x.png')).toBe('https://a.example/x.png');
  // A missing image leaves the value as it was written, and the theme still loads.
  expect(read('gone.png')).toBe('gone.png');
});

/**
 * Relative luminance of a "#rrggbb" colour, from 0 for black to 1 for white. The offsets 1, 3 and
 * 5 skip the "#". A short "#fff" leaves nothing to parse for blue, so the result is NaN and the
 * expectations below fail.
 */
function luminance(hex: string): number {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => {
    const value = Number.parseInt(hex.slice(at, at + 2), 16) / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function contrast(a: string, b: string): number {
  // Sorting makes the order of the arguments irrelevant. Black and white give 1.05 / 0.05 = 21,
  // the highest ratio.
  const [dark = 0, light = 0] = [luminance(a), luminance(b)].toSorted((x, y) => x - y);
  return (light + 0.05) / (dark + 0.05);
}

it.each(readdirSync(SHIPPED))('%s can be read on all its surfaces, in light and dark', async (name) => {
  const text = readFileSync(join(SHIPPED, name), 'utf8');
  const { validateThemeContent } = await import('../validators/themes.ts');
  expect(validateThemeContent(text).errors).toEqual([]);
  const { dark, ...light } = JSON.parse(text) as ThemeFile;
  // The dark colours are measured alone, not laid over the light ones, so a shipped `dark` has to
  // name each measured colour itself.
  for (const colors of dark ? [light, dark] : [light]) {
    const { foreground, paper, background, navigator, input, popover, ...marks } = colors;
    for (const surface of [background, navigator, paper, input, popover]) {
      // Fainter text is mixed from this one, so it has to start well above the least of 4.5.
      expect(contrast(foreground!, surface!)).toBeGreaterThan(9);
    }
    for (const mark of [marks.accent, marks.success, marks.destructive]) {
      expect(contrast(mark!, paper!)).toBeGreaterThan(3);
    }
  }
});

it('highlights code with themes that the highlighter has', () => {
  const highlighterThemes = join(APP_FOLDER, '../../node_modules/@shikijs/themes/dist');
  for (const name of readdirSync(SHIPPED)) {
    const { codeHighlightTheme } = JSON.parse(readFileSync(join(SHIPPED, name), 'utf8')) as ThemeFile;
    // A shipped theme without `codeHighlightTheme` throws here, so each has to name its
    // highlighter themes.
    for (const theme of Object.values(codeHighlightTheme!)) {
      expect(existsSync(join(highlighterThemes, `${theme}.mjs`)), `${theme} of ${name}`).toBe(true);
    }
  }
});

// Each form has to pass twice: the schema decides whether the file is kept, and the colour filter
// decides whether the accent is still there after reading.
it.each([
  'rebeccapurple',
  'Transparent',
  '#abcd',
  'rgb(1 2 3 / 50%)',
  'oklch(70% 0.1 20deg)',
  'lab(50 -20 none)',
  'color(display-p3 1 0 0)',
  'color-mix(in oklab, red 20%, #fff)',
  'oklch(from var(--accent) calc(l * 0.9) c h)',
])('keeps an edited preset with the colour %s', async (accent) => {
  write('themes/nord.json', { accent });
  const { loadPresetThemes } = await load();
  // The shipped file has a name, so a result with nothing but the accent shows that it wasn't
  // installed over this one.
  expect(loadPresetThemes().find(({ id }) => id === 'nord')?.theme).toEqual({ accent });
});

it.each([
  'blak',
  'rgb()',
  'rgb(1 2 3',
  'red; color: blue',
  'rgb(0 0 0) rgb(1 1 1)',
  'rgb(url(//a.example))',
  'rgb(/*)',
])('keeps a copy of an edited preset that it replaces for the colour %s', async (accent) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  write('themes/nord.json', { accent });
  const { loadPresetThemes } = await load();
  expect(loadPresetThemes().find(({ id }) => id === 'nord')?.theme.name).toBe('Nord');
  const copy = readdirSync(join(folder, 'themes')).find((name) => name.startsWith('nord.json.unreadable-'));
  // None of these values has a character that JSON escapes, so the raw text can be searched for.
  expect(readFileSync(join(folder, 'themes', copy!), 'utf8')).toContain(accent);
});
