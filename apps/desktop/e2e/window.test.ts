import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startApplication, type TestApplication } from '@velto/test-kit/application';
import { startFakeAnthropic } from '@velto/test-kit/fake-anthropic-server';
import type { FakeModelServer } from '@velto/test-kit/fake-model-server';
import { seedConnection } from '@velto/test-kit/server-process';
import type { ScriptedTurn } from '@velto/test-kit/scripted-turn';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';

const answers: ScriptedTurn[] = [];
let home: TestHome;
let model: FakeModelServer;
let app: TestApplication;
let page: Page;

beforeAll(async () => {
  home = makeTestHome();
  model = await startFakeAnthropic(({ body }) => {
    if (!(body.tools as unknown[] | undefined)?.length) return { text: 'A title' };
    return answers.shift() ?? { text: 'All fine.' };
  });
  await seedConnection(home, model.url);
  writeFileSync(join(home.configDir, 'preferences.json'), '{ "name": "Ada", ');
  app = await startApplication(home);
  page = await app.window();
});

afterAll(async () => {
  await app?.quit();
  await model?.close();
  home?.dispose();
});

const color = (window: Page, name: string) =>
  window.evaluate((property) => getComputedStyle(document.documentElement).getPropertyValue(property), name);

test('tells of a settings file that was damaged, and where its text is', async () => {
  const notice = page.getByText('preferences.json could not be read and was replaced');
  await notice.waitFor();
  await page.getByText(/preferences\.json\.unreadable-\d+/).waitFor();
  await page.getByRole('button', { name: 'Close', includeHidden: true }).click();
  await notice.waitFor({ state: 'detached' });
  await page.reload();
  await page.getByRole('textbox', { name: 'Message' }).waitFor();
  expect(await notice.count()).toBe(0);
});

test('a theme is chosen with a look at it first, and stands from the first paint on', async () => {
  const before = await color(page, '--background');
  await page.getByRole('button', { name: 'Velto menu' }).click();
  await page.getByRole('menuitem', { name: 'Appearance' }).click();
  await page.getByRole('menuitem', { name: 'Theme' }).click();
  await page.getByRole('menuitemradio', { name: 'Dracula' }).hover();
  await expect.poll(() => color(page, '--background')).toBe('#1b1c25');
  await page.keyboard.press('Escape');
  await expect.poll(() => color(page, '--background')).toBe(before);

  // By hand in the file, as well as in the menu.
  writeFileSync(join(home.configDir, 'theme.json'), '{ "accent": "#ff0000" }');
  await expect.poll(() => color(page, '--accent')).toBe('#ff0000');

  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Velto menu' }).click();
  await page.getByRole('menuitem', { name: 'Appearance' }).click();
  await page.getByRole('menuitem', { name: 'Theme' }).click();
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
  await page.getByRole('textbox', { name: 'Message' }).waitFor();
  const seen = await page.evaluate(() => [...(globalThis as unknown as { seen: Set<string> }).seen]);
  expect(seen).toEqual(['#1b1c25']);
});

test('who is asked about a file sees its new text and the end of the chat, and goes on typing after the answer', async () => {
  const composer = page.getByRole('textbox', { name: 'Message' });
  answers.push(
    { text: 'A long answer.\n\n'.repeat(60) },
    {
      text: 'I will write it.',
      tools: [{ name: 'Write', input: { file_path: join(home.path, 'plan.txt'), content: 'Buy bread\n'.repeat(40) } }],
    },
    { text: 'It is written.' },
  );
  await composer.fill('Tell me all');
  await composer.press('Enter');
  // A message that comes earlier joins the running turn, which then has only one answer.
  await page.getByText('A long answer.').last().waitFor();
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  await composer.fill('Write the list');
  await composer.press('Enter');
  await page.getByText('Buy bread').first().waitFor();
  const isAtEnd = () =>
    page
      .getByRole('log')
      .evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight < 2);
  await expect.poll(isAtEnd).toBe(true);
  await page.getByRole('button', { name: 'Allow', exact: true }).press('Enter');
  await page.getByText('It is written.').waitFor();
  await page.keyboard.type('Thanks');
  expect(await composer.inputValue()).toBe('Thanks');
});
