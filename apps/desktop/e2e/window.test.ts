import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { chooseFromMenu, composer, draftOf, send, setUpDesktop, turnEnded } from './support/index.ts';

const desktop = setUpDesktop({
  prepare: (home) => writeFileSync(join(home.configDir, 'preferences.json'), '{ "name": "Ada", '),
});

const color = (window: Page, name: string) =>
  window.evaluate((property) => getComputedStyle(document.documentElement).getPropertyValue(property), name);

test('tells of a settings file that was damaged, and where its text is', async () => {
  const { page } = desktop;
  const notice = page.getByText('preferences.json could not be read and was replaced');
  await notice.waitFor();
  await page.getByText(/preferences\.json\.unreadable-\d+/).waitFor();
  await page.getByRole('button', { name: 'Close', includeHidden: true }).click();
  await notice.waitFor({ state: 'detached' });
  await page.reload();
  await composer(page).waitFor();
  expect(await notice.count()).toBe(0);
});

test('a theme is chosen with a look at it first, and stands from the first paint on', async () => {
  const { page } = desktop;
  const before = await color(page, '--background');
  await chooseFromMenu(page, 'Appearance', 'Theme');
  await page.getByRole('menuitemradio', { name: 'Dracula' }).hover();
  await expect.poll(() => color(page, '--background')).toBe('#1b1c25');
  await page.keyboard.press('Escape');
  await expect.poll(() => color(page, '--background')).toBe(before);

  // By hand in the file, as well as in the menu.
  writeFileSync(join(desktop.home.configDir, 'theme.json'), '{ "accent": "#ff0000" }');
  await expect.poll(() => color(page, '--accent')).toBe('#ff0000');

  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await chooseFromMenu(page, 'Appearance', 'Theme');
  await page.getByRole('menuitemradio', { name: 'Dracula' }).click();
  await expect.poll(() => color(page, '--background')).toBe('#1b1c25');
  await page.addInitScript(() => {
    const seen = new Set<string>();
    Object.assign(globalThis, { seen });
    const look = () => {
      seen.add(getComputedStyle(document.documentElement).getPropertyValue('--background'));
      requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  });
  await page.reload();
  await composer(page).waitFor();
  const seen = await page.evaluate(() => [...(globalThis as unknown as { seen: Set<string> }).seen]);
  expect(seen).toEqual(['#1b1c25']);
});

test('who is asked about a file sees its new text and the end of the chat, and goes on typing after the answer', async () => {
  const { page } = desktop;
  desktop.answer(
    { text: 'A long answer.\n\n'.repeat(60) },
    {
      text: 'I will write it.',
      tools: [
        { name: 'Write', input: { file_path: join(desktop.home.path, 'plan.txt'), content: 'Buy bread\n'.repeat(40) } },
      ],
    },
    { text: 'It is written.' },
  );
  await send(page, 'Tell me all');
  await page.getByText('A long answer.').last().waitFor();
  await turnEnded(page);
  await send(page, 'Write the list');
  await page.getByText('Buy bread').first().waitFor();
  const isAtEnd = () =>
    page
      .getByRole('log')
      .evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight < 2);
  await expect.poll(isAtEnd).toBe(true);
  await page.getByRole('button', { name: 'Allow', exact: true }).press('Enter');
  await page.getByText('It is written.').waitFor();
  await page.keyboard.type('Thanks');
  expect(await draftOf(page)).toBe('Thanks');
});

test('a window that starts while a chat waits for a permission marks it, without opening it', async () => {
  const { page } = desktop;
  const mark = page.getByRole('option', { name: 'Waiting' }).getByLabel('Permission required');
  desktop.answer({ tools: [{ name: 'Bash', input: { command: 'touch made' } }] });
  await page.evaluate(async () => {
    const [workspace] = await desktopAPI.getWorkspaces();
    const { id } = await desktopAPI.createSession(workspace!.id, { name: 'Waiting', permissionMode: 'ask' });
    const asked = new Promise((resolve) =>
      desktopAPI.onSessionEvent(({ type }) => type === 'permission_request' && resolve(type)),
    );
    await desktopAPI.sendMessage(id, 'Make a file');
    await asked;
  });
  await page.reload();
  await mark.waitFor();
});
