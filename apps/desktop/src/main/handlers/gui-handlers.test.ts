/*
 * Runs the desktop's RPC handlers without a transport: registration fills a map, and `call`
 * invokes an entry as if the first window had sent the request. Window, notification and power
 * classes are the real ones, on top of a fake shell whose pages, notifications and recorded calls
 * the tests inspect. Everything is rebuilt before each test, on a new config folder, because
 * several handlers store settings. Pushes from the notification service end in the `push` mock.
 */
import type { HandlerDeps } from '@velto/server-core/handlers/deps';
import type { HandlerFn, RpcServer } from '@velto/server-core/transport/types';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { getNotificationsEnabled } from '@velto/shared/config/settings';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { BrowserPaneManager } from '../browser-pane-manager.ts';
import { GuestRights } from '../browser-panes/guests/guest-rights.ts';
import { createUpdateService } from '../release/update-host.ts';
import { NotificationService } from '../services/notifications.ts';
import { PowerManager } from '../services/power-manager.ts';
import { type FakePage, FakeShell } from '../shell/fake/fake-shell.ts';
import { Transcriber } from '../voice/transcriber.ts';
import { WindowManager } from '../windows/window-manager.ts';
import { HANDLED_CHANNELS as SIGN_IN_CHANNELS } from './browser-sign-in.ts';
import { HANDLED_CHANNELS as BROWSER_CHANNELS } from './browser.ts';
import { registerGuiRpcHandlers } from './index.ts';
import { GUI_HANDLED_CHANNELS as SETTINGS_CHANNELS } from './settings.ts';
import { GUI_HANDLED_CHANNELS as SYSTEM_CHANNELS } from './system.ts';
import { GUI_HANDLED_CHANNELS as TERMINAL_CHANNELS } from './terminal.ts';
import { HANDLED_CHANNELS as VOICE_CHANNELS } from './voice.ts';
import { GUI_HANDLED_CHANNELS as WORKSPACE_CHANNELS } from './workspace.ts';

const { menu: MENU, notification: NOTIFICATION, window: WINDOW, power: POWER } = RPC_CHANNELS;
const quit = vi.fn();
/**
 * Shared by all tests and not reset in the setup here, so an assertion should name the channel and
 * arguments it expects.
 */
const push = vi.fn();
let handlers: Map<string, HandlerFn>;
let shell: FakeShell;
let windows: WindowManager;
let power: PowerManager;
let page: FakePage;

// The config folder comes first, since the stored config is written into it; the window comes
// last, since it needs the finished window manager.
beforeEach(async () => {
  freshConfigFolder();
  ensureStoredConfig();
  handlers = new Map();
  shell = new FakeShell();
  windows = new WindowManager({
    shell,
    appName: 'Velto',
    pageUrl: 'http://velto.localhost:2000/index.html',
    findWorkspace: () => null,
    bridge: () => '',
    serveBridge: () => {},
  });
  const notifications = new NotificationService(shell, windows);
  notifications.setEventSink(push);
  power = new PowerManager(shell, false);
  // Only `handle` exists here. A handler that called `server.push` would throw, which is why the
  // notification service gets its own sink above.
  const server = { handle: (channel: string, handler: HandlerFn) => void handlers.set(channel, handler) };
  // Holds just what the handlers under test reach; a test of the badge refresh would need a
  // `sessionManager` here as well.
  const deps = { platform: { quit } } as unknown as HandlerDeps;
  registerGuiRpcHandlers(server as RpcServer, deps, {
    updates: createUpdateService(shell, push),
    transcriber: new Transcriber(),
    panes: new BrowserPaneManager({
      shell,
      guests: new GuestRights(async () => false),
      pageOrigin: '',
      openRoute() {},
      openLink() {},
      report() {},
    }),
    // With no clients, pane events have no targets and never reach the absent `server.push`.
    windowClients: () => [],
    windows,
    notifications,
    power,
    shell,
  });
  // `call` takes its sender id from this page, so the commands in the tests act on this window of
  // workspace 'a'.
  page = (await windows.createWindow({ workspaceId: 'a' })) as FakePage;
});

/**
 * Returns whatever the handler returns, so only asynchronous handlers need an await. A channel
 * without a handler makes the call throw.
 */
const call = (channel: string, ...args: unknown[]) =>
  handlers.get(channel)!({ clientId: 'c', workspaceId: 'a', webContentsId: page.id }, ...args);

it('registers exactly the channels that it declares', () => {
  const declared = [
    ...SYSTEM_CHANNELS,
    ...VOICE_CHANNELS,
    ...BROWSER_CHANNELS,
    ...SIGN_IN_CHANNELS,
    ...WORKSPACE_CHANNELS,
    ...SETTINGS_CHANNELS,
    ...TERMINAL_CHANNELS,
  ];
  // Sorting removes the order of registration from the comparison. A channel declared twice fails,
  // because the map holds each key once; one registered twice does not show, because the second
  // handler replaces the first.
  expect([...handlers.keys()].toSorted()).toEqual(declared.toSorted());
});

describe('a command of the menu', () => {
  it('zooms within its limits', () => {
    // More steps than the range needs, so the zoom runs into its limit: from 1 up to 3, then down
    // to 0.5.
    for (let step = 0; step < 30; step++) call(MENU.ZOOM_IN);
    expect(page.zoom()).toBe(3);
    for (let step = 0; step < 40; step++) call(MENU.ZOOM_OUT);
    expect(page.zoom()).toBe(0.5);
    call(MENU.ZOOM_RESET);
    expect(page.zoom()).toBe(1);
  });

  it('acts on the window that asked', () => {
    // One command does both: it reads the state of the window each time, so the second call undoes
    // the first.
    call(MENU.MAXIMIZE);
    expect(page.state()).toBe('maximised');
    call(MENU.MAXIMIZE);
    expect(page.state()).toBe('normal');
  });

  it('reloads past the cache', () => {
    const reload = vi.spyOn(page, 'reload');
    call(MENU.FORCE_RELOAD);
    expect(reload).toHaveBeenCalledWith({ ignoreCache: true });
  });

  it('opens another window of the workspace', async () => {
    await call(MENU.NEW_WINDOW);
    // The window from the setup and the new one make two.
    expect(windows.getAllWindowsForWorkspace('a')).toHaveLength(2);
  });
});

it('opens a session in a window of its own', async () => {
  await call(WINDOW.OPEN_SESSION_IN_NEW_WINDOW, 'a', 's 1');
  // The first entry is the window from the setup. The handler turns the id 's 1' into
  // `allSessions/session/s%201`, though only workspace, focus and size are checked here.
  const [, second] = windows.getWindowStates();
  expect(second).toMatchObject({ workspaceId: 'a', focused: true, bounds: { width: 900, height: 700 } });
});

describe('a notification', () => {
  it('leads to its session in the window of the workspace', async () => {
    // Minimised beforehand, so that being visible at the end proves the click brought the window
    // back.
    page.minimise();
    call(NOTIFICATION.SHOW, 'Done', 'The plan is written', 'a', 's1', null);
    shell.notifications[0]!.click();
    // The push comes some time after the click, which returns nothing to await.
    await vi.waitFor(() => expect(push).toHaveBeenCalled());
    expect(page.isVisible()).toBe(true);
    const target = { to: 'workspace', workspaceId: 'a' };
    expect(push).toHaveBeenCalledWith(NOTIFICATION.NAVIGATE, target, { workspaceId: 'a', sessionId: 's1' });
  });

  it('opens a window at its session when the workspace has none', async () => {
    // The setup opens a window for 'a' only, so the click has to create one for 'b'. Its route
    // sits in the query of the address, where each slash reads %2F.
    call(NOTIFICATION.SHOW, 'Done', 'The plan is written', 'b', 's1', null);
    shell.notifications[0]!.click();
    await vi.waitFor(() =>
      expect(windows.getWindowByWorkspace('b')?.url()).toContain('route=allSessions%2Fsession%2Fs1'),
    );
  });

  it('is shown once, though each window of the workspace asks for it', () => {
    // Four requests with two different texts: each repeat is dropped and two notifications remain.
    for (const text of ['First answer', 'First answer', 'Second answer', 'Second answer'])
      call(NOTIFICATION.SHOW, 'Plan', text, 'a', 's1', null);
    expect(shell.notifications).toHaveLength(2);
  });

  it('is not shown of a chat in the window in front, though the one behind asks for it', async () => {
    await call(WINDOW.OPEN_SESSION_IN_NEW_WINDOW, 'a', 's2');
    // Brings the window showing 's2' to the front. Of the two requests that follow, the one for
    // 's2' is dropped and the one for 's3' is shown, which leaves one.
    windows.getAllWindowsForWorkspace('a')[1]!.focus();
    for (const session of ['s2', 's3']) call(NOTIFICATION.SHOW, 'Done', 'The tests pass', 'a', session, null);
    expect(shell.notifications).toHaveLength(1);
  });

  it('confirms that notifications were switched on', () => {
    call(NOTIFICATION.SET_ENABLED, false);
    // Switching off is stored but shows nothing; only switching on adds a notification.
    expect([getNotificationsEnabled(), shell.notifications.length]).toEqual([false, 0]);
    call(NOTIFICATION.SET_ENABLED, true);
    expect([getNotificationsEnabled(), shell.notifications.length]).toEqual([true, 1]);
  });
});

it('keeps the display awake only while wanted and working', () => {
  // The shell records each call as its name followed by the arguments; this keeps the on and off
  // values in order.
  const awake = () => shell.calls.filter(([name]) => name === 'keepAwake').map(([, on]) => on);
  // A stop with nothing running must not count below zero. At -1, the two starts would give 1, and
  // the first stop after switching on would already let the display sleep.
  power.onSessionStopped();
  power.onSessionStarted();
  power.onSessionStarted();
  expect(awake()).toEqual([]);
  call(POWER.SET_KEEP_AWAKE, true);
  power.onSessionStopped();
  // One of the two sessions still runs, so the first stop changes nothing; the second one releases
  // the display.
  expect(awake()).toEqual([true]);
  power.onSessionStopped();
  expect(awake()).toEqual([true, false]);
});
