import { seedUsedHome } from '@velto/test-kit/used-home';
import { expect, test } from 'vitest';
import { button, composer, said, send, setUpDesktop, turnEnded } from './support/index.ts';

const PATIENCE = { timeout: 20_000 };
const desktop = setUpDesktop({ prepare: (home) => void seedUsedHome(home, { chats: 0, longChats: [400] }) });

const painted = (name: string) =>
  desktop.page.evaluate(`[...(CSS.highlights.get('${name}') ?? [])].map(String)`) as Promise<string[]>;

test('a search reaches a match far above what was drawn and loaded first', async () => {
  const { page } = desktop;
  await said(page, '(answer 100)').waitFor();
  await page.keyboard.press('ControlOrMeta+f');
  await page.getByRole('searchbox').fill('(answer 7');
  await said(page, '11 / 11').waitFor();
  await button(page, 'Next match').click();
  await said(page, '1 / 11').waitFor();
  const isInView = (element: Element) =>
    Math.abs(element.getBoundingClientRect().top - innerHeight / 2) < innerHeight / 2;
  await expect.poll(() => said(page, '(answer 7)').evaluate(isInView), PATIENCE).toBe(true);
  await expect.poll(() => painted('search-passive'), PATIENCE).toHaveLength(11);
  await page.getByRole('searchbox').press('Escape');
  await expect.poll(() => painted('search-active'), PATIENCE).toEqual([]);
});

test('a note on a passage goes out with the next message, once', async () => {
  const { page, model } = desktop;
  await page.keyboard.press('ControlOrMeta+n');
  await page.getByText('(answer', { exact: false }).first().waitFor({ state: 'detached' });
  await desktop.chat('Explain', 'The cache is cold.');
  await said(page, 'The cache is cold.').click({ clickCount: 3, position: { x: 5, y: 10 } });
  await button(page, 'Follow up').waitFor();
  await button(page, 'Follow up').click();
  await page.getByRole('textbox', { name: 'Your note' }).fill('Why cold?');
  await page.getByRole('textbox', { name: 'Your note' }).press('Enter');
  await expect.poll(() => painted('annotation-note'), PATIENCE).toEqual(['The cache is cold.']);
  const chip = page.getByRole('button', { name: 'Why cold?' });
  await chip.waitFor();
  await desktop.chat('And?', 'It was just started.');
  expect(JSON.stringify(model.requests.map(({ body }) => body.messages))).toContain(
    '> [#1] The cache is cold.\\n→ Why cold?',
  );
  await chip.waitFor({ state: 'detached' });
});

test('a long table stays one table', async () => {
  const { page } = desktop;
  const rows = Array.from({ length: 45 }, (_, row) => `| row ${row} | **${row}** |\n`).join('');
  desktop.answer({ text: `| Name | Count |\n|---|--:|\n${rows}\nCounted.`, pieceSize: 200 });
  await send(page, 'Count');
  await said(page, 'Counted.').waitFor();
  await turnEnded(page);
  expect(await page.getByRole('table').getByRole('row').count()).toBe(46);
});

test('a branch opens beside its chat, without what came later', async () => {
  const { page } = desktop;
  await button(page, 'Branch from here').first().click();
  await composer(page).nth(1).waitFor();
  const branch = page.getByRole('log').nth(1);
  await branch.getByText('The cache is cold.').waitFor();
  expect(await branch.getByText('Counted.').count()).toBe(0);
});
