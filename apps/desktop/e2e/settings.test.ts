import { mkdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { button, composer, setUpDesktop } from './support/index.ts';

// One visit to the settings; each step goes on where the one before it ended.
const desktop = setUpDesktop();

const inConfig = (name: string) => join(desktop.home.configDir, name);
const stored = (name: string) => JSON.parse(readFileSync(inConfig(name), 'utf8'));
const open = (id: string) => desktop.page.locator(`[data-page=${id}]`).click();
const toggle = (name: string) => desktop.page.getByRole('switch', { name });
const comeBack = () => desktop.page.evaluate(() => dispatchEvent(new Event('focus')));

async function openSettings() {
  await composer(desktop.page).or(desktop.page.locator('[data-page=app]')).first().waitFor();
  await desktop.page.keyboard.press('Control+,');
  await toggle('Notifications').waitFor();
}

test('a setting is changed by keyboard, and one changed elsewhere shows on coming back', async () => {
  const { page } = desktop;
  await openSettings();
  await page.locator('[data-page=app] [role=option]').press('End');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: /^v\d/ }).waitFor();

  await open('input');
  await toggle('Check spelling').press('Space');
  await expect.poll(() => stored('config.json').spellCheck).toBe(true);
  await page.evaluate(() => desktopAPI.setSendMessageKey('cmd-enter'));
  await comeBack();
  await button(page, 'Send with: Ctrl+Enter').waitFor();
});

test('preferences keep what an agent wrote meanwhile, and are saved on leaving', async () => {
  await open('preferences');
  const name = desktop.page.getByRole('textbox', { name: 'Name' });
  await name.waitFor();
  writeFileSync(inConfig('preferences.json'), '{ "notes": "Likes tea" }');
  await name.fill('Ada');
  await open('appearance');
  await expect.poll(() => stored('preferences.json')).toMatchObject({ name: 'Ada', notes: 'Likes tea' });
});

test('notes follow an agent that adds to them, and one undo takes back more than a letter', async () => {
  const { page } = desktop;
  await open('preferences');
  const notes = page.getByRole('textbox', { name: 'Notes' });
  await expect.poll(() => notes.inputValue()).toBe('Likes tea');
  writeFileSync(inConfig('preferences.json'), '{ "notes": "Likes tea and cake" }');
  await expect.poll(() => notes.inputValue(), { timeout: 40_000 }).toBe('Likes tea and cake');
  await notes.press('ControlOrMeta+End');
  await page.keyboard.type(' at night');
  await page.keyboard.press('ControlOrMeta+z');
  expect(await notes.inputValue()).toBe('Likes tea and cake');
});

test('what could not be saved in a page that was left is kept for another try', async () => {
  const { page } = desktop;
  // The page comes back once it has saved what was typed there before.
  await open('appearance');
  await open('preferences');
  const city = page.getByRole('textbox', { name: 'City' });
  await city.waitFor();
  const path = inConfig('preferences.json');
  const sound = readFileSync(path, 'utf8');
  rmSync(path);
  mkdirSync(path);
  await city.fill('Porto');
  await open('appearance');
  const kept = page.getByRole('region', { name: 'Notifications' }).getByText('Porto');
  await kept.waitFor();
  expect(await kept.count()).toBe(1);
  rmdirSync(path);
  writeFileSync(path, sound);
  await button(page, 'Retry').click();
  await expect.poll(() => stored('preferences.json').location).toEqual({ city: 'Porto' });
});

test('a rule is denied, and a damaged file is named instead of written over', async () => {
  const { page } = desktop;
  await open('permissions');
  const denials = page.locator('tbody').getByRole('button', { name: 'Denied', exact: true });
  await denials.first().click();
  await expect.poll(() => denials.first().getAttribute('aria-pressed')).toBe('true');
  const path = inConfig('permissions/default.json');
  expect(stored('permissions/default.json').deniedBashPatterns).toHaveLength(1);

  const sound = readFileSync(path, 'utf8');
  writeFileSync(path, '{ slip');
  await comeBack();
  await page
    .getByRole('alert')
    .getByText(/Not a permissions file: .*default\.json/)
    .waitFor();
  expect(await button(page, 'Create file').count()).toBe(0);
  expect(readFileSync(path, 'utf8')).toBe('{ slip');
  writeFileSync(path, sound);
});

test('a language chosen in one window reaches the other', async () => {
  const { page, app } = desktop;
  await page.keyboard.press('Control+Shift+N');
  const other = await app.window(1);
  await composer(other).waitFor();
  await other.setViewportSize({ width: 800, height: 700 });
  await open('appearance');
  for (const [shown, chosen, code] of [
    ['English', 'Deutsch', 'de'],
    ['Deutsch', 'English', 'en'],
  ]) {
    await page.getByRole('button', { name: `: ${shown}` }).click();
    await page.getByRole('menuitemradio', { name: chosen }).click();
    await other.locator(`html[lang=${code}]`).waitFor();
    // Long words leave the model's name its room.
    const model = other.getByRole('button', { name: /Opus/ }).getByText(/Opus/);
    expect(await model.evaluate((text) => text.scrollWidth - text.clientWidth)).toBeLessThanOrEqual(0);
  }
  await other.close();
});

test('a quit waits for the word of a window with an unsaved form', async () => {
  const { page } = desktop;
  await open('app');
  await toggle('Use a proxy').click();
  await page.keyboard.press('Control+q');
  await page.getByRole('dialog', { name: 'Discard your changes?' }).getByRole('button', { name: 'Cancel' }).click();
  await toggle('Use a proxy').click();
});

test('settings survive a restart, also what was typed just before', async () => {
  await open('preferences');
  await desktop.page.getByRole('textbox', { name: 'City' }).fill('Turin');
  await desktop.restart();
  expect(stored('preferences.json').location).toEqual({ city: 'Turin' });
  await openSettings();
  await open('input');
  expect(await toggle('Check spelling').getAttribute('aria-checked')).toBe('true');
});

test('settings of the workspace stay so in a window of their own, also after a reload', async () => {
  const { page, app } = desktop;
  await button(page.getByRole('navigation'), 'Workspace').click();
  await open('ai');
  await page.locator('[data-header-menu]').click();
  await page.getByRole('menuitem', { name: 'Open in new window' }).click();
  const own = await app.window(1);
  const overrides = own.getByRole('heading', { name: 'In this workspace' });
  await overrides.waitFor();
  await own.reload();
  await overrides.waitFor();
  await own.close();
});

test('a deleted workspace is left, and the window says so afterwards', async () => {
  const { page, home } = desktop;
  await page.evaluate((path) => desktopAPI.createWorkspace(path, 'Garden'), join(home.path, 'garden'));
  await comeBack();
  await button(page.getByRole('navigation'), 'Workspace').click();
  await button(page, 'Delete').click();
  await page.getByRole('dialog').getByText('stays on the disk').waitFor();
  await button(page.getByRole('dialog'), 'Delete').click();
  await page
    .getByText(/^Removed/)
    .first()
    .waitFor();
  expect(await page.evaluate(() => desktopAPI.getWorkspaces())).toMatchObject([{ name: 'Garden' }]);
});
