import { seedUsedHome, type UsedHome } from '@velto/test-kit/used-home';
import { expect, test } from 'vitest';
import { actionList } from '../src/renderer/actions/definitions.ts';
import type { ClientApi } from '../src/transport/client-api.ts';
import { composer, setUpDesktop } from './support/index.ts';

/** In the page, where the functions given to `evaluate` run. */
declare const desktopAPI: ClientApi;

let used: UsedHome;
const desktop = setUpDesktop({ prepare: (home) => void (used = seedUsedHome(home, { chats: 3, longChats: [] })) });

const go = (route: string) =>
  desktop.page.evaluate((detail) => dispatchEvent(new CustomEvent('velto-agent-navigate', { detail })), { route });

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await desktop.page.keyboard.press(key);
}

const PRESSES: Readonly<Record<string, string>> = {
  mod: 'Control',
  shift: 'Shift',
  left: 'ArrowLeft',
  right: 'ArrowRight',
  tab: 'Tab',
  escape: 'Escape',
};
const pressOf = (hotkey: string) =>
  hotkey
    .split('+')
    .map((token) => PRESSES[token] ?? token)
    .join('+');
/** The end of the application, and a window for each press. */
const NOT_HERE = new Set(['app.quit', 'app.newWindow']);
const hotkeys = new Set(
  actionList.filter(({ id }) => !NOT_HERE.has(id)).map(({ defaultHotkey }) => pressOf(defaultHotkey!)),
);

const OPEN = ':is([role=dialog]:not([data-slot=toast]), [role=menu]):not([data-closed])';

const focusOn = (selector: string) => desktop.page.locator(selector).first().focus();
async function open(key: string): Promise<void> {
  await press(key);
  await desktop.page.locator(OPEN).first().waitFor();
}

test.each<[place: string, enter: () => Promise<void>]>([
  ['a message', () => focusOn('[data-editor] [contenteditable]')],
  ['a button beside it', () => focusOn('[data-composer] button')],
  ['a row', () => press('Control+2')],
  ['the conversation', () => focusOn('[role=log]')],
  ['a form', () => press('Control+2').then(() => open('r'))],
  ['a menu', () => press('Control+2').then(() => open('Shift+F10'))],
  [
    'the canvas',
    async () => {
      await press('Control+e');
      await focusOn('[data-air-plane]');
    },
  ],
])('in %s no command writes, sends or changes anything', async (place, enter) => {
  const { page, model } = desktop;
  const stored = () =>
    page.evaluate(async (ids) => {
      const chats = (await desktopAPI.getSessions()).filter(({ id }) => ids.includes(id));
      return chats.map(({ name, sessionStatus, permissionMode }) => ({ name, sessionStatus, permissionMode }));
    }, used.chatIds);
  const chat = `allSessions/session/${used.chatIds[0]}`;
  const closers = page.locator('[data-panel-role=content] header').getByRole('button', { name: 'Close' });
  /** A command may have opened a dialog, the canvas, a new chat or a panel, some of them a moment later. */
  const comeBack = async () => {
    if ((await page.locator(`${OPEN}, #air:not([inert])`).count()) > 0) await press('Escape');
    else if ((await closers.count()) > 0) await closers.last().click({ timeout: 1000 });
    else if (!page.url().includes(encodeURIComponent(chat))) await go(chat);
    else return (await page.locator('[data-editor]').innerText({ timeout: 1000 })).trim();
    return undefined;
  };
  const toChat = () => expect.poll(() => comeBack().catch(() => undefined)).toBe('Half a thought');
  await go(chat);
  await composer(page).fill('Half a thought');
  const [before, requests] = [await stored(), model.requests.length];
  for (const hotkey of hotkeys) {
    await toChat();
    await enter();
    await press(hotkey);
  }
  await toChat();
  expect(model.requests).toHaveLength(requests);
  // There Shift+Tab changes the mode, which stands beside the text.
  const [first, ...others] = await stored();
  expect([place === 'a message' ? { ...first, permissionMode: before[0]!.permissionMode } : first, ...others]).toEqual(
    before,
  );
});
