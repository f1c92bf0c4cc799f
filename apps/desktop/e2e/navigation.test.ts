/*
 * Checks where navigation leads: the route, the panels and the history of a window while chats are
 * opened and deleted, workspaces are switched, and forms hold unsaved text. The first test makes
 * three chats and keeps their ids, which later tests pick by index; after the deletions just the
 * third is left. Routes are asked for by clicks or by an event sent into the page, and the outcome
 * is mostly read from the query of the window's address. The order of the tests therefore matters.
 */
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { ClientApi } from '../src/transport/client-api.ts';
import { button, composer, said, setUpDesktop } from './support/index.ts';

/** In the page, where the functions given to `evaluate` run. */
declare const desktopAPI: ClientApi;

const desktop = setUpDesktop();

/**
 * Gives null when the address lacks the parameter, which is how a test sees that no second panel
 * is left. The default window is looked up anew at each call.
 */
const parameter = (name: string, window = desktop.page) => new URL(window.url()).searchParams.get(name);
const row = (id: string, window = desktop.page) => window.locator(`[data-session-id="${id}"]`);
/**
 * Returns once the event is sent and does not wait for the page to follow, so a check of the route
 * has to poll.
 */
const go = (route: string, options = {}) =>
  desktop.page.evaluate((detail) => dispatchEvent(new CustomEvent('velto-agent-navigate', { detail })), {
    route,
    ...options,
  });
const showsRoute = (route: string) => expect.poll(() => parameter('route')).toBe(route);
/**
 * The inner function runs in the page and sees no variables from here, so the name is handed over
 * as an argument. The chats are flagged because chatRoute opens them in the flagged list.
 */
const createChat = (window: Page, name: string) =>
  window.evaluate(async (chatName) => {
    const workspaceId = (await desktopAPI.getWindowWorkspace())!;
    return (await desktopAPI.createSession(workspaceId, { name: chatName, isFlagged: true })).id;
  }, name);

const chats: string[] = [];
const chatRoute = (index: number) => `flagged/session/${chats[index]}`;

test('chats made in one window appear in the other', async () => {
  await composer(desktop.page).waitFor();
  await desktop.page.evaluate(() => desktopAPI.menuNewWindow());
  const other = await desktop.app.window(1);
  await composer(other).waitFor();
  // Made one after another, so that index 0 is 'One', 1 is 'Two' and 2 is 'Three'.
  for (const name of ['One', 'Two', 'Three']) chats.push(await createChat(other, name));
  for (const id of chats) await row(id).waitFor();
  // The promise is dropped inside the page, as the closing window might not live to report its
  // result.
  await other.evaluate(() => void desktopAPI.confirmCloseWindow());
});

test('the steps of a search reach the log of the application', async () => {
  const { page, home } = desktop;
  await page.keyboard.press('Control+f');
  await page.getByPlaceholder(/Search titles/).fill('Three');
  // Looks in the folders that Linux and macOS use for application data, and reads the files afresh
  // at each poll.
  const readLog = () =>
    globSync(join(home.path, '{.local,Library}/**/main.log')).map((path) => readFileSync(path, 'utf8'));
  await expect.poll(() => readLog().join()).toMatch(/"scope":"search","message":\["render:complete"/);
  await page.keyboard.press('Escape');
});

test('one navigation is one entry, with two panels and over a reload', async () => {
  const { page } = desktop;
  await composer(page).waitFor();
  await go(chatRoute(0));
  await go(chatRoute(1), { newPanel: true });
  await go(chatRoute(2));
  // Going where one already is must add no entry. The history is then chat 0, chat 1, chat 2, and
  // two steps back show 1 and 0; with a doubled last entry, the first step would still show 2.
  await go(chatRoute(2));
  await showsRoute(chatRoute(2));
  await page.reload();
  // The second editor shows that both panels are back after the reload, before the history is
  // used.
  await page.locator('[data-panel-role=content] [contenteditable=true]').nth(1).waitFor();
  await button(page, 'Back').click();
  await showsRoute(chatRoute(1));
  await button(page, 'Back').click();
  await showsRoute(chatRoute(0));
  await button(page, 'Forward').click();
  await showsRoute(chatRoute(1));
  expect(parameter('fi')).toBe('1');
  // The entry of chat 1 was made with a new panel, so stepping forward to it has to bring back
  // both.
  await expect.poll(() => page.locator('[data-panel-role=content]').count()).toBe(2);
});

test('a deleted chat closes its panel, or makes way for its neighbour', async () => {
  const remove = (index: number) => desktop.page.evaluate((id) => desktopAPI.deleteSession(id), chats[index]!);
  // Chats 0 and 1 are side by side here. Deleting 1 closes its panel; deleting 0, now alone,
  // leaves no panel to fall back on, so its neighbour in the list, chat 2, takes the place.
  await remove(1);
  await expect.poll(() => parameter('panels')).toBeNull();
  await remove(0);
  await showsRoute(chatRoute(2));
});

test('Back passes over a new chat that was left without a word', async () => {
  const { page } = desktop;
  await go(chatRoute(2));
  await showsRoute(chatRoute(2));
  await button(page, 'New chat').first().click();
  await expect.poll(() => parameter('route')).toMatch(/^allSessions\/session\//);
  // The id is the last part of the route: 'allSessions/session/abc' gives 'abc'.
  const unused = parameter('route')!.split('/').at(-1)!;
  await row(unused).waitFor();
  await go('settings');
  // Null means that the unused chat has been removed. Its history entry is worth testing only
  // after that.
  await expect.poll(() => page.evaluate((id) => desktopAPI.getSessionMessages(id), unused)).toBeNull();
  await button(page, 'Back').click();
  await showsRoute(chatRoute(2));
  // From chat 2 straight to the settings: the removed chat is passed over in this direction too.
  await button(page, 'Forward').click();
  await showsRoute('settings');
});

test('the keys for the search and the list lead to those that are in reach', async () => {
  const { page } = desktop;
  // An element contains itself as well as its descendants, so this holds for a search field in
  // focus and for a list with one of its options in focus.
  const hasFocus = (place: Locator) =>
    expect.poll(() => place.evaluate((element) => element.contains(document.activeElement))).toBe(true);
  await button(page, 'Files').first().click();
  const files = page.getByRole('dialog', { name: 'Files' });
  await files.waitFor();
  await page.keyboard.press('Control+f');
  await hasFocus(files.getByRole('searchbox'));
  await button(files, 'Close').click();
  await files.waitFor({ state: 'detached' });
  await go('settings');
  const settings = page.getByRole('listbox', { name: 'Settings' });
  await settings.waitFor();
  await page.keyboard.press('Control+2');
  await hasFocus(settings);
});

test('a chat that does not exist is called gone, and no other opens in its place', async () => {
  await button(desktop.page, 'Files').first().click();
  const files = desktop.page.getByRole('dialog', { name: 'Files' });
  await files.waitFor();
  await go('allSessions/session/never-was');
  // Or a notification that was clicked would lead to a page that nobody sees.
  await files.waitFor({ state: 'detached' });
  await said(desktop.page, 'This chat no longer exists.').waitFor();
  // The address keeps the route that was asked for, instead of being changed to a chat that
  // exists.
  expect(parameter('route')).toBe('allSessions/session/never-was');
});

test('Back after a switch of workspace is served the old one again, and a switch finds its panels', async () => {
  const { page, home } = desktop;
  const first = parameter('workspaceId');
  await go(chatRoute(2));
  await page.evaluate(
    async (path) => {
      await desktopAPI.createWorkspace(path, 'Garden');
      dispatchEvent(new Event('focus'));
    },
    join(home.path, 'garden'),
  );
  const switchTo = async (name: RegExp) => {
    await page.getByRole('button', { name: /^Switch workspace/ }).click();
    // Switching loads the page anew. The wait starts together with the click, since one begun
    // afterwards could miss the event.
    await Promise.all([page.waitForEvent('load'), page.getByRole('menuitem', { name }).first().click()]);
  };
  await switchTo(/Garden/);
  await button(page, 'Back').click();
  await row(chats[2]!).waitFor();
  expect(await page.evaluate(() => desktopAPI.getWindowWorkspace())).toBe(first);
  await button(page, 'Forward').click();
  await button(page, 'Switch workspace: Garden').waitFor();
  // Matches a name without 'Garden' in it, which finds the first workspace without knowing what it
  // is called.
  await switchTo(/^(?!.*Garden)/);
  await showsRoute(chatRoute(2));
  await row(chats[2]!).waitFor();

  // A form of the settings is kept in the page, which goes with the workspace.
  await page.evaluate(`dispatchEvent(new CustomEvent('velto-agent-navigate', { detail: { route: 'settings/app' } }))`);
  const proxy = page.getByRole('switch', { name: 'Use a proxy' });
  // Changes the form without saving it, so that there is something to lose.
  await proxy.click();
  const address = page.url();
  // A switch of workspace, a reload and a jump over two history entries leave the page by
  // different routes, and each has to raise the same question.
  const waysOut = [
    async () => {
      await page.getByRole('button', { name: /^Switch workspace/ }).click();
      await page.getByRole('menuitem', { name: /Garden/ }).click();
    },
    () => page.keyboard.press('F5'),
    () => page.evaluate(() => history.go(-2)),
  ];
  for (const leave of waysOut) {
    await leave();
    const question = page.getByRole('dialog', { name: 'Discard your changes?' });
    await button(question, 'Cancel').click();
    await question.waitFor({ state: 'detached' });
    // A jump through the history may move the address before it is refused, so the old one is
    // waited for.
    await page.waitForURL(address);
    expect(await proxy.isChecked()).toBe(true);
  }
  // Puts the switch back as it was. With nothing left to discard, Back leads away without a
  // question.
  await proxy.click();
  await button(page, 'Back').first().click();
  await proxy.waitFor({ state: 'detached' });
});

test('Back in a narrow window leads to the list that the chat came from', async () => {
  await desktop.page.setViewportSize({ width: 480, height: 700 });
  await button(desktop.page, 'Back to the list').click();
  // The chat was opened at 'flagged/session/…', so its list is 'flagged' and not that of all
  // chats.
  await showsRoute('flagged');
});

test('a dialog keeps what was typed in it while the window grows wide and narrow', async () => {
  const { page } = desktop;
  await page.evaluate(
    `dispatchEvent(new CustomEvent('velto-agent-navigate', { detail: { route: 'settings/messaging' } }))`,
  );
  await button(page.getByRole('group', { name: 'Telegram' }), 'Connect').click();
  await page.getByLabel('Bot token').fill('half a tok');
  // The window is 480 wide from the test before, so these steps cross the limit in both
  // directions. The number of compact panels tells that the layout has really changed before the
  // text is read.
  for (const [width, compactPanels] of [
    [1200, 0],
    [480, 1],
  ] as const) {
    await page.setViewportSize({ width, height: 700 });
    await expect.poll(() => page.locator('[data-panel-role=content][data-compact]').count()).toBe(compactPanels);
    expect(await page.getByLabel('Bot token').inputValue()).toBe('half a tok');
  }
});

test('the browser takes no page away from under a dialog in which something was typed', async () => {
  const { page } = desktop;
  const address = page.url();
  await page.evaluate(async () => {
    // Settles at the next popstate. The first listener is set before history.back() so as not to
    // miss its event; the second waits for the application's own step back to where it was.
    const step = () => new Promise((resolve) => addEventListener('popstate', resolve, { once: true }));
    const away = step();
    history.back();
    await away;
    await step();
  });
  expect(page.url()).toBe(address);
  expect(await page.getByLabel('Bot token').inputValue()).toBe('half a tok');
});
