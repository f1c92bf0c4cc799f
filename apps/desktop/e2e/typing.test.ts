import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ClientApi } from '../src/transport/client-api.ts';
import { answerPermission, button, composer, draftOf, said, send, setUpDesktop, turnEnded } from './support/index.ts';

/** In the page, where the functions given to `evaluate` run. */
declare const desktopAPI: ClientApi;

const desktop = setUpDesktop();
const draft = (window = desktop.page) => expect.poll(() => draftOf(window));

function workspaceFolder(): string {
  const workspaces = join(desktop.home.configDir, 'workspaces');
  return join(workspaces, readdirSync(workspaces)[0]!);
}

function setDefaultMode(permissionMode: string): void {
  const file = join(workspaceFolder(), 'config.json');
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), defaults: { permissionMode } }));
}

test("the start page keeps its text and shows the workspace's mode", async () => {
  const { page } = desktop;
  await composer(page).fill('Half a thought');
  const drafts = join(desktop.home.configDir, 'drafts.json');
  await expect.poll(() => readFileSync(drafts, 'utf8')).toContain('Half a thought');
  setDefaultMode('safe');
  await page.reload();
  await draft().toBe('Half a thought');
  await page.getByText('Explore').waitFor();
  await composer(page).press('Shift+Tab');
  await page.getByText('Ask to Edit').waitFor();
  // As a switch of workspace does.
  await page.reload();
  await draft().toBe('Half a thought');
  await page.getByText('Ask to Edit').waitFor();
});

test('the menu takes back what was typed in the composer, and brings it back', async () => {
  const { page } = desktop;
  await composer(page).fill('A better thought');
  await page.evaluate(() => desktopAPI.menuUndo());
  await draft().not.toBe('A better thought');
  await page.evaluate(() => desktopAPI.menuRedo());
  await draft().toBe('A better thought');
});

test('keys that come after a permission card go to the draft and answer nothing', async () => {
  const { page, home } = desktop;
  const write = (name: string) => ({ name: 'Write', input: { file_path: join(home.path, name), content: 'x' } });
  desktop.answer({ tools: [write('one.txt')] }, { tools: [write('two.txt')] }, { text: 'Both are there.' });
  await send(page, 'Write two files');
  await button(page, 'Allow').waitFor();
  await page.keyboard.type('and then ');
  await answerPermission(page, 'Allow');
  await page.getByRole('region', { name: 'Permission required' }).getByText('two.txt').first().waitFor();
  await composer(page).press('End');
  await page.keyboard.type('a third');
  await button(page, 'Allow').click({ trial: true });
  // By keys alone.
  for (const key of ['Control+3', 'Tab', 'Enter']) await page.keyboard.press(key);
  await said(page, 'Both are there.').waitFor();
  await turnEnded(page);
  await draft().toBe('And then a third');
});

test('a form for a key takes nothing that is written for the chat, and Ctrl+U undoes nothing', async () => {
  const { page } = desktop;
  const folder = join(workspaceFolder(), 'sources/billing');
  const names = { id: 'billing', slug: 'billing', name: 'Billing', provider: 'billing' };
  const api = { baseUrl: 'https://billing.example/', authType: 'bearer' };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ ...names, enabled: true, type: 'api', api }));
  const input = { sourceSlug: 'billing', mode: 'bearer' };
  desktop.answer({ tools: [{ name: 'mcp__session__source_credential_prompt', input }] });
  await send(page, 'Read the invoices');
  await answerPermission(page, 'Allow');
  await page.getByLabel('Bearer Token').waitFor();
  await page.keyboard.type('and then a third');
  await page.keyboard.press('Control+u');
  await draft().toBe('And then a third');
  expect(await page.getByLabel('Bearer Token').inputValue()).toBe('');
  for (const key of ['Control+3', 'Tab']) await page.keyboard.press(key);
  await page.keyboard.type('key');
  await button(page, 'Show').click();
  await page.keyboard.type('s');
  expect(await page.getByLabel('Bearer Token').inputValue()).toBe('keys');
});

test("the zoom keys drive the window's own zoom", async () => {
  const { page } = desktop;
  // The canvas, sizes in vh and media queries all go by this width.
  const width = () => page.evaluate(() => innerWidth);
  const whole = await width();
  await page.keyboard.press('Control+=');
  await expect.poll(width).toBe(Math.round(whole / 1.1));
  await page.keyboard.press('Control+0');
  await expect.poll(width).toBe(whole);
});

test('two windows hold one draft', async () => {
  const { page, app } = desktop;
  await page.keyboard.press('Control+Shift+N');
  const second = await app.window(1);
  await draft(second).toBe('And then a third');
  await composer(second).fill('Changed over there');
  await draft().toBe('Changed over there');
});

test('a chat that stands in two panels has one draft', async () => {
  const { page } = desktop;
  await page.locator('[data-session-id]').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Open beside' }).click();
  const [left, right] = [composer(page).first(), composer(page).last()];
  await expect.poll(() => composer(page).count()).toBe(2);
  await left.fill('Written left');
  await right.press('End');
  await page.keyboard.type(' and right');
  for (const field of [left, right]) await expect.poll(() => field.textContent()).toBe('Written left and right');
  await left.fill('');
  await button(page, 'Close').last().click();
  await draft().toBe('');
});

test('who answers one chat in the middle of a text to the one beside it goes on with that text', async () => {
  const { page } = desktop;
  const ask = (input: object) => ({
    tools: [{ name: 'mcp__session__AskUser', input: { question: 'Which?', ...input } }],
  });
  desktop.answer(ask({ options: ['Old', 'Fresh'] }), ask({}), { text: 'Thank you.' });
  await button(page, 'New chat').first().click();
  await page.getByRole('heading', { name: 'New chat', level: 1 }).waitFor();
  await send(page, 'Ask me');
  await button(page, 'Fresh').waitFor();
  await page.locator('[data-session-id]').last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Open beside' }).click();
  await expect.poll(() => composer(page).count()).toBe(2);
  await composer(page).last().click();
  await page.keyboard.type('One');
  await button(page, 'Fresh').click();
  await page.keyboard.type(' two');
  await page.getByRole('textbox', { name: 'Your answer' }).click();
  await page.keyboard.type('That');
  await page.keyboard.press('Enter');
  await page.keyboard.type(' t');
  const [asking, written] = [0, 1].map((index) => page.locator('[data-panel-role=content]').nth(index));
  const closeInfo = [() => page.keyboard.press('Escape'), () => written!.getByRole('log').click()];
  for (const [index, close] of closeInfo.entries()) {
    await button(asking!, 'Chat info').click();
    await page.getByRole('dialog', { name: 'Chat info' }).waitFor();
    await close();
    await page.locator('[data-editor] :focus').waitFor();
    await page.keyboard.type('hr'[index]!);
  }
  await page.keyboard.press('Control+f');
  await page.locator('[type=search]:focus').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.type('ee');
  await page.keyboard.press('Shift+Tab');
  await written!.getByRole('button', { name: /Execute/ }).waitFor();
  await asking!.getByText('Thank you.').waitFor();
  expect(await composer(page).allTextContents()).toEqual([expect.not.stringMatching(/two|three/), 'One two three']);
  await composer(page).last().fill('');
  await button(page, 'Close').last().click();
});

test('who writes in a chat that is deleted elsewhere goes on in a dialog, and no other chat gets the rest', async () => {
  const { page, app } = desktop;
  const other = await app.window(1);
  const chats = await other.evaluate(async () => {
    const workspaceId = (await desktopAPI.getWindowWorkspace())!;
    const made = [];
    for (const name of ['Next', 'Doomed']) made.push((await desktopAPI.createSession(workspaceId, { name })).id);
    return made;
  });
  const row = (index: number) => page.locator(`[data-session-id="${chats[index]}"]`);
  await row(1).click();
  await page.getByRole('button', { name: 'Doomed' }).first().waitFor();
  await composer(page).click();
  await page.keyboard.type('Meant ');
  const deletion = other.evaluate((id) => desktopAPI.deleteSession(id), chats[1]!);
  await page.keyboard.type('for this chat alone', { delay: 20 });
  await deletion;
  const words = page.getByRole('dialog', { name: /“Doomed” was deleted/ }).getByRole('textbox');
  await words.waitFor();
  await page.keyboard.type(' and no other');
  await page.keyboard.press('Enter');
  expect(await words.inputValue()).toBe('Meant for this chat alone and no other\n');
  await button(page, 'Discard').click();
  await draft().toBe('');

  // Nor does the next composer take the focus from another field.
  await row(0).click();
  await page.keyboard.press('Control+f');
  await page.keyboard.type('My');
  await other.evaluate((id) => desktopAPI.deleteSession(id), chats[0]!);
  await row(0).waitFor({ state: 'detached' });
  await page.keyboard.type(' search');
  expect(await page.getByPlaceholder(/Search titles/).inputValue()).toBe('My search');
});
