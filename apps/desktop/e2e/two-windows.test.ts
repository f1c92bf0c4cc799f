import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { chooseFromMenu, composer, setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop();

const connector = (window: Page, name: string) => window.getByRole('switch', { name });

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
