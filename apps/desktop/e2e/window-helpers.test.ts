import { buildSync } from 'esbuild';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { said, send, setUpDesktop, turnEnded } from './support/index.ts';

const desktop = setUpDesktop();

const iconAddress = () => desktop.page.locator('link[rel="icon"]').getAttribute('href');

test('the icon of the window counts unread chats', async () => {
  const { page } = desktop;
  desktop.answer({ text: 'Hello!' });
  await send(page, 'Good morning');
  await said(page, 'Hello!').waitFor();
  await turnEnded(page);
  const id = JSON.stringify(await page.locator('[data-session-id][role="option"]').getAttribute('data-session-id'));
  await page.evaluate(`desktopAPI.sessionCommand(${id}, { type: 'markUnread' })`);
  await expect.poll(iconAddress).toMatch(/^data:image\/png/);
  await page.evaluate(`desktopAPI.sessionCommand(${id}, { type: 'markRead' })`);
  await expect.poll(iconAddress).toMatch(/\.svg$|^data:image\/svg/);
});

test('an answer that comes to a minimised window is unread until the window is back', async () => {
  const { page } = desktop;
  desktop.answer({ text: 'Unseen!' });
  // A browser that tests drive calls every page visible.
  const show = (isShown: boolean) =>
    page.evaluate(`Object.defineProperty(document, 'hidden', { value: ${!isShown}, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'))`);
  await show(false);
  await send(page, 'Are you there?');
  await said(page, 'Unseen!').waitFor();
  await expect.poll(iconAddress).toMatch(/^data:image\/png/);
  await show(true);
  await expect.poll(iconAddress).toMatch(/\.svg$|^data:image\/svg/);
});

test('the arrow keys move through the list of chats, which has one tab stop', async () => {
  const { page } = desktop;
  await page.evaluate(`desktopAPI.getWindowWorkspace().then((id) => desktopAPI.createSession(id, { name: 'Two' }))`);
  await page.reload();
  const rows = page.locator('[data-session-id][role="option"]');
  await rows.nth(1).waitFor();
  await rows.first().press('ArrowDown');
  expect(await rows.evaluateAll((all) => all.map((row) => row.getAttribute('tabindex')))).toEqual(['-1', '0']);
});

// Here, since only a real browser parses markup as an attacker expects.
test('an icon file keeps its drawing and nothing that runs, loads or covers the page', async () => {
  const entry = join(import.meta.dirname, '../src/renderer/lib/icons/svg.ts');
  const [script] = buildSync({ entryPoints: [entry], bundle: true, write: false, globalName: 'svg' }).outputFiles;
  const icon = `<svg width="8" height="9" class="fixed inset-0" onload="x()"><script>x()</script><style>*{}</style>
    <foreignObject><img src="https://a.test"/></foreignObject><image href="https://a.test"/><a href="javascript:x()"></a>
    <rect width="2" stroke="currentColor" fill="url(https://a.test)"
      mask="image-set('https://a.test' 1x)" style="position:fixed"/></svg>`;
  const clean = await desktop.page.evaluate<string>(
    `${script?.text}; svg.sanitizeSvgForInline(${JSON.stringify(icon)})`,
  );
  expect(clean.replaceAll(/>\s+</g, '><')).toBe(
    '<svg viewBox="0 0 8 9" fill="currentColor"><rect width="2" stroke="currentColor"></rect></svg>',
  );
});
