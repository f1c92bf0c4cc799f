import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { ClientApi } from '../src/transport/client-api.ts';
import { composer, said, setUpDesktop } from './support/index.ts';

/** In the page, where the functions given to `evaluate` run. */
declare const desktopAPI: ClientApi;

const desktop = setUpDesktop();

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
  await page.getByRole('menuitemradio', { name: 'Adds projects' }).click();
  await entry('Skills').click();
  await button('Add skill').click();
  await page.getByRole('dialog', { name: 'Add skill' }).getByRole('textbox').press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await row('Review').click({ button: 'right' });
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
  await button('New project').first().waitFor();
  await entry('Projects').click({ button: 'right' });
  await item('Add project').click();
  await enterName('Garden');
  await row('Garden').click({ button: 'right' });
  await item('New chat').click();
  await desktop.chat('Plant beans', 'Planted.');
  await entry('Projects').click();
  await row('Garden').click({ button: 'right' });
  await item('Delete').click();
  await page.getByText('This project has 1 chat.').waitFor();
  await button('Delete').click();
  await page.getByText('No projects yet').waitFor();
  await entry('Automations').click();
  await page.getByText('Let work start on a schedule').waitFor();
  await entry('All chats').click();
  await page.getByText('Planted.').last().waitFor();
});

test('who deletes the label that the list shows, or the one above it, has all chats before the eyes again', async () => {
  const { page } = desktop;
  await page.evaluate(async () => {
    const [workspace] = await desktopAPI.getWorkspaces();
    const { id: parentId } = await desktopAPI.createLabel(workspace!.id, { name: 'Beans' });
    for (const name of ['Runner', 'Broad']) await desktopAPI.createLabel(workspace!.id, { name, parentId });
  });
  await entry('Entries below Labels').click();
  for (const [shown, deleted] of [
    ['Runner', 'Runner'],
    ['Broad', 'Beans'],
  ] as const) {
    await entry(shown).click();
    await page.getByText('Planted.').waitFor({ state: 'detached' });
    await entry(deleted).click({ button: 'right' });
    await item('Delete label').click();
    await button('Delete').click();
    await page.getByText('Planted.').last().waitFor();
  }
});

test('tells of a project and a colleague that are left out of their lists, since their files are damaged', async () => {
  const { page } = desktop;
  const { id, rootPath } = await page.evaluate(async () => (await desktopAPI.getWorkspaces())[0]!);
  const files = ['projects/shed/config.json', 'colleagues/ada/colleague.json'].map((file) => join(rootPath, file));
  for (const file of files) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '{');
  }
  await page.evaluate(async (workspaceId) => {
    await Promise.all([desktopAPI.getProjects(workspaceId), desktopAPI.listColleagues(workspaceId)]);
    dispatchEvent(new Event('focus'));
  }, id);
  for (const name of ['shed/config.json', 'ada/colleague.json']) {
    await page.getByText(`${name} could not be read`).waitFor({ state: 'attached' });
  }
  for (const file of files) rmSync(file);
});

test('names files of rules and of automations that have a mistake', async () => {
  const { page } = desktop;
  const rootPath = await page.evaluate(async () => (await desktopAPI.getWorkspaces())[0]!.rootPath);
  const files = { 'permissions.json': '{ "deniedBashPatterns": 1 }', 'automations.json': '{ "automations": ' };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(rootPath, name), text);
  for (const name of Object.keys(files)) {
    await expect
      .poll(async () => {
        await page.evaluate(() => void dispatchEvent(new Event('focus')));
        return page.getByText(`/${name} has a mistake`).count();
      })
      .toBeGreaterThan(0);
    rmSync(join(rootPath, name));
  }
});

test('says so while the folder of the workspace is away', async () => {
  const { page } = desktop;
  const rootPath = await page.evaluate(async () => (await desktopAPI.getWorkspaces())[0]!.rootPath);
  const banner = page.getByRole('alert').filter({ hasText: rootPath });
  renameSync(rootPath, `${rootPath}-away`);
  await page.reload();
  await banner.waitFor();
  // It covers the shell.
  const canvas = page.locator('#air');
  await page.keyboard.press('Control+e');
  await canvas.getByText('Nothing can be read or saved').waitFor();
  await canvas.getByRole('button', { name: 'Close the canvas' }).click();
  await canvas.waitFor({ state: 'detached' });
  renameSync(`${rootPath}-away`, rootPath);
  await banner.waitFor({ state: 'detached' });
});

test('what the window remembers outlasts a start at which another program holds the port of its pages', async () => {
  const { origin } = new URL(desktop.page.url());
  const other = createServer((_request, response) => response.end('not ours'));
  await desktop.app.quit();
  await new Promise<void>((listening) => other.listen(Number(new URL(origin).port), '127.0.0.1', listening));
  try {
    await desktop.restart();
    // Only the level that was chosen above shows them.
    await entry('Skills').waitFor();
    await desktop.page.evaluate("localStorage.setItem('kept meanwhile', 'yes')");
    await desktop.app.quit();
  } finally {
    other.close();
  }
  await desktop.restart();
  await entry('Skills').waitFor();
  expect(await desktop.page.evaluate("localStorage.getItem('kept meanwhile')")).toBe('yes');
  expect(new URL(desktop.page.url()).origin).toBe(origin);
});

test('a start keeps the unused chat that its window shows, and no other', async () => {
  const left = await desktop.page.evaluate(async () => {
    const workspaceId = (await desktopAPI.getWindowWorkspace())!;
    return (await desktopAPI.createSession(workspaceId, { goesUnused: true })).id;
  });
  await button('New chat').first().click();
  const shown = () => /allSessions%2Fsession%2F([\w-]+)/.exec(desktop.page.url())?.[1];
  await expect.poll(shown).toBeDefined();
  const kept = shown();
  const listed = () => desktop.page.evaluate(async () => (await desktopAPI.getSessions()).map(({ id }) => id));
  await desktop.restart();
  await expect.poll(listed).toEqual(expect.not.arrayContaining([left]));
  expect(await listed()).toContain(kept);
});

test('in a narrow window the list waits behind the chat, and the menu is a sheet', async () => {
  const { page } = desktop;
  await page.setViewportSize({ width: 360, height: 700 });
  await button('Back to the list').click();
  await composer(page).waitFor({ state: 'hidden' });
  await button('Velto menu').click();
  await page.getByRole('dialog', { name: 'Velto menu' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog', { name: 'Velto menu' }).waitFor({ state: 'detached' });
  await button('Sidebar').click();
  await entry('Projects').hover();
  const { x, y } = (await entry('Projects').boundingBox())!;
  const browser = await page.context().newCDPSession(page);
  await browser.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 60, y: y + 10 }] });
  await item('Add project').waitFor();
  await browser.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await item('Add project').click();
  await button('Cancel').click();
  await button('Sidebar').click();
  await entry('Skills').click();
  await page.getByText('No skills yet').waitFor();
  await page.getByRole('navigation').waitFor({ state: 'detached' });
});

test('chats on a drive that comes after the start appear with it', async () => {
  await desktop.page.setViewportSize({ width: 1366, height: 768 });
  await entry('All chats').click();
  await button('New chat').first().click();
  // Until then the composer of the other chat is there.
  await desktop.page.getByText('What shall we work on?').waitFor();
  await desktop.chat('Good morning', 'Hello from the drive!');
  await desktop.app.quit();
  const { configDir, path } = desktop.home;
  const [drive, configFile] = [join(path, 'drive'), join(configDir, 'config.json')];
  const config = JSON.parse(readFileSync(configFile, 'utf8')) as { workspaces: { rootPath: string }[] };
  const [workspace] = config.workspaces;
  mkdirSync(`${drive}-away`);
  renameSync(workspace!.rootPath.replace(/^~/, path), join(`${drive}-away`, 'work'));
  workspace!.rootPath = join(drive, 'work');
  writeFileSync(configFile, JSON.stringify(config));
  await desktop.restart();
  await desktop.page.getByRole('alert').filter({ hasText: drive }).waitFor();
  await said(desktop.page, `cannot be reached: ${drive}`).waitFor();
  renameSync(`${drive}-away`, drive);
  await said(desktop.page, 'Hello from the drive!').waitFor();
});
