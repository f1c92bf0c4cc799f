import type { Locator, Page } from 'playwright-core';

export const composer = (window: Page): Locator => window.getByRole('textbox', { name: 'Message' });

/** The composer's raw text, with its chips spelled out. It is a text area until the editor has loaded. */
export const draftOf = (window: Page): Promise<string> =>
  composer(window).evaluate((field) => {
    if (field instanceof HTMLTextAreaElement) return field.value;
    const rawText = (node: Node) => (node as HTMLElement).dataset?.token ?? node.textContent;
    return [...field.children].map((line) => [...line.childNodes].map(rawText).join('')).join('\n');
  });

export const button = (within: Page | Locator, name: string): Locator =>
  within.getByRole('button', { name, exact: true });

/** The last place in the open chat that holds this text. */
export const said = (window: Page, text: string | RegExp): Locator => window.getByRole('main').getByText(text).last();

export async function send(window: Page, text: string): Promise<void> {
  await composer(window).fill(text);
  await composer(window).press('Enter');
}

/** A message that is sent earlier joins the running turn, which then has only one answer. */
export const turnEnded = (window: Page): Promise<void> => button(window, 'Stop').waitFor({ state: 'detached' });

export const answerPermission = (window: Page, answer: 'Allow' | 'Always Allow' | 'Deny'): Promise<void> =>
  button(window, answer).click();

/** Opens the application's menu and clicks along a path of its items. */
export async function chooseFromMenu(window: Page, ...path: string[]): Promise<void> {
  await button(window, 'Velto menu').click();
  for (const name of path) await window.getByRole('menuitem', { name }).click();
}

/** The composer's picture, which takes the keys until the application has loaded. */
export const firstField = (page: Page): Locator => page.locator('#first-field textarea');
export const PAGE_SCRIPT = /\/assets\/index-.*\.js$/;

/** Loads the window's page anew, whose script comes only when the answered function is called. */
export async function loadSlowly(page: Page): Promise<() => Promise<void>> {
  const held = Promise.withResolvers<void>();
  await page.route(PAGE_SCRIPT, (route) => held.promise.then(() => route.continue()));
  await page.reload({ waitUntil: 'commit' });
  await firstField(page).waitFor();
  return async () => {
    held.resolve();
    await firstField(page).waitFor({ state: 'hidden' });
    await page.unroute(PAGE_SCRIPT);
  };
}
