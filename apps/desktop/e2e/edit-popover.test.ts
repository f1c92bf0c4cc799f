import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { button, composer, draftOf, send, setUpDesktop, turnEnded } from './support/index.ts';

const desktop = setUpDesktop();

test('an edit that waits for consent keeps its buttons in view, and is still there after a visit elsewhere and a reload', async () => {
  const { page, home } = desktop;
  const file = join(home.path, 'long.txt');
  const open = (id: string) => page.locator(`[data-page=${id}]`).click();
  await composer(page).waitFor();
  await page.keyboard.press('Control+,');
  await open('preferences');
  await button(page, 'Edit').click();
  desktop.answer({ tools: [{ name: 'Write', input: { file_path: file, content: 'A line\n'.repeat(60) } }] });
  await send(page, 'Make it longer');
  await page.getByText(/more lines below/).waitFor();
  const bottomOf = (element: Element) => element.getBoundingClientRect().bottom;
  const panel = page.getByRole('dialog', { name: 'Notes' });
  await expect
    .poll(async () => (await panel.evaluate(bottomOf)) - (await button(page, 'Allow').evaluate(bottomOf)))
    .toBeGreaterThan(0);

  await page.keyboard.press('Escape');
  await open('app');
  await page.getByRole('switch', { name: 'Notifications' }).waitFor();
  await open('preferences');
  await page.reload();
  await button(page, 'Edit').click();
  await button(page, 'Allow').click();
  await expect.poll(() => existsSync(file)).toBe(true);
  await page.getByText('All fine.').waitFor();
  await turnEnded(page);
});

test('a stopped edit gives back the words of the user alone', async () => {
  const { page } = desktop;
  desktop.answer({ text: 'This takes a while and never ends', stallAfter: 4 });
  await send(page, 'Shorten it');
  await page.getByText('This takes').waitFor();
  await button(page, 'Stop').click();
  await expect.poll(() => draftOf(page)).toBe('Shorten it');
  await turnEnded(page);
});

test('what was written to an edit at work is carried out after a quit', async () => {
  desktop.answer({ text: 'One moment, I am reading it all', stallAfter: 4 }, { text: 'It has a title.' });
  await send(desktop.page, 'Make it clearer');
  await desktop.page.getByText('One moment').waitFor();
  await send(desktop.page, 'Add a title');
  await desktop.page.getByText('Add a title').waitFor();
  await desktop.restart();
  const { page } = desktop;
  await button(page, 'Edit').click();
  await page.getByText('It has a title.').waitFor();
  await turnEnded(page);
});

test('an edit that asks a question is still there after it was closed', async () => {
  const { page } = desktop;
  const input = { question: 'How short?', options: ['Half', 'A line'] };
  desktop.answer({ tools: [{ name: 'mcp__session__AskUser', input }] });
  await send(page, 'Ask me');
  await page.getByRole('region', { name: 'Question' }).waitFor();
  await turnEnded(page);
  await page.keyboard.press('Escape');
  await page.getByRole('dialog', { name: 'Notes' }).waitFor({ state: 'hidden' });
  await page.reload();
  await button(page, 'Edit').click();
  await page.getByRole('region', { name: 'Question' }).waitFor();
});

test('words for one edit wait where they were written, and are not offered for another', async () => {
  const { page } = desktop;
  const edit = async (id: string) => {
    await page.keyboard.press('Escape');
    await page.locator(`[data-page=${id}]`).click();
    await button(page, 'Edit').click();
    return draftOf(page);
  };
  expect(await edit('permissions')).toBe('');
  await composer(page).fill('Allow curl');
  expect(await edit('preferences')).not.toContain('curl');
  expect(await edit('permissions')).toBe('Allow curl');
  await page.keyboard.press('Enter');
  await page.getByText('All fine.').waitFor();
  await turnEnded(page);
  await composer(page).fill('And wget');
  expect(await edit('permissions')).toBe('And wget');
  expect(await page.getByText('All fine.').count()).toBe(0);
});

test('who presses "Sign in" is asked for the key in its own form, and has to write nothing to an agent', async () => {
  const { page } = desktop;
  const [workspace] = await page.evaluate<{ rootPath: string }[]>('desktopAPI.getWorkspaces()');
  const folder = join(workspace!.rootPath, 'sources/billing');
  const names = { id: 'billing', slug: 'billing', name: 'Billing', provider: 'billing' };
  const api = { baseUrl: 'https://billing.example/', authType: 'bearer' };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ ...names, enabled: true, type: 'api', api }));
  await page.keyboard.press('Escape');
  await button(page, 'Connectors').click();
  await page.getByRole('option', { name: 'Billing' }).click();
  const input = { sourceSlug: 'billing', mode: 'bearer' };
  const asksForKey = { tools: [{ name: 'mcp__session__source_credential_prompt', input }] };
  const giveKey = async () => {
    await page.getByText('You will be asked to sign in to Billing.').waitFor();
    await button(page, 'Allow').click();
    await page.getByLabel('Bearer Token').fill('a-key');
    await button(page, 'Save').click();
  };
  desktop.answer(asksForKey, asksForKey, { text: 'Refused again.' }, asksForKey);
  await button(page, 'Sign in').click();
  await giveKey();
  // With the first key it counts as signed in, and yet there is more to answer.
  await giveKey();
  await page.getByText('Refused again.').waitFor();
  await turnEnded(page);
  await page.keyboard.press('Escape');
  await button(page, 'Update credentials').click();
  await giveKey();
});
