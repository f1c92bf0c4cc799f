/*
 * Renders small pieces of the entity interface (connector avatars, status names, label editing)
 * and checks what a reader of the page would find, mostly by role and accessible name. What would
 * come from the desktop bridge is a stubbed `desktopAPI` global, and state goes in through a Jotai
 * store made for the test, set before the first render. Pieces that load or save later are awaited
 * with `findBy…`, `waitFor` or an async `act`; a plain `getBy…` would look too early there.
 */
import { act, cleanup, fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react';
import type { LoadedSource } from '@velto/shared/sources/types';
import { setupI18n } from '@velto/shared/i18n/setup';
import { createStore, Provider } from 'jotai';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { connectionAttemptAtom } from '../../atoms/entities/source-connections.ts';
import { windowWorkspaceIdAtom } from '../../atoms/sessions/sessions.ts';
import { saveBeforeClose } from '../../lib/before-close.ts';
import { announceSettingsChange } from '../../lib/settings-changes.ts';
import { rankByPath } from '../../lib/text/rank-by-path.ts';
// Loaded on the way by the popover, which takes longer than a test waits.
import '../ui/pickers/calendar.tsx';
import { useWorkspaceData } from '../window/use-window-data.ts';
import { SourceAvatar } from './avatars/SourceAvatar.tsx';
import { getWorkspaceHue } from './avatars/WorkspaceAvatar.tsx';
import { readTypedValue } from './labels/label-values.ts';
import { LabelValuePopover } from './labels/LabelValuePopover.tsx';
import { useStatusLabel } from './statuses/session-status.tsx';

/**
 * One array for all renders of `Window`; a literal in the call would be a new one each time.
 */
const NO_CONNECTIONS: never[] = [];

// `void` drops what the setup returns, as Vitest would wait for a promise and would call a
// returned function as a teardown.
beforeAll(() => void setupI18n([initReactI18next]));
// `screen` searches the whole document, so a tree left from an earlier row would make a lookup by
// role find two matches.
afterEach(cleanup);

// Pins the exact number, as any change to the way it is derived would recolour workspaces that
// people already know.
test('a workspace keeps its hue', () => expect(getWorkspaceHue('ws_7705a54b')).toBe(300));

test('a connector shows the icon in its folder', async () => {
  // Answers only for the window's workspace, `ws_1`. The source below carries another id,
  // `my-workspace`, so a lookup by that id would get null and the image would never appear.
  const read = async (workspaceId: string, path: string) =>
    workspaceId === 'ws_1' && path === 'sources/crm/icon.png' ? 'data:image/png;base64,AAAA' : null;
  vi.stubGlobal('desktopAPI', { readWorkspaceImage: read });
  const store = createStore();
  store.set(windowWorkspaceIdAtom, 'ws_1');
  const source = { config: { slug: 'crm', name: 'CRM', type: 'local' }, workspaceId: 'my-workspace' } as LoadedSource;
  render(
    <Provider store={store}>
      <SourceAvatar source={source} />
    </Provider>,
  );
  expect(await screen.findByAltText('CRM')).toHaveProperty('src', 'data:image/png;base64,AAAA');
});

// Each row holds a title, the stored config, the latest attempt and the expected name. An attempt
// of `{}` is one without a refusal, while undefined means that none was made. A fresh refusal
// outweighs a stored `connected`, and a missing sign-in outweighs both a stored and a fresh
// success.
test.each([
  ['untried', { mcp: {} }, undefined, 'Not Tested'],
  ['reached', { mcp: {} }, {}, 'Connected'],
  ['reached on another day', { mcp: {}, connectionStatus: 'connected' }, undefined, 'Connected'],
  ['away by now', { mcp: {}, connectionStatus: 'connected' }, { refusal: 'ECONNREFUSED' }, 'Connection Failed'],
  ['not signed in to', { mcp: { authType: 'oauth' }, connectionStatus: 'connected' }, {}, 'Needs Authentication'],
  ['signed in', { api: { authType: 'bearer' }, isAuthenticated: true }, undefined, 'Connected'],
] as const)('the dot of a connector that is %s', (_, config, attempt, shown) => {
  vi.stubGlobal('desktopAPI', { getLogoUrl: async () => null });
  const source = { config: { slug: 'crm', name: 'CRM', type: 'mcp', ...config }, workspaceId: 'w' } as LoadedSource;
  const store = createStore();
  // Set before the render, so the dot is right at once and the check below need not wait.
  store.set(connectionAttemptAtom(source), attempt);
  render(
    <Provider store={store}>
      <SourceAvatar source={source} showStatus />
    </Provider>,
  );
  expect(screen.getByRole('img', { name: shown })).toBeTruthy();
});

test('a connector whose program the workspace does not let run is not shown as connected', async () => {
  // The stub hands out this very object, so changing its field later changes what the next read
  // gets.
  const settings = { localMcpEnabled: false };
  vi.stubGlobal('desktopAPI', { getWorkspaceSettings: async () => settings, getSendMessageKey: async () => null });
  const config = { slug: 'crm', name: 'CRM', type: 'mcp', connectionStatus: 'connected', mcp: { transport: 'stdio' } };
  const source = { config, workspaceId: 'w' } as LoadedSource;
  function Window() {
    useWorkspaceData('w', NO_CONNECTIONS);
    return <SourceAvatar source={source} showStatus />;
  }
  render(
    <Provider store={createStore()}>
      <Window />
    </Provider>,
  );
  expect(await screen.findByRole('img', { name: 'Disabled' })).toBeTruthy();
  settings.localMcpEnabled = true;
  // The changed field alone tells the mounted tree nothing; the announcement is what makes it read
  // the settings again.
  announceSettingsChange();
  expect(await screen.findByRole('img', { name: 'Connected' })).toBeTruthy();
});

test.each([
  ['todo', 'Todo', 'To do'],
  ['todo', 'Offen', 'To do'],
  ['blocked', 'Blocked', 'Blocked'],
])('the status %s with the label %s reads %s', (id, label, shown) => {
  expect(renderHook(useStatusLabel).result.current({ id, label })).toBe(shown);
});

test('a path finds a nested label only', () => {
  const paths = [['High'], ['Priority', 'High'], ['Thin']];
  // Each part between slashes must match its own level: `pri` fits Priority and `hi` fits High. A
  // bare High has no parent to match.
  expect(rankByPath(paths, 'pri/hi', (path) => path)).toEqual([paths[1]]);
  // The input is reversed to show that the order comes from the ranking: the whole name first,
  // then the nested one, then Thin, which has `hi` only inside the word.
  expect(rankByPath(paths.toReversed(), 'hi', (path) => path)).toEqual(paths);
});

// The comma is read by language: `1,5` is one and a half in German, while `1,000` in English is
// refused rather than guessed at.
test.each([
  ['tomorrow', 'date', 'en', '2026-03-06'],
  ['morgen', 'date', 'de', '2026-03-06'],
  ['soonish', 'date', 'en', null],
  ['1,5', 'number', 'de', '1.5'],
  ['1,000', 'number', 'en', null],
] as const)('"%s" is read as a %s', async (text, type, language, stored) => {
  // Months count from 0, so this is 5 March at 23:30 local time. So late in the day, a detour
  // through UTC could land on the wrong date.
  expect(await readTypedValue(text, type, language, new Date(2026, 2, 5, 23, 30))).toBe(stored);
});

// The second column lists the expected calls with their arguments: `[['7']]` is one call with
// `'7'`, and `[]` is none.
test.each([
  ['Escape', []],
  ['Enter', [['7']]],
  ['the close of its window', [['7']]],
])('%s in the value editor, then the loss of focus', async (end, calls) => {
  const [onValueChange, onOpenChange] = [vi.fn(), vi.fn()];
  render(
    <LabelValuePopover
      open
      label={{ id: 'p', name: 'Priority', valueType: 'number' }}
      value="3"
      {...{ onValueChange, onOpenChange }}
    >
      <button type="button">Priority</button>
    </LabelValuePopover>,
  );
  const field = await screen.findByRole('textbox');
  fireEvent.change(field, { target: { value: '7' } });
  if (end.includes('window')) await act(saveBeforeClose);
  else {
    fireEvent.keyDown(field, { key: end });
    // Enter closes only after the text has been read asynchronously, so the close has to be
    // awaited.
    await waitFor(() => expect(onOpenChange).toHaveBeenCalledWith(false));
  }
  expect(onValueChange.mock.calls).toEqual(calls);
  // `open` stays true here, so the field is still mounted and its blur does reach the editor. It
  // must not store the value a second time, nor store what Escape dropped.
  await act(async () => fireEvent.blur(field));
  expect(onValueChange.mock.calls).toEqual(calls);
});

test('a press on the day that a label has already keeps it', async () => {
  const onValueChange = vi.fn();
  const label = { id: 'due', name: 'Due', valueType: 'date' } as const;
  render(
    <LabelValuePopover open label={label} value="2026-01-30" onValueChange={onValueChange} onOpenChange={() => {}}>
      <button type="button">Due</button>
    </LabelValuePopover>,
  );
  // The calendar opens on the month of the stored value, so its day is there to press without
  // paging.
  fireEvent.click(await screen.findByRole('button', { name: /January 30/ }));
  expect(onValueChange).toHaveBeenCalledExactlyOnceWith('2026-01-30');
});
