import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { startTestSite } from '@velto/test-kit/web/test-site';
import { describe, expect, onTestFinished, test } from 'vitest';
import { browse, readBrowserGuide, tourOf, writeReceipt } from './support/browsing.ts';
import { answerPermission, button, said, send, setUpDesktop, turnEnded } from './support/index.ts';

describe.each(['anthropic', 'openai'] as const)('on a connection that speaks %s', (protocol) => {
  const desktop = setUpDesktop({ protocol });

  test('an agent works through a site, and the user closes its windows', async () => {
    const { page, home, model } = desktop;
    const site = await startTestSite();
    onTestFinished(site.close);
    desktop.answer(readBrowserGuide(home, protocol), ...tourOf(site.url));
    desktop.answer(browse(`upload <Receipt> ${writeReceipt(home)}; click <Help>`), { text: 'The help is open.' });
    await send(page, 'Go shopping');
    await answerPermission(page, 'Allow');
    await said(page, 'The help is open.').waitFor();
    await turnEnded(page);

    await button(page, 'Help actions').waitFor();
    desktop.answer(browse('snapshot'), browse('click <Thanks>'));
    await desktop.chat('Say thanks', 'I did.');
    const done = ['name Ada', 'size l', 'frame', 'shadow', 'file receipt.txt', 'popup'];
    await expect.poll(() => site.notes).toEqual(expect.arrayContaining(done));
    expect(readFileSync(join(home.path, 'Downloads', 'list.txt'), 'utf8')).toBe('Milk');
    expect(JSON.stringify(model.requests)).toContain('Screenshot captured');

    await button(page, 'Shop actions').click();
    await page.getByRole('menuitem', { name: 'Terminate Browser' }).click();
    await expect.poll(() => page.evaluate(() => desktopAPI.browserPane.list())).toMatchObject([{ title: 'Help' }]);
  });

  // The backend makes no difference to the rest.
  if (protocol !== 'anthropic') return;

  test('the user sees what a page would send, and allows it for good', async () => {
    const { page, home } = desktop;
    const site = await startTestSite();
    onTestFinished(site.close);
    const look = [browse(`navigate ${site.url}/orders`), browse('snapshot')];
    desktop.answer(readBrowserGuide(home), ...look, browse('click <First>'), browse('click <Second>'), {
      text: 'Read.',
    });
    await send(page, 'Read the orders');
    await page.getByText('id: 1').waitFor();
    expect(site.notes).toEqual([]);
    await page.getByText('with other numbers and texts').waitFor();
    await answerPermission(page, 'Always Allow');
    await said(page, 'Read.').waitFor();
    await expect.poll(() => site.notes).toEqual(['shown=1', 'shown=2']);
  });

  test('a new window shows its start page, and the application only its own', async () => {
    const { page } = desktop;
    const id = await page.evaluate(() => desktopAPI.browserPane.create());
    desktop.answer(browse(`focus ${id}; wait text is ready for your Agents 60000`));
    await desktop.chat('Look at the new window', 'I have looked.');
    expect(JSON.stringify(desktop.model.requests)).toContain('Wait succeeded');
    expect(await page.title()).not.toBe('New Tab');
  });
});
