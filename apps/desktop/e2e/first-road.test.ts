import { existsSync, globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { storedTexts } from '@velto/test-kit/stored-texts';
import { expect, test } from 'vitest';
import { answerPermission, button, composer, said, send, setUpDesktop } from './support/index.ts';

// One person's first day, in order: each step goes on where the one before it ended.
const KEY = 'sk-ant-api03-a-key-that-must-stay-secret';
const desktop = setUpDesktop({ connected: false, internet: true });

function storedSessions(): string {
  const files = globSync(join(desktop.home.configDir, 'workspaces/*/sessions/*/session.jsonl'));
  return files.map((file) => readFileSync(file, 'utf8')).join('');
}

test('the first start asks for a key and leads to a first answer', async () => {
  await button(desktop.page, 'Get started').click();
  await desktop.page.getByRole('button', { name: /^API key/ }).click();
  await desktop.page.getByLabel('API key').fill(KEY);
  await button(desktop.page, 'Connect').click();
  await button(desktop.page, 'Get started').click();

  desktop.answer({ text: '**Hello!** I am ready.' });
  await composer(desktop.page).waitFor();
  await send(desktop.page, 'Good morning');
  await said(desktop.page, 'I am ready.').waitFor();
  expect(await desktop.page.locator('strong', { hasText: 'Hello!' }).count()).toBe(1);
});

test('a change that is denied leaves the file alone, one that is allowed happens', async () => {
  const file = join(desktop.home.path, 'plan.txt');
  const write = {
    text: 'I will write the plan.',
    tools: [{ name: 'Write', input: { file_path: file, content: 'The plan' } }],
  };

  // A new workspace begins in Explore, which changes nothing and so never asks.
  await desktop.page.getByText('Explore', { exact: true }).click();
  await desktop.page.getByRole('menu').getByText('Ask to Edit').click();

  desktop.answer(write, { text: 'Then I leave it.' });
  await send(desktop.page, 'Write the plan');
  await answerPermission(desktop.page, 'Deny');
  await said(desktop.page, 'Then I leave it.').waitFor();
  expect(existsSync(file)).toBe(false);

  desktop.answer(write, { text: 'It is written.' });
  await send(desktop.page, 'Write it after all');
  await answerPermission(desktop.page, 'Allow');
  await said(desktop.page, 'It is written.').waitFor();
  expect(readFileSync(file, 'utf8')).toBe('The plan');
});

test('a second window shows the same answer while it comes, and stops it', async () => {
  await desktop.page.keyboard.press('Control+Shift+N');
  const second = await desktop.app.window(1);
  await said(second, 'It is written.').waitFor();

  // It goes on until it is stopped, however long the windows take.
  desktop.answer({ text: `Counting: ${'one more, '.repeat(2000)}`, pace: 20, stallAfter: 500 });
  await send(desktop.page, 'Count for a long time');
  await said(second, 'Counting: one more').waitFor();
  // A window that comes in the middle also shows how the answer began.
  await second.reload();
  await said(second, 'Counting: one more').waitFor();
  await second.getByRole('button', { name: 'Stop' }).click();
  await desktop.page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  await second.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });

  desktop.answer({ text: 'Right, I stopped.' });
  await send(desktop.page, 'Thank you');
  await said(second, 'Right, I stopped.').waitFor();
});

test('after a restart the windows and the conversation are back and go on', async () => {
  await desktop.restart();
  await desktop.app.window(1);
  await said(desktop.page, 'Right, I stopped.').waitFor();

  desktop.answer({ text: 'Yes, I remember.' });
  await send(desktop.page, 'Do you remember?');
  await said(desktop.page, 'Yes, I remember.').waitFor();
  expect(JSON.stringify(desktop.model.requests.at(-1)?.body.messages)).toContain('Good morning');
});

test('killed in the middle of an answer, nothing finished is lost and the session goes on', async () => {
  desktop.answer(
    { text: 'First I look.', tools: [{ name: 'Glob', input: { pattern: '*.none' } }] },
    { text: 'word '.repeat(5000), pace: 20 },
  );
  await send(desktop.page, 'Look around and tell me everything');
  await said(desktop.page, 'word word word').waitFor();
  await expect.poll(storedSessions).toContain('First I look.');
  await desktop.restart('kill');

  await said(desktop.page, 'Look around and tell me everything').waitFor();
  await said(desktop.page, 'First I look.').waitFor();

  desktop.answer({ text: 'Here I am again.' });
  await send(desktop.page, 'Are you there?');
  await said(desktop.page, 'Here I am again.').waitFor();
});

test('the key and the token stand in no page, address, log or readable file', async () => {
  const { token, pages } = await desktop.page.evaluate(async () => {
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
  expect(desktop.app.output()).not.toContain(KEY);
  expect(storedTexts(desktop.home.configDir).filter((text) => text.includes(KEY))).toEqual([]);
});
