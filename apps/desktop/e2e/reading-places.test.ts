/*
 * Checks that scroll positions survive moving about in the app. Both tests open a route by an
 * event on the window, scroll, go elsewhere and come back with the Back button, then compare the
 * position with the one they left. A chat is measured by one of its turns and a list by its scroll
 * offset. Small differences are allowed where rows or turns may still change height.
 */
import { seedUsedHome, type UsedHome } from '@velto/test-kit/used-home';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { button, composer, setUpDesktop } from './support/index.ts';

/**
 * Filled while the home is prepared, so the ids can be read only inside the tests.
 */
let used: UsedHome;
const desktop = setUpDesktop({ prepare: (home) => void (used = seedUsedHome(home, { chats: 60, longChats: [120] })) });

const go = (route: string) =>
  desktop.page.evaluate((detail) => dispatchEvent(new CustomEvent('velto-agent-navigate', { detail })), { route });
const conversation = () => desktop.page.getByRole('log');
const shortcuts = () => desktop.page.locator('[data-panel-role=content] [data-slot=scroll-area][tabindex="0"]');
const distanceFromEnd = () =>
  conversation().evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight);

/** A place is noted when the browser tells of it, which is with the next frame. */
async function scrollTo(viewport: Locator, top: number) {
  // The browser cuts an offset down to what the content allows, so the poll tries again until the
  // content is tall enough for the wanted one.
  const scroll = (element: Element, to: number) => {
    element.scrollTop = to;
    return new Promise((done) => requestAnimationFrame(() => done(element.scrollTop)));
  };
  await expect.poll(() => viewport.evaluate(scroll, top)).toBe(top);
}

test('Back and Forward find a chat and a page where they were left; opened anew, a chat shows its end', async () => {
  const { page } = desktop;
  const chat = `allSessions/session/${used.longChatIds[0]}`;
  await composer(page).waitFor();
  await go(chat);
  const turns = page.locator('[data-turn-key]');
  await expect.poll(() => turns.count()).toBeGreaterThanOrEqual(20);
  // Held by its key and not by its index, because turns drawn above it later would shift the
  // index.
  const turn = page.locator(`[data-turn-key="${await turns.nth(8).getAttribute('data-turn-key')}"]`);
  const distanceFromTop = () =>
    turn.evaluate((element) => {
      const view = element.closest('[role=log]')!;
      return Math.abs(element.getBoundingClientRect().top - view.getBoundingClientRect().top);
    });
  // Scrolls again on each try, since turns that get their real height can push the chosen one
  // away.
  await expect
    .poll(async () => {
      await turn.evaluate((element) => element.scrollIntoView({ block: 'start' }));
      await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
      return distanceFromTop();
    })
    .toBeLessThan(60);

  await go('settings/shortcuts');
  await scrollTo(shortcuts(), 200);
  await button(page, 'Back').click();
  await expect.poll(distanceFromTop).toBeLessThan(60);
  await button(page, 'Forward').click();
  await expect.poll(() => shortcuts().evaluate(({ scrollTop }) => scrollTop)).toBe(200);

  // A fresh visit, unlike Back, does not restore the place.
  await go(chat);
  await turns.first().waitFor();
  await expect.poll(distanceFromEnd).toBeLessThan(20);
});

test('Back finds a list where it was left, also after another view of it', async () => {
  const { page } = desktop;
  const list = page.locator('[data-slot=entity-list]').first();
  for (const [elsewhere, top] of [
    ['settings/shortcuts', 900],
    ['state/done', 1500],
  ] as const) {
    await go(`allSessions/session/${used.chatIds[0]}`);
    await scrollTo(list, top);
    await go(elsewhere);
    // The last part of the route, such as "done", tells that the other view is open before Back is
    // pressed.
    await expect.poll(() => page.url()).toContain(elsewhere.split('/')[1]);
    await button(page, 'Back').click();
    // Rows that are measured for the first time move it a little.
    await expect.poll(async () => Math.abs((await list.evaluate(({ scrollTop }) => scrollTop)) - top)).toBeLessThan(60);
  }
});
