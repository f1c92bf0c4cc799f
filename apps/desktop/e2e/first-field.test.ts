import { expect, test } from 'vitest';
import {
  button,
  composer,
  draftOf,
  firstField,
  loadSlowly,
  PAGE_SCRIPT,
  said,
  setUpDesktop,
  turnEnded,
} from './support/index.ts';

const desktop = setUpDesktop();
const draft = () => expect.poll(() => draftOf(desktop.page));

test('what is written on the start page stays before the eyes when a new chat is asked for', async () => {
  await composer(desktop.page).fill('First words');
  await button(desktop.page, 'New chat').first().click();
  await desktop.page.keyboard.type('!');
  await draft().toBe('First words!');
  await composer(desktop.page).fill('');
  await composer(desktop.page).evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['Roses'], 'garden.txt', { type: 'text/plain' }));
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  const file = desktop.page.getByRole('list', { name: 'Attached files' }).getByText('garden.txt');
  await file.waitFor();
  await button(desktop.page, 'New chat').first().click();
  await desktop.page.keyboard.type('!');
  await draft().toBe('!');
  await file.hover();
  await button(desktop.page, 'Remove garden.txt').click();
  await composer(desktop.page).fill('');
});

test('what is written while the first message makes its chat goes on there, and the list shows that chat', async () => {
  const { page } = desktop;
  await page.getByRole('navigation').getByRole('button', { name: 'Flagged', exact: true }).click();
  await composer(page).fill('Good morning');
  await page.keyboard.press('Enter');
  await page.keyboard.type('New words');
  await said(page, 'All fine.').waitFor();
  await draft().toBe('New words');
  await page.getByRole('option', { name: 'Good morning' }).waitFor();
  await composer(page).fill('');
});

test('what is written while the application loads goes on in its composer', async () => {
  await desktop.chat('Good morning', 'Hello!');
  const load = await loadSlowly(desktop.page);
  await desktop.page.keyboard.type('Half  thought');
  for (const _letter of ' thought') await desktop.page.keyboard.press('ArrowLeft');
  await firstField(desktop.page).evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['A'], 'a.txt'));
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  await load();
  await desktop.page.keyboard.type('a');
  await draft().toBe('Half a thought');
  await button(desktop.page, 'Remove a.txt').click();
  // Once the real editor has come, what was written before it can be undone.
  await desktop.page.locator('#root [data-editor] [contenteditable]').waitFor();
  await desktop.page.keyboard.press('ControlOrMeta+z');
  await desktop.page.keyboard.press('ControlOrMeta+z');
  await draft().toBe('');
});

test('letters that come before there is a field go to it', async () => {
  const { page } = desktop;
  await composer(page).fill('');
  const browser = await page.context().newCDPSession(page);
  const source = `new MutationObserver((_, observer) => {
    if (!document.body) return;
    observer.disconnect();
    for (const key of 'Ear') document.body.dispatchEvent(new KeyboardEvent('keypress', { key, bubbles: true }));
  }).observe(document, { childList: true, subtree: true })`;
  await browser.send('Page.enable');
  await browser.send('Page.addScriptToEvaluateOnNewDocument', { source });
  const load = await loadSlowly(page);
  await browser.detach();
  await page.keyboard.type('ly');
  await load();
  await draft().toBe('Early');
  await composer(page).fill('');
});

test('a file that is dropped beside it while the application loads goes to the composer, and not to the browser', async () => {
  const { page } = desktop;
  const load = await loadSlowly(page);
  const isLeftToBrowser = await page.evaluate(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['Early'], 'early.txt'));
    const init = { bubbles: true, cancelable: true, dataTransfer, clientX: 300, clientY: 200 };
    return document.body.dispatchEvent(new DragEvent('drop', init));
  });
  expect(isLeftToBrowser).toBe(false);
  await load();
  await button(page, 'Remove early.txt').click();
});

test.each([
  ['key', () => desktop.page.keyboard.press('ControlOrMeta+n')],
  ['click', () => button(desktop.page, 'New chat').first().click()],
  [
    'key in the search',
    async () => {
      await desktop.page.keyboard.press('ControlOrMeta+f');
      await desktop.page.locator('[type=search]:focus').waitFor();
      await desktop.page.keyboard.press('ControlOrMeta+n');
    },
  ],
])('what is written while a %s makes a new chat goes there, and not to the chat that is left', async (_, begin) => {
  const { page } = desktop;
  await composer(page).fill('Old');
  await begin();
  await page.keyboard.type('New words');
  await draft().toBe('New words');
  await page.goBack();
  await draft().toBe('Old');
});

test('nor does a new chat lose its first letters that is made on a page without a composer', async () => {
  const { page } = desktop;
  await page.keyboard.press('ControlOrMeta+,');
  await composer(page).waitFor({ state: 'detached' });
  await button(page, 'New chat').first().click();
  await page.keyboard.type('New words');
  await draft().toMatch(/^new words$/i);
});

test('a word of an input method is not broken off', async () => {
  const { page } = desktop;
  await composer(page).fill('');
  const load = await loadSlowly(desktop.page);
  const keyboard = await page.context().newCDPSession(page);
  await keyboard.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 });
  const loaded = load();
  await page.locator('#root [data-editor]').waitFor();
  await keyboard.send('Input.imeSetComposition', { text: 'にほん', selectionStart: 3, selectionEnd: 3 });
  await keyboard.send('Input.insertText', { text: '日本' });
  await loaded;
  await draft().toBe('日本');
});

test('an early Enter sends once the chat is there, and only what could be seen', async () => {
  const { page } = desktop;
  await composer(page).fill('');
  desktop.answer({ text: 'Here is the second answer.' });
  const load = await loadSlowly(desktop.page);
  await page.keyboard.type('A second question');
  const unseen = '\u{E0061}\u{E0062}';
  await page.keyboard.insertText(unseen);
  await page.keyboard.press('Enter');
  await page.keyboard.type('and a third');
  await load();
  await said(page, 'Here is the second answer.').waitFor();
  await turnEnded(page);
  await draft().toBe('and a third');
  expect(JSON.stringify(desktop.model.requests)).not.toContain(unseen);
});

test('a new chat that is asked for while the application loads gets what is written then', async () => {
  const { page } = desktop;
  await composer(page).fill('');
  const load = await loadSlowly(page);
  await page.keyboard.press('ControlOrMeta+n');
  await page.keyboard.type('New');
  await load();
  await page.keyboard.type(' words');
  await draft().toBe('New words');
  await composer(page).press('Enter');
  await said(page, 'All fine.').waitFor();
  expect(await page.getByRole('log').innerText()).not.toContain('A second question');
  await turnEnded(page);
});

test('a message is not sent to another chat, when its own is gone', async () => {
  const { page } = desktop;
  await composer(page).fill('');
  const load = await loadSlowly(desktop.page);
  await page.keyboard.type('Only for this chat');
  await page.keyboard.press('Enter');
  await page.evaluate(`(async () => {
    for (const { id } of await desktopAPI.getSessions()) await desktopAPI.deleteSession(id);
  })()`);
  await load();
  await button(page, 'New chat').first().click();
  await draft().toBe('Only for this chat\n');
});

test('what is written before a start that fails is there at the next one', async () => {
  const { page } = desktop;
  await composer(page).fill('');
  await page.route(PAGE_SCRIPT, (route) => route.abort());
  await page.reload({ waitUntil: 'commit' });
  await firstField(page).waitFor();
  await page.keyboard.type('Not lost');
  await page.unroute(PAGE_SCRIPT);
  await page.reload();
  await draft().toBe('Not lost');
  // And only there: this window shows the same chat.
  await page.keyboard.press('Control+Shift+N');
  const second = await desktop.app.window(1);
  await composer(second).waitFor();
  await expect.poll(() => draftOf(second)).toBe('Not lost');
});
