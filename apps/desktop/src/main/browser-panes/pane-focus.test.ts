/*
 * Checks who holds the keys when a page in a pane opens a dialog, prints or is driven by an agent.
 * The tests run on a fake shell and a fake clock: before each one the user's window has the focus,
 * a call of window.focus() plays the browser bringing the page forward, and the clock then passes
 * the intervals in which PaneFocus raises the user's window again. The two tests about somebody
 * who is writing go through a BrowserPaneManager instead of the shared pane.
 */
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import { afterEach, beforeEach, expect, it, type MockInstance, vi } from 'vitest';
import { type FakePage, FakeShell } from '../shell/fake/fake-shell.ts';
import { GuestRights } from './guests/guest-rights.ts';
import { BrowserPaneManager } from '../browser-pane-manager.ts';
import { Pane } from './pane.ts';
import { SendGate } from './sending/send-gate.ts';

let shell: FakeShell;
let users: FakePage;
let window: FakePage;
let cdp: MockInstance<(method: string, params?: { enabled?: boolean }) => Promise<unknown>>;
let pane: Pane;

beforeEach(async () => {
  // Comes before the pane is built, so that its timers and Date.now() follow the clock that the
  // tests advance.
  vi.useFakeTimers();
  shell = new FakeShell();
  const options = { url: 'about:blank', bounds: { width: 800, height: 600 } };
  users = await shell.open({ ...options, profile: 'app' });
  window = await shell.open({ ...options, profile: 'pane' });
  cdp = vi.spyOn(window, 'cdp').mockResolvedValue(undefined);
  pane = new Pane(window, new Promise(() => {}), { isVisible: true } as BrowserInstanceInfo, {
    gate: new SendGate({ hear: async () => {}, freeForm() {}, close() {} }),
    hasDisplay: true,
    pageOrigin: 'http://velto.localhost',
    findUsersWindow: shell.focused,
    onChange() {},
    onInteracted() {},
    openLink() {},
  });
  users.focus();
});
afterEach(() => {
  window.destroy();
  vi.useRealTimers();
});

function createManager(): BrowserPaneManager {
  shell.hasDisplay = false;
  const pageOrigin = 'http://velto.localhost';
  return new BrowserPaneManager({
    shell,
    guests: new GuestRights(async () => false),
    pageOrigin,
    openRoute() {},
    openLink() {},
    report() {},
  });
}

const prompt = () => {
  window.emit('dialog-opening');
  window.emit('dialog', { type: 'prompt', message: 'Your name?', answer() {} });
};

it.each<[string, () => void]>([
  ['asks something', prompt],
  ['closes its question', () => window.emit('dialog-closed')],
  ['asks for a password', () => window.emit('load-failed', 'http://site')],
  ['prints', () => pane.onPrint()],
])("keeps the keys in the user's window when a page that nobody drives %s", (_, open) => {
  open();
  window.focus();
  vi.advanceTimersByTime(400);
  expect(shell.focused()).toBe(users);

  // Before the first has let go.
  window.focus();
  // Raises come every 25 ms for 500 ms, and this second opening at 400 starts the count anew, up
  // to 900. So the focus taken at 800 is still undone; with the first count alone it would stay
  // with the page.
  open();
  vi.advanceTimersByTime(400);
  window.focus();
  vi.advanceTimersByTime(60_000);
  expect(shell.focused()).toBe(users);
});

it.each<[string, () => void]>([
  ['by a press there', () => pane.onInput('pointerdown')],
  ['by a key there', () => pane.onInput('keydown')],
  ['where the user is', () => window.focus()],
])('leaves the keys to what the user opens %s', (_, press) => {
  // A press less than 500 ms before the question makes it the user's own. In the last case no
  // window of the user has the focus, so there is none to keep.
  press();
  prompt();
  window.focus();
  vi.advanceTimersByTime(60_000);
  expect(shell.focused()).toBeNull();
});

it.each([false, true])('leaves a window as the agent has it when its page asks something (shown: %s)', (isVisible) => {
  pane.update({ isVisible, agentControlActive: true });
  // The browser brings the dialog forward with its window.
  window.focus();
  prompt();
  expect(window.isVisible()).toBe(isVisible);
});

it('opens the dialog for files only for the user', async () => {
  // Interception that is switched on means that the dialog is refused. Before the first such call
  // this is undefined, which fails both expectations.
  const isRefused = () =>
    cdp.mock.calls.findLast(([method]) => method === 'Page.setInterceptFileChooserDialog')?.[1]?.enabled;
  const command = pane.run('clickElement', ['@e1'], false).catch(() => {});
  // While the command runs, a key may be the command's own and proves no user; a pointer press
  // always counts as the user's.
  pane.onInput('keydown');
  expect(isRefused()).toBe(true);
  await vi.advanceTimersByTimeAsync(60_000);
  await command;
  expect(isRefused()).toBe(true);
  pane.onInput('pointerdown');
  expect(isRefused()).toBe(false);
});

it('lets who is leaving go, though the page asks without end', () => {
  // The question at 200 ms starts the hold, and the one at 1400 is the first beyond the limit of
  // 1000 ms. It begins a rest of 5000 ms, so the raises have run out before the window takes the
  // focus at 2000.
  const nag = setInterval(prompt, 200);
  vi.advanceTimersByTime(2000);
  window.focus();
  vi.advanceTimersByTime(2000);
  clearInterval(nag);
  expect(shell.focused()).toBeNull();
});

it.each([
  ['an agent has just used a browser window', 0, true],
  ['no page can have done it', 60_000, false],
])('gives who is in mid-word the keys back if %s', async (_case, later, isKept) => {
  const manager = createManager();
  const { info } = manager.open({ startedFor: 'one' });
  await manager
    .page(info.id)
    .getConsoleLogs()
    .catch(() => {});
  // An act counts for 5000 ms: at 0 the agent may have taken the keys, at 60,000 it can't have.
  vi.advanceTimersByTime(later);
  window.focus();
  shell.emit('writer-interrupted', users);
  vi.advanceTimersByTime(1000);
  expect(shell.focused() === users).toBe(isKept);
  manager.destroyInstance(info.id);
});

it('lets who writes in a browser window finish before an agent takes it or brings another one forward', async () => {
  const manager = createManager();
  const used = manager.open({});
  window.focus();
  used.onInput('keydown');
  const start = Date.now();
  // Letters arrive for 3000 ms, then the count stands still at 3001. The pause is expected one
  // second after the last of them, at 4000.
  const countKeys = () => Math.min(Date.now() - start, 3000) + 1;
  vi.spyOn(used.window, 'cdp').mockImplementation(async () => ({ result: { value: countKeys() } }));
  const waiting = manager.writingPause().then(() => Date.now() - start);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await waiting).toBe(4000);
  manager.destroyInstance(used.info.id);
});
