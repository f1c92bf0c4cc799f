/*
 * Tests the window manager on a fake shell, with fake time. A window counts as connected once its
 * page id has an entry in the clients map; from then on pushes go to the shared sink, where the
 * tests read them. Tests play the page's part by emitting its events or by calling the manager's
 * methods for an answer, then move the clock to see what happens without one.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type FakePage, FakeShell } from '../shell/fake/fake-shell.ts';
import { type CreateWindowOptions, WindowManager } from './window-manager.ts';

const PAGE = 'http://velto.localhost:2000/index.html';
const { window: WINDOW, deeplink, theme } = RPC_CHANNELS;

let shell: FakeShell;
let windows: WindowManager;
/**
 * Client by page id. A page without an entry is not connected, and tests add or clear entries to
 * change that.
 */
let clients: Map<number, string>;
const sink = vi.fn();

beforeEach(() => {
  // Fakes the date as well, on which the wait for a connection sets its deadline.
  vi.useFakeTimers();
  sink.mockClear();
  shell = new FakeShell();
  clients = new Map();
  windows = new WindowManager({
    shell,
    appName: 'Velto',
    pageUrl: PAGE,
    findWorkspace: (id) => ({ a: { id, name: 'Alpha' }, b: { id, name: 'Beta' } })[id] ?? null,
    // Reads the workspace at the time of the call, so the script tells which one the window had
    // when the bridge was last made.
    bridge: (id) => `bridge of ${id} in ${windows.getWorkspaceForWindow(id)}`,
    serveBridge: () => {},
  });
  windows.setRpcEventSink(sink, (id) => clients.get(id));
});
afterEach(() => vi.useRealTimers());

/** A window whose page has loaded and connected. */
async function open(options: CreateWindowOptions): Promise<FakePage> {
  const page = (await windows.createWindow(options)) as FakePage;
  // Set after the window is created, so pushes during creation do not reach the sink.
  clients.set(page.id, `client ${page.id}`);
  page.finishLoading();
  return page;
}

/**
 * Leaves out the channel name: each entry is the target, followed by the arguments of the push.
 */
const pushed = (channel: string) => sink.mock.calls.filter(([name]) => name === channel).map(([, ...rest]) => rest);

describe('titles', () => {
  it('are the application name for one window and workspace names for several', async () => {
    const first = await open({ workspaceId: 'a' });
    expect(first.title).toBe('Velto');
    const second = await open({ workspaceId: 'b' });
    // An onboarding window has no workspace to be named after, so it bears the application's name
    // even among several.
    const onboarding = await open({ workspaceId: '' });
    expect([first.title, second.title, onboarding.title]).toEqual(['Alpha', 'Beta', 'Velto']);
    second.destroy();
    onboarding.destroy();
    expect(first.title).toBe('Velto');
  });
});

describe('closing', () => {
  it.each([
    ['window-button', 'window-button'],
    ['keyboard-shortcut', 'keyboard-shortcut'],
  ] as const)('asks the page, telling that the %s was used', async (event, source) => {
    const page = await open({ workspaceId: 'a' });
    page.emit('close-request', event);
    expect(pushed(WINDOW.CLOSE_REQUESTED)).toEqual([[{ to: 'client', clientId: `client ${page.id}` }, { source }]]);
    expect(page.isDestroyed()).toBe(false);
  });

  it('closes a window whose page never answers 3 seconds after the last request', async () => {
    const page = await open({ workspaceId: 'a' });
    page.close();
    vi.advanceTimersByTime(2000);
    // The second request replaces the first timer. That one was due at 3000 ms, the new one is due
    // at 5000, so the window is still open at 4999.
    page.close();
    vi.advanceTimersByTime(2999);
    expect(page.isDestroyed()).toBe(false);
    vi.advanceTimersByTime(1);
    expect(page.isDestroyed()).toBe(true);
  });

  it('keeps a window whose page cancelled, and closes one whose page confirmed', async () => {
    const page = await open({ workspaceId: 'a' });
    page.close();
    // Stops the fallback timer, so the window outlives any wait until it is closed outright.
    windows.cancelPendingClose(page.id);
    vi.advanceTimersByTime(10_000);
    expect(page.isDestroyed()).toBe(false);
    windows.forceCloseWindow(page.id);
    expect(page.isDestroyed()).toBe(true);
    expect(windows.hasWindows()).toBe(false);
  });

  it('asks no page that is not connected', async () => {
    const page = await open({ workspaceId: 'a' });
    // A page that cannot hear the question is closed at once, without the 3 seconds.
    clients.clear();
    page.close();
    expect(page.isDestroyed()).toBe(true);
  });

  it('quits only when every window agrees, however long its user thinks', async () => {
    const [silent, editing] = [await open({ workspaceId: 'a' }), await open({ workspaceId: 'a' })];
    // The second round also shows that a refusal leaves nothing behind: both pages can be asked
    // again.
    for (const agrees of [false, true]) {
      const wish = windows.mayQuit();
      // Windows are asked one after the other. The silent one counts as agreeing after 3 seconds,
      // and the asynchronous advance lets the manager go on to the editing one.
      await vi.advanceTimersByTimeAsync(3000);
      // The page has taken up the question, so its timer stops and the next minute decides
      // nothing.
      windows.cancelPendingClose(editing.id);
      await vi.advanceTimersByTimeAsync(60_000);
      windows.answerLeaving(editing.id, agrees);
      // Agreeing to quit does not close a window yet.
      expect([await wish, silent.isDestroyed(), editing.isDestroyed()]).toEqual([agrees, false, false]);
    }
  });

  it.each([false, true])('reloads a page only when it agrees: %s', async (agrees) => {
    const page = await open({ workspaceId: 'a' });
    const reload = vi.spyOn(page, 'reload');
    const wish = windows.reload(page);
    // The question is still open here, so nothing may have been reloaded.
    expect(reload).not.toHaveBeenCalled();
    windows.answerLeaving(page.id, agrees);
    await wish;
    expect(reload).toHaveBeenCalledTimes(agrees ? 1 : 0);
  });

  it('lets the pages save before a quit goes on', async () => {
    const page = await open({ workspaceId: 'a' });
    windows.setAppQuitting(true);
    const closed = windows.closeAllForQuit();
    // Quitting skips the question for other sources, but a request from the quit itself still
    // reaches the page.
    expect([pushed(WINDOW.CLOSE_REQUESTED)[0]?.[1], page.isDestroyed()]).toEqual([{ source: 'quit' }, false]);
    // Plays the page that has saved. The clock stands still in this test, so the promise can
    // settle only because the window closed.
    windows.forceCloseWindow(page.id);
    await closed;
  });

  it('asks nobody while the application quits', async () => {
    const page = await open({ workspaceId: 'a' });
    windows.setAppQuitting(true);
    page.close();
    expect(page.isDestroyed()).toBe(true);
    expect(pushed(WINDOW.CLOSE_REQUESTED)).toEqual([]);
  });
});

describe('links from a page', () => {
  it.each([
    ['https://example.com/', true],
    ['mailto:someone@example.com', true],
    ['javascript:alert(1)', false],
    ['file:///etc/passwd', false],
    ['http://velto.localhost:2000/docs/notes.md', false],
  ])('%s goes to the system: %s', async (url, opened) => {
    const page = await open({ workspaceId: 'a' });
    // The page's own origin is checked before the kind of address, so the link to notes.md stays
    // unopened although it is plain http.
    page.emit('will-leave', url, 'navigation');
    expect(shell.calls).toEqual(opened ? [['openExternal', url]] : []);
  });

  it('of our own scheme go to the deep-link handler', async () => {
    const page = await open({ workspaceId: 'a' });
    page.emit('will-leave', 'velto://settings/app', 'new-window');
    // The link is followed asynchronously, so the push is there only after timers and promises
    // have run.
    await vi.runAllTimersAsync();
    expect(pushed(deeplink.NAVIGATE)).toEqual([
      [
        { to: 'client', clientId: `client ${page.id}` },
        { view: 'settings/app', action: undefined, actionParams: undefined },
      ],
    ]);
    expect(shell.calls).toEqual([]);
  });
});

// A restored window takes only the query of its saved address, not the host or the fragment. An
// address that cannot be parsed gives a fresh page with the workspace alone, which also drops the
// focused mode.
describe('the address of a window', () => {
  it.each<[string, CreateWindowOptions, string]>([
    ['fresh', { workspaceId: 'a' }, `${PAGE}?workspaceId=a`],
    ['focused', { workspaceId: 'a', focused: true }, `${PAGE}?workspaceId=a&focused=true`],
    [
      'restored from another address',
      { workspaceId: 'a', restoreUrl: 'http://localhost:5173/?workspaceId=old&route=settings#x' },
      `${PAGE}?workspaceId=old&route=settings`,
    ],
    ['restored from rubbish', { workspaceId: 'a', restoreUrl: 'rubbish', focused: true }, `${PAGE}?workspaceId=a`],
  ])('%s', async (_name, options, url) => {
    expect((await open(options)).url()).toBe(url);
  });

  it('is loaded again without its query when the page failed to load, but not forever', async () => {
    const page = await open({ workspaceId: 'a', focused: true });
    page.emit('load-failed', 'refused');
    vi.advanceTimersByTime(1000);
    // The retry builds its address from the workspace alone, so the focused flag is gone.
    expect(page.loads).toEqual([`${PAGE}?workspaceId=a`]);
    for (let attempt = 0; attempt < 20; attempt++) {
      page.emit('load-failed', 'refused');
      vi.advanceTimersByTime(1000);
    }
    // There were 21 failures in all. The first 8 each led to a load, and from the ninth on the
    // loader gives up.
    expect(page.loads).toHaveLength(8);
  });
});

it('follows the first link of a new window once its page has connected', async () => {
  const page = (await windows.createWindow({
    workspaceId: 'a',
    initialDeepLink: 'velto://allSessions/session/s1',
  })) as FakePage;
  page.finishLoading();
  // The page has loaded but has no client yet, so the link must wait.
  await vi.advanceTimersByTimeAsync(500);
  expect(pushed(deeplink.NAVIGATE)).toEqual([]);
  clients.set(page.id, 'late');
  // The connection is noticed at the next poll, at most 20 ms later, and the push follows after
  // another 100 ms.
  await vi.advanceTimersByTimeAsync(500);
  expect(pushed(deeplink.NAVIGATE)).toEqual([
    [{ to: 'client', clientId: 'late' }, expect.objectContaining({ view: 'allSessions/session/s1' })],
  ]);
});

it('bakes the new workspace into the bridge when a window switches', async () => {
  const changed = vi.fn();
  windows.setChangeListener(changed);
  const page = await open({ workspaceId: 'a' });
  expect(windows.updateWindowWorkspace(page.id, 'b')).toBe(true);
  expect(page.bridgeScript).toBe(`bridge of ${page.id} in b`);
  // The same workspace again is no change, so the listener is not called a second time.
  windows.updateWindowWorkspace(page.id, 'b');
  expect(changed).toHaveBeenCalledTimes(1);
  expect(windows.updateWindowWorkspace(99, 'b')).toBe(false);
});

it('enlarges a new window as the one from which it was opened', async () => {
  await open({ workspaceId: 'a' });
  const second = await open({ workspaceId: 'a' });
  // The first window keeps a zoom of 1, so 1.3 can only come from the focused one.
  second.zoom(1.3);
  second.focus();
  expect((await open({ workspaceId: 'b' })).zoom()).toBe(1.3);
});

it('brings a minimised window of the workspace forward instead of opening another', async () => {
  const page = await open({ workspaceId: 'a' });
  page.minimise();
  expect(await windows.focusOrCreateWindow('a')).toBe(page);
  expect([page.isVisible(), shell.focused()]).toEqual([true, page]);
  expect(await windows.focusOrCreateWindow('b')).not.toBe(page);
});

it('tells every window about its focus and the system colours', async () => {
  const first = await open({ workspaceId: 'a' });
  const second = await open({ workspaceId: 'b' });
  first.focus();
  // The first window hears that it lost the focus before the second hears that it gained it.
  second.focus();
  const to = (page: FakePage) => ({ to: 'client', clientId: `client ${page.id}` });
  expect(pushed(WINDOW.FOCUS_STATE)).toEqual([
    [to(first), true],
    [to(first), false],
    [to(second), true],
  ]);
  shell.setDark(true);
  expect(pushed(theme.SYSTEM_CHANGED)).toEqual([
    [to(first), true],
    [to(second), true],
  ]);
});

it('describes its windows for the next start', async () => {
  await open({ workspaceId: 'a' });
  const focused = await open({ workspaceId: 'b', focused: true });
  // Moves the window without resizing it, so the size of a focused window stays in the saved
  // bounds.
  focused.setBounds({ x: 5, y: 6 });
  // Ordinary values are left out: neither window has a zoom or maximised entry, and only the
  // second is marked as focused.
  expect(windows.getWindowStates()).toEqual([
    { type: 'main', workspaceId: 'a', bounds: { x: 0, y: 0, width: 1400, height: 900 }, url: `${PAGE}?workspaceId=a` },
    {
      type: 'main',
      workspaceId: 'b',
      bounds: { x: 5, y: 6, width: 900, height: 700 },
      focused: true,
      url: `${PAGE}?workspaceId=b&focused=true`,
    },
  ]);
});

it('knows which chats its windows show, also of those that are still loading', async () => {
  const restoreUrl = `${PAGE}?workspaceId=a&panels=allSessions/session/one:0.5,allSessions/session/two:0.5`;
  // The page neither finishes loading nor connects here; the chats are found in the window's
  // address alone.
  const { id } = await windows.createWindow({ workspaceId: 'a', restoreUrl });
  const shown = () => ['one', 'two', 'three'].map((chat) => windows.isShown(chat));
  expect(shown()).toEqual([true, true, false]);
  // Leaving out the one window that shows the chat means that no other shows it.
  expect(windows.isShown('two', id)).toBe(false);
  windows.forceCloseWindow(id);
  expect(shown()).toEqual([false, false, false]);
});
