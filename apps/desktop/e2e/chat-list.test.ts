/*
 * Puts a list of 400 seeded chats to use by mouse, keyboard and touch, and checks the outcome on
 * the page and in the session files on disk. Rows are addressed by age, with 0 at the top. The
 * tests share one home and build on each other: the folder 'Kept' from the drag is a target again
 * later, the hundred archived chats are gone from the list afterwards, and the excluded status
 * lasts until the last test clears it.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { seedUsedHome, type UsedHome } from '@velto/test-kit/used-home';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { button, chooseFromMenu, composer, draftOf, setUpDesktop } from './support/index.ts';

let used: UsedHome;
/**
 * `void` drops the value of the assignment. `used` is filled here, so nothing may read it before
 * the set-up has run.
 */
const desktop = setUpDesktop({ prepare: (home) => void (used = seedUsedHome(home, { chats: 400, longChats: [] })) });

const rows = () => desktop.page.getByRole('listbox', { name: 'Chats' }).getByRole('option');
/**
 * Finds a row only while it is drawn; one far out of view has no element.
 */
const row = (age: number) => desktop.page.locator(`[data-session-id="${used.chatIds[age]}"]`);
const selected = (count: number) =>
  desktop.page.getByRole('heading', { name: `Chats selected: ${count}`, exact: true });
const poll = <Value>(read: () => Value) => expect.poll(read);

/**
 * Reads the first line of each session file as its header. Chats whose folder is gone are skipped,
 * since one is deleted along the way.
 */
function countStored(isWanted: (header: Record<string, unknown>) => unknown): number {
  const read = (id: string) => readFileSync(join(used.workspaceRoot, 'sessions', id, 'session.jsonl'), 'utf8');
  const kept = used.chatIds.filter((id) => existsSync(join(used.workspaceRoot, 'sessions', id)));
  return kept.filter((id) => isWanted(JSON.parse(read(id).split('\n', 1)[0]!) as Record<string, unknown>)).length;
}

/**
 * Opens the menu of the focused row and takes each name with Enter. A submenu leaves its parent
 * open, so the last match is the innermost.
 */
async function chooseByKeys(...path: string[]): Promise<void> {
  const { page } = desktop;
  await page.locator('[data-session-id]:focus').press('Shift+F10');
  for (const name of path) await page.locator('[role^=menuitem]', { hasText: name }).last().press('Enter');
}

/** The next command for each of these chats arrives as one that the server refuses. */
const refuseOnce = (ids: string[]) =>
  desktop.page.evaluate(`{
    const refused = new Set(${JSON.stringify(ids)});
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (text) {
      const isRefused = refused.delete(JSON.parse(text).args?.[0]);
      send.call(this, isRefused ? text.replace('"archive"', '"unheardOf"') : text);
    };
  }`);

test('draws only the rows in view, and the keyboard reaches the last one', async () => {
  await composer(desktop.page).waitFor();
  await row(0).press('End');
  await row(399).and(desktop.page.locator(':focus')).waitFor();
  // Of 400 rows fewer than 40 may exist, even at the end of the list.
  await poll(() => rows().count()).toBeLessThan(40);
  await desktop.page.keyboard.press('Home');
  await row(0).and(desktop.page.locator(':focus')).waitFor();
});

test('Tab leads from a row to the conversation and its actions, and the zone keys lead on and back', async () => {
  const { page } = desktop;
  const conversation = page.getByRole('log', { name: 'Conversation' });
  const press = (key: string) => page.keyboard.press(key);
  const focused = (place: Locator) => place.and(page.locator(':focus')).waitFor();
  await conversation.getByRole('button').first().waitFor();
  await row(0).press('Tab');
  await focused(conversation);
  await press('Tab');
  await focused(conversation.getByRole('button'));
  await press('ControlOrMeta+3');
  await focused(composer(page));
  const place = () => conversation.evaluate(({ scrollTop }) => scrollTop);
  // Too low for the whole of it.
  await page.setViewportSize({ width: 1400, height: 420 });
  // The composer has the focus, yet Home and End have to scroll the conversation.
  await press('Home');
  await poll(place).toBe(0);
  await press('End');
  await poll(place).toBeGreaterThan(0);
  await page.setViewportSize({ width: 1400, height: 900 });
  // The same key leads back: from the composer it goes to the conversation, from there to the
  // composer.
  await press('ControlOrMeta+3');
  await focused(conversation);
  await press('ControlOrMeta+2');
  await focused(row(0));
});

test('who clicks on a row writes to its chat, and R renames only the row that keys led to', async () => {
  const { page } = desktop;
  await row(1).click();
  // The first letter is an r, which would open the rename dialog if the click had led to the row
  // as the arrow keys do below.
  await page.keyboard.type('read this');
  await poll(() => draftOf(page)).toMatch(/^read this$/i);
  await row(1).click();
  await page.keyboard.type(' again');
  await poll(() => draftOf(page)).toMatch(/^read this again$/i);
  await composer(page).fill('');
  // A dialog between the click and the letters changes nothing.
  await row(1).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Rename' }).click();
  await page.getByRole('dialog', { name: 'Rename chat' }).getByRole('textbox').fill('Renamed');
  await page.keyboard.press('Enter');
  await row(1).getByText('Renamed').waitFor();
  await page.keyboard.type('read on');
  await poll(() => draftOf(page)).toMatch(/^read on$/i);
  await composer(page).fill('');
  await row(1).press('ArrowUp');
  await page.keyboard.press('r');
  await page.getByRole('dialog', { name: 'Rename chat' }).waitFor();
  await page.keyboard.press('Escape');
});

test('Shift+click selects the rows between the clicks as they are drawn, and a search drops them', async () => {
  const { page } = desktop;
  await button(page.getByRole('group', { name: 'Group by' }), 'Status').click();
  // Every fifth chat is in the backlog, the first group.
  await row(4).click();
  // Grouped by status, ages 4, 9 and 14 lie next to each other, so the range holds three rows and
  // not the eleven from 4 to 14 by age.
  await row(14).click({ modifiers: ['Shift'] });
  await selected(3).waitFor();
  // The chat below is out of sight.
  await page.keyboard.type('qq');
  expect(await page.locator('[data-composer]').innerText()).not.toContain('qq');
  expect(await row(9).getAttribute('aria-selected')).toBe('true');
  await page.keyboard.press('ControlOrMeta+f');
  await page.getByRole('searchbox').fill('no such words');
  await selected(3).waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');
});

test('the row of the open chat counts the matches that can be stepped through', async () => {
  const { page } = desktop;
  await page.keyboard.press('ControlOrMeta+f');
  await page.getByRole('searchbox').fill('paid items');
  // Four answers hold the words, each of them twice.
  await row(3).getByText('4', { exact: true }).click();
  // Once the chat is open, its row counts single matches: 4 answers with 2 each make 8.
  await row(3).getByText('8', { exact: true }).waitFor();
  await page.getByRole('searchbox').press('Escape');
});

test('the Edit commands of the application’s menu act on the field in which one was writing', async () => {
  const { page } = desktop;
  await page.keyboard.press('ControlOrMeta+f');
  const search = page.getByRole('searchbox');
  const range = () => search.evaluate((field: HTMLInputElement) => [field.selectionStart, field.selectionEnd]);
  await search.fill('paid');
  await chooseFromMenu(page, 'Edit', 'Select all');
  await poll(range).toEqual([0, 4]);
  await search.press('Escape');
});

test('a row is dragged into a folder without being opened, and takes the others of its selection along', async () => {
  const { page } = desktop;
  await button(page.getByRole('group', { name: 'Group by' }), 'Folder').click();
  await button(page, 'New folder').click();
  await page.getByRole('dialog').getByRole('textbox').fill('Kept');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  const folder = (await page.getByText('Kept').boundingBox())!;
  const dragIntoFolder = async (index: number) => {
    await row(index).hover();
    await page.mouse.down();
    // Goes below the folder first and waits for the drag to begin, then onto it, and lets go only
    // when the folder is marked as the target.
    await page.mouse.move(folder.x + 20, folder.y + 30, { steps: 4 });
    await page.locator('[data-dnd-overlay][data-dnd-dragging]').waitFor();
    await page.mouse.move(folder.x + 20, folder.y + 8, { steps: 4 });
    await page.locator('[data-drop-target]', { hasText: 'Kept' }).waitFor();
    await page.mouse.up();
  };
  await dragIntoFolder(2);
  await poll(() => countStored(({ folderId }) => folderId)).toBe(1);
  expect(await row(2).getAttribute('aria-selected')).toBe('false');
  await row(4).click();
  await row(5).click({ modifiers: ['ControlOrMeta'] });
  await dragIntoFolder(5);
  // Only row 5 is dragged, but row 4 is selected with it: with row 2 from before that makes 3.
  await poll(() => countStored(({ folderId }) => folderId)).toBe(3);
  await page.keyboard.press('Escape');
  await button(page.getByRole('group', { name: 'Group by' }), 'Date').click();
});

test('a hundred chats are selected, labelled, filed and archived by keyboard; what fails stays selected', async () => {
  const { page } = desktop;
  await row(0).press('Home');
  // 99 steps, as the row on which it starts is selected as well.
  for (let step = 1; step < 100; step++) await page.keyboard.press('Shift+ArrowDown');
  await selected(100).waitFor();
  await chooseByKeys('Labels', 'Priority');
  await poll(() => countStored(({ labels }) => String(labels) === 'priority')).toBe(100);
  // Choosing a label leaves the menus open: the first Escape closes the inner one, the second the
  // rest.
  await page.keyboard.press('Escape');
  await poll(() => page.getByRole('menu').count()).toBe(1);
  await page.keyboard.press('Escape');
  await chooseByKeys('Folders', 'Kept');
  // Rows 2, 4 and 5 were in the folder already and are among the hundred, so the count is 100 and
  // not 103.
  await poll(() => countStored(({ folderId }) => folderId)).toBe(100);
  // Comes right before archiving, since the next command for either chat uses up its refusal. Thus
  // 98 are archived at first, and the second attempt gets the other 2.
  await refuseOnce([used.chatIds[40]!, used.chatIds[60]!]);
  await chooseByKeys('Archive');
  await selected(2).waitFor();
  await poll(() => countStored(({ isArchived }) => isArchived)).toBe(98);
  await button(page, 'Archive').press('Enter');
  await page.getByText('2 chats archived').waitFor();
  await poll(() => countStored(({ isArchived }) => isArchived)).toBe(100);
});

test('a status is excluded from the filter menu, also after a reload', async () => {
  const { page } = desktop;
  await button(page, 'Filter chats').click();
  // This letter is pressed on the menu itself and must still count: 'd' and 'one' make 'done'.
  await page.getByRole('menu').press('d');
  await page.keyboard.type('one');
  // The key that confirms a word of an input method sets no filter.
  const confirming = { key: 'Enter', isComposing: true };
  await page.getByRole('menu').getByRole('textbox').dispatchEvent('keydown', confirming);
  await page.getByRole('menuitem', { name: 'Done' }).click({ modifiers: ['Alt'] });
  await page.getByRole('img', { name: 'Exclude' }).waitFor();
  await page.reload();
  // Waits for 103 first, or the absence of 101 could simply mean that the list is not drawn yet.
  await row(103).waitFor();
  expect(await row(101).count()).toBe(0);
  // The two chats that follow this one are done, and so not in the list.
  await row(100).click();
  await row(100).press('Delete');
  await button(page, 'Delete').click();
  await row(103).and(page.locator('[aria-selected=true]')).waitFor();
});

test('at 360 px the filters and the menu of a long press are sheets', async () => {
  const { page } = desktop;
  await page.setViewportSize({ width: 360, height: 700 });
  await button(page, 'Back to the list').click();
  await button(page, 'Filter chats (filters are on)').click();
  await button(page.getByRole('dialog'), 'Clear').click();
  await page.keyboard.press('Escape');
  await row(101).hover();
  const { x, y } = (await row(101).boundingBox())!;
  const browser = await page.context().newCDPSession(page);
  // Touches without letting go until the menu has opened; that is what makes it a long press.
  await browser.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 120, y: y + 20 }] });
  const menu = page.getByRole('menu');
  await menu.waitFor();
  await browser.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await poll(async () => Math.round((await menu.boundingBox())!.width)).toBe(344);
  await menu.getByRole('menuitem', { name: 'Status' }).click();
  await page.getByRole('menuitemradio', { name: 'Cancelled' }).click();
  // Counts all chats, so it holds as long as none was cancelled before.
  await poll(() => countStored(({ sessionStatus }) => sessionStatus === 'cancelled')).toBe(1);
});
