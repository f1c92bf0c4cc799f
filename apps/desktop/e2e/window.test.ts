import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buildSync } from 'esbuild';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { chooseFromMenu, composer, draftOf, said, send, setUpDesktop, turnEnded } from './support/index.ts';

const desktop = setUpDesktop({
  prepare: (home) => writeFileSync(join(home.configDir, 'preferences.json'), '{ "name": "Ada", '),
});

const color = (window: Page, name: string) =>
  window.evaluate((property) => getComputedStyle(document.documentElement).getPropertyValue(property), name);
const iconAddress = () => desktop.page.locator('link[rel="icon"]').getAttribute('href');
const connector = (window: Page, name: string) => window.getByRole('switch', { name });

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
  const watch = await page.addInitScript(() => {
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
  await watch.dispose();
  const seen = await page.evaluate(() => [...(globalThis as unknown as { seen: Set<string> }).seen]);
  expect(seen).toEqual(['#1b1c25']);
});

test('a window follows what another one does to the workspaces, and drops nothing of it', async () => {
  const { page, home } = desktop;
  await chooseFromMenu(page, 'New Window');
  const other = await desktop.app.window(1);
  await composer(other).waitFor();
  const { id, added } = await page.evaluate(
    async (folder) => {
      const [workspace] = await desktopAPI.getWorkspaces();
      for (const name of ['Shop', 'Post']) {
        const mcp = { transport: 'http', url: 'https://mcp.example' } as const;
        await desktopAPI.createSource(workspace!.id, { name, provider: name, type: 'mcp', enabled: false, mcp });
      }
      return { id: workspace!.id, added: (await desktopAPI.createWorkspace(folder, 'Added')).id };
    },
    join(home.path, 'added'),
  );

  for (const window of [page, other]) {
    await window.goto(new URL(`?workspaceId=${id}&route=settings/workspace`, window.url()).href);
    await connector(window, 'Shop').waitFor();
  }
  await connector(page, 'Shop').click();
  await expect.poll(() => connector(other, 'Shop').isChecked()).toBe(true);
  await connector(other, 'Post').click();
  await expect.poll(() => connector(page, 'Post').isChecked()).toBe(true);
  expect(await connector(page, 'Shop').isChecked()).toBe(true);
  await Promise.all([connector(page, 'Shop').click(), connector(other, 'Post').click()]);
  const kept = () => page.evaluate(async (own) => (await desktopAPI.getWorkspaceSettings(own))?.enabledSourceSlugs, id);
  await expect.poll(kept).toEqual([]);

  await page.evaluate((renamed) => desktopAPI.updateWorkspaceSetting(renamed, 'name', 'Renamed'), added);
  await other.getByRole('button', { name: /^Switch workspace/ }).click();
  await other.getByRole('menuitem', { name: 'Renamed' }).waitFor();
  await other.getByRole('menuitem', { name: 'Renamed' }).click();
  await expect.poll(() => other.url()).toContain(added);
  await composer(other).waitFor();
  await page.evaluate((removed) => desktopAPI.removeWorkspace(removed), added);
  await expect.poll(() => other.url()).toContain(`workspaceId=${id}`);
});
