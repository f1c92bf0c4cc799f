import { beforeEach, describe, expect, it, vi } from 'vitest';
import { mainLog } from '../logger/index.ts';
import type { Page } from '../shell/types.ts';
import { buildDeepLinkWithoutWindowParam, parseDeepLink } from './deep-link.ts';
import { type DeepLinkWindows, handleDeepLink } from './handle-deep-link.ts';

beforeEach(() => void vi.spyOn(mainLog, 'error').mockReturnValue());

describe('a link is read', () => {
  it.each<[string, ReturnType<typeof parseDeepLink>]>([
    ['velto://allSessions', { view: 'allSessions' }],
    ['VELTO://allSessions//session//s1?x=1#f', { view: 'allSessions/session/s1' }],
    ['velto://sources/source/my%20source', { view: 'sources/source/my%20source' }],
    [
      'velto://skills/skill/x?window=focused&sidebar=info',
      { view: 'skills/skill/x', windowMode: 'focused', rightSidebar: 'info' },
    ],
    ['velto://settings/ai?scope=workspace', { view: 'settings/ai?scope=workspace' }],
    ['velto://workspace/ws_1', { workspaceId: 'ws_1' }],
    ['velto://workspace/ws_1/automations', { workspaceId: 'ws_1' }],
    ['velto://workspace/ws_1/state/done', { workspaceId: 'ws_1', view: 'state/done' }],
    ['velto://workspace/ws_1/action', { workspaceId: 'ws_1', actionParams: {} }],
    ['velto://action/delete-session/s1/more', { action: 'delete-session', actionParams: { id: 's1' } }],
    [
      'velto://action/new-session/p?id=q&input=a+b%20c&window=FULL&sidebar=',
      { action: 'new-session', actionParams: { id: 'q', input: 'a b c' } },
    ],
    ['velto://AllSessions', null],
    ['velto://archived', null],
    ['velto://workspace', null],
    ['velto://auth-callback?code=1', null],
    ['velto1://allSessions', null],
    ['not a link', null],
  ])('%s', (url, target) => {
    expect(parseDeepLink(url)).toEqual(target);
  });

  it('and handed to a new window without its window key', () => {
    expect(buildDeepLinkWithoutWindowParam('velto://flagged?a=1&window=full&b=2&window=x')).toBe(
      'velto://flagged?a=1&b=2',
    );
  });
});

describe('a link is carried out', () => {
  const page = { id: 7, focus: vi.fn(), isDestroyed: () => false } as unknown as Page;
  const windows = (open: Page | null): DeepLinkWindows => ({
    mayOpenByLink: async () => true,
    createWindow: vi.fn(async () => page),
    findWorkspace: (id) => (id === 'Here' ? { id: 'w1', name: id } : null),
    focusOrCreateWindow: vi.fn(async () => page),
    getAllWindows: () => (open ? [{ window: open, workspaceId: 'first' }] : []),
    getFocusedWindow: () => null,
    getLastActiveWindow: () => open,
    getWorkspaceForWindow: () => 'bound',
    whenReady: async () => {},
  });

  it.each([
    ['the resolved client', () => 'c1', 'preferred', { to: 'client', clientId: 'c1' }],
    [
      'the workspace when the page has no client',
      () => undefined,
      'preferred',
      { to: 'workspace', workspaceId: 'bound' },
    ],
    ['the preferred client without a resolver', undefined, 'preferred', { to: 'client', clientId: 'preferred' }],
    ['the workspace with neither', undefined, undefined, { to: 'workspace', workspaceId: 'bound' }],
  ])('by telling %s', async (_name, resolver, preferred, target) => {
    const sink = vi.fn();
    expect(await handleDeepLink('velto://flagged', windows(page), sink, resolver, preferred)).toEqual({
      success: true,
      windowId: 7,
    });
    expect(sink.mock.calls[0]![1]).toEqual(target);
  });

  it('in the window of its workspace, or in the last one when that is unknown', async () => {
    const given = windows(page);
    await handleDeepLink('velto://workspace/Here/flagged', given);
    expect(given.focusOrCreateWindow).toHaveBeenLastCalledWith('w1');
    await handleDeepLink('velto://workspace/gone/flagged', given);
    expect(given.focusOrCreateWindow).toHaveBeenCalledTimes(1);
  });

  it('in a new window when it asks for one', async () => {
    const given = windows(page);
    await handleDeepLink('velto://flagged?window=focused', given);
    const options = { workspaceId: 'first', focused: true, initialDeepLink: 'velto://flagged' };
    expect(given.createWindow).toHaveBeenCalledWith(options);
  });

  it.each([
    ['velto://nowhere', { success: false, error: 'Invalid deep link URL' }],
    ['velto1://auth-callback', { success: true }],
    ['velto://flagged', { success: false, error: 'No active window to navigate' }],
    ['velto://flagged?window=full', { success: false, error: 'No workspace available for new window' }],
  ])('or refused: %s without a window', async (url, result) => {
    expect(await handleDeepLink(url, windows(null))).toEqual(result);
  });
});
