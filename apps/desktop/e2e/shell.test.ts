import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { composer, setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop();
const shot = async (n: string) => { if (process.env.SHOT) { await desktop.page.waitForTimeout(400); await desktop.page.screenshot({ path: `/work/v/shots/shell-${n}.png` }); } }; //SHOT

const button = (name: string | RegExp) => desktop.page.getByRole('button', { name, exact: true });
const item = (name: string) => desktop.page.getByRole('menuitem', { name });
const row = (name: string) => desktop.page.getByRole('option', { name });
const entry = (name: string) => desktop.page.getByRole('navigation').getByRole('button', { name, exact: true });

async function enterName(name: string) {
  await desktop.page.getByRole('dialog').getByRole('textbox').fill(name);
  await desktop.page.keyboard.press('Enter');
}

test('a higher level shows the skills, which are renamed and deleted from their list', async () => {
  const { page } = desktop;
  await entry('Flagged').waitFor();
  const [workspace] = await page.evaluate<{ rootPath: string }[]>('desktopAPI.getWorkspaces()');
  const folder = join(workspace!.rootPath, 'skills', 'review');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'SKILL.md'), '---\nname: Review\ndescription: Reads a change\n---\nRead it.');
  await page.reload();
  await entry('Flagged').waitFor();
  expect(await entry('Skills').count()).toBe(0);
  await button(/^Experience level/).click();
  await shot('1'); //SHOT
  await page.getByRole('menuitemradio', { name: 'Organizer' }).click();
  await entry('Skills').click();
  await row('Review').click({ button: 'right' });
  await shot('2'); //SHOT
  await item('Rename').click();
  await enterName('Audit');
  await row('Audit').click({ button: 'right' });
  await item('Delete skill').click();
  await button('Delete').click();
  await page.getByText('No skills yet').waitFor();
  expect(existsSync(folder)).toBe(false);
});

test('the keyboard reaches the projects; a deleted project leaves its chats', async () => {
  const { page } = desktop;
  await page.keyboard.press('Control+1');
  await page.keyboard.press('Home');
  await page.keyboard.press('Enter');
  await button('New project').first().click();
  await enterName('Garden');
  await row('Garden').click({ button: 'right' });
  await item('New chat').click();
  await desktop.chat('Plant beans', 'Planted.');
  await page.keyboard.press('Control+Shift+A'); await button('Entries below Labels').click(); await button('Add a panel').click(); await shot('3'); await button('Close').last().click(); //SHOT
  await entry('Projects').click();
  await row('Garden').click({ button: 'right' });
  await item('Delete').click();
  await page.getByText('This project has 1 chat.').waitFor();
  await shot('4'); //SHOT
  await button('Delete').click();
  await page.getByText('No projects yet').waitFor();
  await entry('All chats').click();
  await page.getByText('Planted.').last().waitFor();
  { const n = page.locator('[data-sidebar-item^="nav:state"]'); const a = (await n.nth(0).boundingBox())!; await page.mouse.move(a.x + 50, a.y + 10); await page.mouse.down(); await page.mouse.move(a.x + 50, a.y + 75, { steps: 12 }); await page.waitForTimeout(300); await page.mouse.up(); await page.waitForTimeout(600); console.log(await n.allTextContents()); await button('Icons only').click(); await button(/^Switch workspace/).click(); await shot('5'); await page.keyboard.press('Escape'); await page.keyboard.press('Control+Shift+A'); } //SHOT
});

test('in a narrow window the list waits behind the chat, and the menu is a sheet', async () => {
  const { page } = desktop;
  await page.setViewportSize({ width: 360, height: 700 });
  await shot('m1'); //SHOT
  await button('Back to the list').click();
  await composer(page).waitFor({ state: 'hidden' });
  await shot('m2'); //SHOT
  await button('Velto menu').click();
  await page.getByRole('dialog', { name: 'Velto menu' }).waitFor();
  await shot('m3'); //SHOT
  await page.keyboard.press('Escape');
  await page.getByRole('dialog', { name: 'Velto menu' }).waitFor({ state: 'detached' });
  await button(/^Switch workspace/).click(); await shot('m4'); await page.keyboard.press('Escape'); //SHOT
  await button('Sidebar').click();
  await shot('m5'); //SHOT
  await entry('Skills').click();
  await page.getByText('No skills yet').waitFor();
  await page.getByRole('navigation').waitFor({ state: 'detached' });
});
