import { expect, it } from 'vitest';
import { parseInternalDeepLink } from './deep-link.ts';
import { validateGitBashPath } from './git-bash.ts';

const action = (name: string, actionParams: object) => ({ navigation: { action: name, actionParams } });

it.each([
  ['velto://allSessions', { navigation: { view: 'allSessions' } }],
  ['velto://settings//shortcuts', { navigation: { view: 'settings/shortcuts' } }],
  ['velto://action/new-session?input=Hi&sidebar=files', action('new-session', { input: 'Hi' })],
  ['velto://action/open/one?id=two', action('open', { id: 'two' })],
  [
    'velto://workspace/ws1/allSessions/session/s1',
    { workspaceId: 'ws1', navigation: { view: 'allSessions/session/s1' } },
  ],
  ['velto://workspace/ws1/action/open/s1', { workspaceId: 'ws1', ...action('open', { id: 's1' }) }],
  ['velto://allSessions?window=focused', { requiresExternalOpen: true }],
  ['velto://auth-callback?code=1', { handledNoop: true }],
  ['velto://action', undefined],
  ['velto://workspace/ws1', undefined],
  ['velto://workspace/ws1/elsewhere', undefined],
  ['velto://elsewhere', undefined],
  ['https://allSessions', undefined],
])('%s', (url, expected) => {
  expect(parseInternalDeepLink(new URL(url))).toEqual(expected);
});

it('takes only an existing bash.exe for Git Bash', async () => {
  expect(await validateGitBashPath('C:\\Git\\sh.exe')).toMatchObject({ error: 'Path must point to bash.exe' });
  expect(await validateGitBashPath(' C:\\Git\\BASH.EXE ')).toMatchObject({ valid: false });
});
