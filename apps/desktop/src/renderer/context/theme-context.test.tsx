import { act, cleanup, renderHook } from '@testing-library/react';
import type { ThemeOverrides } from '@velto/shared/config/themes/theme';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { toast } from '../components/ui/toaster.tsx';
import { ThemeProvider, useTheme } from './ThemeContext.tsx';

let shown: { current: ReturnType<typeof useTheme> };
/**
 * Holds the listeners that the provider registers, by name, so a test can play the part of the
 * other side and send an event.
 */
const heard: Record<string, (value: unknown) => void> = {};
const listen = (name: string) => (listener: (value: never) => void) => {
  heard[name] = listener as (value: unknown) => void;
  return () => undefined;
};
/**
 * Doubles as the theme files on disk: an id that is missing here loads as null.
 */
const presets: Record<string, ThemeOverrides> = { nord: { accent: '#0000aa' }, mine: { accent: '#00aa00' } };
const api = {
  getAppTheme: async () => null,
  getColorTheme: async () => 'default',
  setColorTheme: vi.fn(async () => undefined),
  getWorkspaceColorTheme: async (): Promise<string | null> => null,
  setWorkspaceColorTheme: vi.fn(async () => undefined),
  broadcastWorkspaceTheme: vi.fn(async () => undefined),
  loadPresetTheme: async (id: string) => (presets[id] ? { id, path: '', theme: presets[id] } : null),
  onAppThemeChanged: listen('appTheme'),
  onThemePreferencesChanged: listen('preferences'),
  onWorkspaceThemeChanged: listen('workspace'),
};

const InWorkspace = ({ children }: { children: ReactNode }) => (
  <ThemeProvider activeWorkspaceId="ws">{children}</ThemeProvider>
);
/**
 * The async form of `act` also waits for promises that are already resolved, such as the answers
 * of `api`; without it the expectations would run before the preset is painted.
 */
const settle = (change: () => void = () => undefined) => act(async () => change());
/**
 * Undefined when the style element is missing or sets no accent, as with the default theme.
 */
const accent = () => /--accent: ([^;]+);/.exec(document.getElementById('theme-colors')?.textContent ?? '')?.[1];

beforeEach(async () => {
  localStorage.clear();
  // A copy, so that a test can replace a method without changing `api` for the next one.
  vi.stubGlobal('desktopAPI', { ...api });
  shown = renderHook(useTheme, { wrapper: InWorkspace }).result;
  await settle();
});
afterEach(() => {
  cleanup();
  // The element sits in the document outside the rendered tree, where `cleanup` doesn't reach it.
  document.getElementById('theme-colors')?.remove();
});

it('shows a preview over the theme of the workspace, and that over the one of the application', async () => {
  await settle(() => shown.current.setColorTheme('nord'));
  expect([shown.current.effectiveColorThemeSource, accent()]).toEqual(['app', '#0000aa']);
  await settle(() => shown.current.setWorkspaceColorTheme('mine'));
  expect([shown.current.effectiveColorThemeSource, accent()]).toEqual(['workspace', '#00aa00']);
  expect(api.broadcastWorkspaceTheme).toHaveBeenCalledWith('ws', 'mine');
  await settle(() => shown.current.setPreviewColorTheme('default'));
  // The default theme has no accent, so undefined proves that the preview hides the workspace's
  // green.
  expect([shown.current.effectiveColorThemeSource, accent()]).toEqual(['preview', undefined]);
  await settle(() => shown.current.setPreviewColorTheme(null));
  expect(accent()).toBe('#00aa00');
});

it('goes back to the old theme when the new one of the workspace is not stored', async () => {
  const tell = vi.spyOn(toast, 'error').mockReturnValue('');
  api.setWorkspaceColorTheme.mockRejectedValueOnce(new Error('read-only'));
  await settle(() => shown.current.setWorkspaceColorTheme('mine'));
  expect([shown.current.workspaceColorTheme, accent()]).toEqual([null, undefined]);
  expect(tell).toHaveBeenCalledOnce();
});

it('follows what people write into the files and choose in other windows', async () => {
  await settle(() => heard.preferences!({ colorTheme: 'nord' }));
  expect(accent()).toBe('#0000aa');
  // An event for another workspace must leave this window's colours alone.
  await settle(() => heard.workspace!({ workspaceId: 'other', themeId: 'mine' }));
  expect(accent()).toBe('#0000aa');
  presets.nord = { accent: '#0000ff' };
  // The id is still "nord", so the new blue can only come from the preset being loaded again after
  // the event.
  await settle(() => heard.appTheme!(null));
  expect(accent()).toBe('#0000ff');
  // The application's own file lies over the preset and wins with its accent.
  await settle(() => heard.appTheme!({ accent: '#ff0000' }));
  expect(accent()).toBe('#ff0000');
});

it('takes the shipped preset when there is no other, and says why', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  // `presets` has no dracula, so the shipped one steps in; "gone" further down isn't shipped
  // either and leaves no preset at all.
  await settle(() => shown.current.setColorTheme('dracula'));
  expect(shown.current).toMatchObject({ themeResolvedFrom: 'fallback', isDark: true, syntaxTheme: 'dracula' });
  expect(shown.current.themeLoadError).toBe('Preset theme was not returned by IPC for "dracula".');
  expect(warn).toHaveBeenCalledOnce();
  await settle(() => shown.current.setColorTheme('gone'));
  expect(shown.current).toMatchObject({ themeResolvedFrom: 'none', presetTheme: null, isDark: false });
});

it('shows the theme that was chosen last, however long another one takes', async () => {
  const slow = Promise.withResolvers<never>();
  globalThis.desktopAPI.loadPresetTheme = (id) => (id === 'nord' ? slow.promise : (api.loadPresetTheme(id) as never));
  await settle(() => shown.current.setColorTheme('nord'));
  await settle(() => shown.current.setColorTheme('mine'));
  // The answer for "nord" arrives after "mine" is already shown and has to be dropped.
  await settle(() => slow.resolve({ id: 'nord', path: '', theme: presets.nord } as never));
  expect(accent()).toBe('#00aa00');
});
