import { seedUsedHome, type UsedHome } from '@velto/test-kit/used-home';
import { expect, test } from 'vitest';
import { button, composer, setUpDesktop } from './support/index.ts';

let used: UsedHome;
const desktop = setUpDesktop({ prepare: (home) => void (used = seedUsedHome(home, { chats: 1, longChats: [120] })) });

const go = (route: string) =>
  desktop.page.evaluate((detail) => dispatchEvent(new CustomEvent('velto-agent-navigate', { detail })), { route });
const conversation = () => desktop.page.getByRole('log');
const shortcuts = () => desktop.page.locator('[data-panel-role=content] [data-slot=scroll-area][tabindex="0"]');
const distanceFromEnd = () =>
  conversation().evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight);

test('Back and Forward find a chat and a page where they were left; opened anew, a chat shows its end', async () => {
  const { page } = desktop;
  const chat = `allSessions/session/${used.longChatIds[0]}`;
  await composer(page).waitFor();
  await go(chat);
  const turns = page.locator('[data-turn-key]');
  await expect.poll(() => turns.count()).toBeGreaterThanOrEqual(20);
  const turn = page.locator(`[data-turn-key="${await turns.nth(8).getAttribute('data-turn-key')}"]`);
  const distanceFromTop = () =>
    turn.evaluate((element) => {
      const view = element.closest('[role=log]')!;
      return Math.abs(element.getBoundingClientRect().top - view.getBoundingClientRect().top);
    });
  await expect
    .poll(async () => {
      await turn.evaluate((element) => element.scrollIntoView({ block: 'start' }));
      await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
      return distanceFromTop();
    })
    .toBeLessThan(60);

  await go('settings/shortcuts');
  await shortcuts().evaluate((element) => void (element.scrollTop = 200));
  await button(page, 'Back').click();
  await expect.poll(distanceFromTop).toBeLessThan(60);
  await button(page, 'Forward').click();
  await expect.poll(() => shortcuts().evaluate(({ scrollTop }) => scrollTop)).toBe(200);

  await go(chat);
  await turns.first().waitFor();
  await expect.poll(distanceFromEnd).toBeLessThan(20);
});
