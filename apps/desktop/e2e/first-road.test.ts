import { existsSync, readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { startApplication, type TestApplication } from '@velto/test-kit/application';
import { startFakeAnthropic } from '@velto/test-kit/fake-anthropic-server';
import type { FakeModelServer } from '@velto/test-kit/fake-model-server';
import type { ScriptedTurn } from '@velto/test-kit/scripted-turn';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';

// One person's first day, in order: each step goes on where the one before it ended.
const KEY = 'sk-ant-api03-a-key-that-must-stay-secret';
const answers: ScriptedTurn[] = [];
let home: TestHome;
let model: FakeModelServer;
let app: TestApplication;
let page: Page;

beforeAll(async () => {
  home = makeTestHome();
  // Titles are asked for without any tool, at any moment; they must not take an answer away.
  model = await startFakeAnthropic(({ body }) => {
    if (!(body.tools as unknown[] | undefined)?.length) return { text: 'A title' };
    return answers.shift() ?? { text: 'All fine.' };
  });
  app = await startApplication(home);
  page = await app.window();
});

afterEach(async ({ task }) => {
  if (task.result?.state !== 'fail') return;
  const folder = join(import.meta.dirname, '../../../.cache/e2e');
  const names = app.windows().map((_, index) => join(folder, `${task.name.replaceAll(/\W+/g, '-')}-${index + 1}.png`));
  await Promise.all(app.windows().map((window, index) => window.screenshot({ path: names[index] })));
  console.log(`What the windows showed: ${names.join(' ')}`);
});

afterAll(async () => {
  await app?.quit();
  await model?.close();
  home?.dispose();
});

/** The running browser deletes some of its files at any moment. */
function readIfThere(path: string): Buffer {
  try {
    return readFileSync(path);
  } catch {
    return Buffer.alloc(0);
  }
}

const composer = (window: Page) => window.getByRole('textbox', { name: 'Message' });
const said = (window: Page, text: string) => window.getByRole('main').getByText(text).last();

async function send(window: Page, text: string) {
  await composer(window).fill(text);
  await composer(window).press('Enter');
}

async function answerPermission(window: Page, button: 'Allow' | 'Deny') {
  await window.getByRole('button', { name: button, exact: true }).click();
}

test('the first start asks for a key and leads to a first answer', async () => {
  await page.getByLabel('API key').fill(KEY);
  await page.getByRole('button', { name: 'Use another endpoint' }).click();
  await page.getByLabel('Base URL').fill(model.url);
  await page.getByRole('button', { name: 'Connect' }).click();

  answers.push({ text: '**Hello!** I am ready.' });
  await composer(page).waitFor();
  await send(page, 'Good morning');
  await said(page, 'I am ready.').waitFor();
  expect(await page.locator('strong', { hasText: 'Hello!' }).count()).toBe(1);
});

test('a change that is denied leaves the file alone, one that is allowed happens', async () => {
  const file = join(home.path, 'plan.txt');
  const write = {
    text: 'I will write the plan.',
    tools: [{ name: 'Write', input: { file_path: file, content: 'The plan' } }],
  };

  answers.push(write, { text: 'Then I leave it.' });
  await send(page, 'Write the plan');
  await answerPermission(page, 'Deny');
  await said(page, 'Then I leave it.').waitFor();
  expect(existsSync(file)).toBe(false);

  answers.push(write, { text: 'It is written.' });
  await send(page, 'Write it after all');
  await answerPermission(page, 'Allow');
  await said(page, 'It is written.').waitFor();
  expect(readFileSync(file, 'utf8')).toBe('The plan');
});

test('a second window shows the same answer while it comes, and stops it', async () => {
  await page.keyboard.press('Control+Shift+N');
  const second = await app.window(1);
  await said(second, 'It is written.').waitFor();

  answers.push({ text: `Counting: ${'one more, '.repeat(2000)}`, pace: 20 });
  await send(page, 'Count for a long time');
  await said(second, 'Counting: one more').waitFor();
  // A window that comes in the middle also shows how the answer began.
  await second.reload();
  await said(second, 'Counting: one more').waitFor();
  await second.getByRole('button', { name: 'Stop' }).click();
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  await second.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });

  answers.push({ text: 'Right, I stopped.' });
  await send(page, 'Thank you');
  await said(second, 'Right, I stopped.').waitFor();
});

test('after a restart the windows and the conversation are back and go on', async () => {
  await app.quit();
  app = await startApplication(home);
  page = await app.window();
  await app.window(1);
  await said(page, 'Right, I stopped.').waitFor();

  answers.push({ text: 'Yes, I remember.' });
  await send(page, 'Do you remember?');
  await said(page, 'Yes, I remember.').waitFor();
  expect(JSON.stringify(model.requests.at(-1)?.body.messages)).toContain('Good morning');
});

test('killed in the middle of an answer, nothing finished is lost and the session goes on', async () => {
  answers.push(
    { text: 'First I look.', tools: [{ name: 'Glob', input: { pattern: '*.none' } }] },
    { text: 'word '.repeat(5000), pace: 20 },
  );
  await send(page, 'Look around and tell me everything');
  await said(page, 'word word word').waitFor();
  await page.waitForTimeout(1000);
  await app.kill();

  app = await startApplication(home);
  page = await app.window();
  await said(page, 'Look around and tell me everything').waitFor();
  await said(page, 'First I look.').waitFor();

  answers.push({ text: 'Here I am again.' });
  await send(page, 'Are you there?');
  await said(page, 'Here I am again.').waitFor();
});

test('the key and the token stand in no page, address, log or readable file', async () => {
  const { token, pages } = await page.evaluate(async () => {
    const addresses = performance.getEntriesByType('resource').map((entry) => entry.name);
    const texts = await Promise.all(
      addresses
        .filter((url) => url.startsWith(location.origin))
        .map((url) => fetch(url).then((answer) => answer.text())),
    );
    return {
      token: Object.keys(window).filter((name) => /token/i.test(name)),
      pages: [location.href, ...addresses, ...texts].join('\n'),
    };
  });
  expect(token).toEqual([]);
  expect(pages).not.toContain(KEY);
  expect(app.output()).not.toContain(KEY);
  const files = readdirSync(home.configDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const leaks = files
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => readIfThere(path).includes(KEY));
  expect(leaks).toEqual([]);
});
