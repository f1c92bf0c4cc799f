import { join } from 'node:path';
import type { Workspace } from '@velto/shared/config/types';
import { seedConnection, startTestServer, type TestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { chooseFromMenu, composer, type Desktop, draftOf, setUpDesktop } from './support/index.ts';

/** A second machine, whose server answers with the same fake model. */
const far = makeTestHome();
let server: TestServer;
afterAll(async () => {
  await server.stop();
  far.dispose();
});

async function startFar(desktop: Desktop): Promise<TestServer> {
  await seedConnection(far, desktop.model.url);
  server ??= await startTestServer(far);
  return server;
}

/** What acts on the window is the same wherever its workspace is. */
async function workInWindow(desktop: Desktop): Promise<void> {
  const { page, app } = desktop;
  await desktop.chat('Hello', 'Good day.');
  const width = () => page.evaluate(() => innerWidth);
  const whole = await width();
  await chooseFromMenu(page, 'View', 'Zoom In');
  await expect.poll(width).toBeLessThan(whole);
  await page.keyboard.press('Control+0');
  await expect.poll(width).toBe(whole);

  await composer(page).fill('Carried over');
  await chooseFromMenu(page, 'Edit', 'Select All');
  await chooseFromMenu(page, 'Edit', 'Cut');
  await expect.poll(() => draftOf(page)).toBe('');
  await chooseFromMenu(page, 'Edit', 'Paste');
  await expect.poll(() => draftOf(page)).toBe('Carried over');

  await page.keyboard.press('Control+,');
  const settings = page.getByRole('heading', { name: 'General' });
  await settings.waitFor();
  await page.keyboard.press('Control+w');
  await settings.waitFor({ state: 'detached' });
  await chooseFromMenu(page, 'New Window');
  const second = await app.window(1);
  await composer(second).waitFor();
  await chooseFromMenu(second, 'Close Window');
  await expect.poll(() => app.windows()).toEqual([page]);

  await chooseFromMenu(page, 'Quit');
  await expect.poll(() => app.windows()).toEqual([]);
}

describe('A window works', () => {
  describe('with its own server', () => {
    const desktop = setUpDesktop();
    test('and quits', () => workInWindow(desktop));
  });

  describe('with a workspace on another machine', () => {
    const desktop = setUpDesktop();
    beforeAll(async () => {
      const { url, token, connect } = await startFar(desktop);
      const client = await connect();
      const [theirs] = (await client.invoke('workspaces:get')) as Workspace[];
      client.destroy();
      const { page, home } = desktop;
      const { id } = await page.evaluate(
        ([folder, remoteServer]) => desktopAPI.createWorkspace(folder, 'Far', remoteServer),
        [join(home.path, 'far'), { url, token, remoteWorkspaceId: theirs!.id }] as const,
      );
      await page.goto(new URL(`?workspaceId=${id}`, page.url()).href);
    });
    test('and quits', () => workInWindow(desktop));
  });

  describe('as the client of a named server alone', () => {
    const env: Record<string, string> = {};
    const desktop = setUpDesktop({
      env,
      connected: false,
      async prepare() {
        const { url, token } = await startFar(desktop);
        Object.assign(env, { VELTO_SERVER_URL: url, VELTO_SERVER_TOKEN: token });
      },
    });
    test('and quits', async () => {
      await desktop.page.getByRole('button', { name: /^My Workspace/ }).click();
      await workInWindow(desktop);
      await desktop.restart();
      await composer(desktop.page).waitFor();
    });
  });
});
