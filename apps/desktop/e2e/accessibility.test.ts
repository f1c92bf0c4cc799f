import { findBarriers } from '@velto/test-kit/accessibility';
import { seedUsedHome } from '@velto/test-kit/used-home';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { button, composer, setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop({ prepare: (home) => void seedUsedHome(home, { chats: 3, longChats: [] }) });

const open = (route: string) =>
  desktop.page.evaluate((detail) => dispatchEvent(new CustomEvent('velto-agent-navigate', { detail })), { route });

/** Only the colours differ in the dark. */
const LOOKS = [['light'], ['dark', ['color-contrast']]] as const;

async function expectNoBarriers(): Promise<void> {
  const { page } = desktop;
  for (const [colorScheme, rules] of LOOKS) {
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
    await page.locator(`html.${colorScheme}`).waitFor();
    // Asked again, since something may have been half drawn.
    await expect.poll(() => findBarriers(page, rules), { message: colorScheme, timeout: 40_000 }).toEqual([]);
  }
}

test('a chat, and the list with a label in it', async () => {
  const { page } = desktop;
  await composer(page).waitFor();
  await page.evaluate(async () => {
    const [chat] = await desktopAPI.getSessions();
    const api = { baseUrl: 'http://127.0.0.1:1/', authType: 'none' } as const;
    await desktopAPI.createSource(chat!.workspaceId, { name: 'Docs', provider: 'docs', type: 'api', api });
    const { id } = await desktopAPI.createLabel(chat!.workspaceId, { name: 'Garden' });
    await desktopAPI.sessionCommand(chat!.id, { type: 'setLabels', labels: [id] });
  });
  await page.getByRole('option').getByText('Garden').waitFor();
  await page.locator('.code-token').first().waitFor();
  await expectNoBarriers();
});

test('each stop on the way from the list through the conversation has a name', async () => {
  const { page } = desktop;
  await page.getByRole('option').first().focus();
  const stops: string[] = [];
  for (let count = 0; count < 8; count++) {
    await page.keyboard.press('Tab');
    stops.push(await page.locator(':focus').ariaSnapshot());
  }
  expect(stops[0]).toMatch(/^- log "Conversation"/);
  expect(stops.filter((stop) => !/\w "|: /.test(stop))).toEqual([]);
});

test.each<[route: string, lastDrawn: (page: Page) => Locator]>([
  ['settings/app', (page) => page.getByRole('switch', { name: 'Notifications' })],
  ['settings/shortcuts', (page) => page.locator('[data-panel-role=content] kbd')],
  ['sources/catalog', (page) => button(page, 'Add GitHub')],
  ['sources/source/docs', (page) => page.getByText('127.0.0.1:1')],
  ['board', (page) => page.getByRole('article')],
])('%s', async (route, lastDrawn) => {
  await open(route);
  await lastDrawn(desktop.page).first().waitFor();
  await expectNoBarriers();
});

test('the form of a task', async () => {
  await open('board');
  await button(desktop.page, 'Plan a task').click();
  await button(desktop.page, 'Generate plan').waitFor();
  await expectNoBarriers();
});

test('the set-up', async () => {
  const { page } = desktop;
  await page.evaluate(async () => {
    for (const { slug } of await desktopAPI.listLlmConnectionsWithStatus()) await desktopAPI.deleteLlmConnection(slug);
  });
  await page.reload();
  await page.getByRole('heading', { name: /^Welcome/ }).waitFor();
  await expectNoBarriers();
});
