/*
 * Works the application by keyboard: a chat with its questions, the board, the canvas, and the
 * places where menus and screens put the focus. Helpers press keys in order, walk by Tab to a
 * named button, and answer a question. The model's replies are queued before the message that uses
 * them up. The tests share one desktop with a seeded home and run in order, each starting from the
 * window as the one before left it.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { seedUsedHome } from '@velto/test-kit/used-home';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { button, composer, draftOf, said, setUpDesktop, turnEnded } from './support/index.ts';

// Nobody touches the mouse here.
const desktop = setUpDesktop({ prepare: (home) => void seedUsedHome(home, { chats: 3, longChats: [] }) });

/**
 * A reply of the model that consists of a single tool call.
 */
const call = (name: string, input: object) => ({ tools: [{ name, input: input as Record<string, unknown> }] });
const focused = (page: Page) => page.locator(':focus');

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await desktop.page.keyboard.press(key);
}

/** Goes on by Tab until the control with this name has the focus. */
async function tabTo(name: RegExp | string): Promise<void> {
  // Matches a button that has both the name and the focus, so its count is above zero just while
  // the focus rests there. Tab is pressed before the first look, which means that a button already
  // in focus is left and has to be reached again. After 40 presses the walk gives up with an error
  // instead of circling for ever.
  const { page } = desktop;
  const wanted = page.getByRole('button', { name }).and(focused(page));
  for (let count = 0; count < 40; count++) {
    await press('Tab');
    if ((await wanted.count()) > 0) return;
  }
  throw new Error(`Tab never comes to ${name}`);
}

/** A question takes no key in its first moment, which each hasty press begins anew. */
async function answer(name: string): Promise<void> {
  const wanted = button(desktop.page, name).and(focused(desktop.page));
  await tabTo(name);
  // Enter is pressed while the button still has the focus, and the count afterwards is what gets
  // polled: zero means that the question took the key and went away. The 700 ms between tries
  // matter, since quick repeats could keep starting the deaf moment again.
  const pressed = async () => {
    if ((await wanted.count()) > 0) await press('Enter');
    return wanted.count();
  };
  await expect.poll(pressed, { interval: 700 }).toBe(0);
}

test('a chat is started and read, its questions are answered, and what it made is looked at and copied', async () => {
  const { page, home } = desktop;
  await composer(page).waitFor();
  await press('Control+n');
  await page.getByText('Fix the invoice', { exact: false }).last().waitFor();
  const list = join(home.path, 'list.txt');
  writeFileSync(list, 'one\n');
  // Four replies, used up in this order: a read, an edit that asks for permission, a plan that
  // asks for acceptance, and a text long enough to scroll.
  desktop.answer(
    call('Read', { file_path: list }),
    call('Edit', { file_path: list, old_string: 'one', new_string: 'two' }),
    (conversation) => {
      // The folder for plans is known from the conversation alone. In 'save it under /h/s1/plans
      // now' the pattern finds '/h/s1/plans', as it stops at blanks, quotes and backslashes, and
      // the plan goes to '/h/s1/plans/plan.md'. The file has to exist before the tool call names
      // it.
      const planPath = join(/\/[^"\\ ]*\/plans/.exec(conversation)![0], 'plan.md');
      mkdirSync(dirname(planPath), { recursive: true });
      writeFileSync(planPath, '# Count on');
      return call('mcp__session__SubmitPlan', { planPath });
    },
    { text: `${'A long line.\n\n'.repeat(80)}The end.` },
  );
  await page.keyboard.type('Count');
  await press('Enter');
  await expect.poll(() => button(page, 'Allow').isEnabled()).toBe(true);
  await answer('Allow');
  // The plan is the reply after the edit, so once its question shows, the edit is finished and the
  // file can be read without polling.
  await button(page, 'Accept plan').waitFor();
  expect(readFileSync(list, 'utf8')).toBe('two\n');
  // Puts the focus back into the chat, so that the walk by Tab starts from there and stays within
  // its 40 presses.
  await press('Control+3');
  await answer('Accept plan');
  await said(page, 'The end.').waitFor();
  await turnEnded(page);

  const log = page.getByRole('log');
  const top = () => log.evaluate(({ scrollTop }) => scrollTop);
  // Height in pixels of what lies below the visible part. With a scrollHeight of 2000, a scrollTop
  // of 1500 and a clientHeight of 500 it is 0; scrolled up by 400, it is 400.
  const hiddenBelow = () =>
    log.evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight);
  // Shows that the answer overflows the log. Without this, the next check would also pass for a
  // text that fits and never scrolled.
  await expect.poll(top).toBeGreaterThan(0);
  await expect.poll(hiddenBelow).toBeLessThan(20);
  await press('PageUp');
  await expect.poll(hiddenBelow).toBeGreaterThan(100);
  await press('End');
  await expect.poll(hiddenBelow).toBeLessThan(20);
  await press('Control+3');
  await tabTo('Copy');
  await press('Enter');
  // On a busy machine the text takes a moment to reach the clipboard.
  await button(page, 'Copied').waitFor();
  await press('Control+3', 'Control+v');
  await expect.poll(() => draftOf(page)).toContain('The end.');
  await press('Control+a', 'Delete');

  await press('Control+3', 'Home');
  await expect.poll(top).toBe(0);
  await tabTo(/1 file changed/);
  await press('Enter');
  await page.getByRole('dialog').getByText('two').waitFor();
  await press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // Closing the dialog has to hand the focus back to the button that opened it, or the next Tab
  // would start somewhere else.
  expect(await focused(page).textContent()).toContain('1 file changed');

  await press('Control+f');
  await page.keyboard.type('the end');
  // The answer spells it 'The end.', so the search ignores case and finds it once.
  await said(page, '1 / 1').waitFor();
  await press('Escape');
});

test('a task is moved', async () => {
  const { page } = desktop;
  await page.evaluate(() => dispatchEvent(new CustomEvent('velto-agent-navigate', { detail: { route: 'board' } })));
  await page.getByRole('article').first().waitFor();
  await tabTo(/^Change status: To do/);
  // Remembers the task by its label, because the status on its button changes with the move and
  // could no longer identify it.
  const task = await focused(page).locator('xpath=ancestor::article').getAttribute('aria-label');
  await press('Enter');
  await page.keyboard.type('done');
  await press('Enter');
  await page.getByRole('article', { name: task! }).getByRole('button', { name: 'Change status: Done' }).waitFor();
  // The next key is still meant for this task.
  await expect.poll(() => focused(page).locator('xpath=ancestor::article').getAttribute('aria-label')).toBe(task);
});

test('on the canvas blocks are connected, their frame gets a name, and a question is answered', async () => {
  const { page } = desktop;
  const canvas = page.locator('#air');
  await press('Control+e');
  await canvas.locator('[data-air-plane]').waitFor();
  await tabTo(/^Block$/);
  await press('Enter');
  await page.keyboard.type('Collect the figures');
  await press('Escape');
  // There has to be exactly one selected block on view: the locator refuses several, and a hidden
  // one has no box.
  const width = async () => (await canvas.locator('[data-selected]').boundingBox())!.width;
  const before = await width();
  await press('Alt+Shift+ArrowRight');
  await expect.poll(width).toBeGreaterThan(before);
  await press('Shift+F10');
  await page.getByRole('menu').waitFor();
  // Typed far enough to tell this entry from 'Connect to', which the same kind of menu offers
  // further down.
  await page.keyboard.type('Connect a new b');
  await press('Enter');
  await page.keyboard.type('Now split it into chapters');
  await canvas.getByText('Now split it into chapters').waitFor();
  // Escape leaves the text, then both blocks are selected and framed together.
  await press('Escape', 'Control+a', 'Control+g');
  await tabTo(/^More$/);
  await press('Enter');
  await page.getByRole('menu').waitFor();
  await page.keyboard.type('Ren');
  await press('Enter');
  await page.keyboard.type('Report');
  await press('Enter');
  await canvas.getByRole('group', { name: 'Report' }).waitFor();
  // The one connection is that between the first block and the new one. The count is read once,
  // after the named frame has shown that the canvas is up to date.
  expect(await canvas.locator('.react-flow__edge').count()).toBe(1);

  desktop.answer(call('Bash', { command: 'touch made' }), { text: 'It is made.' });
  await press('Control+n');
  await canvas.locator('[data-editor] :focus').waitFor();
  await page.keyboard.type('Make it');
  await press('Enter');
  await button(page, 'Allow').waitFor();
  await press('Control+3');
  await answer('Allow');
  await canvas.getByText('It is made.').waitFor();

  await canvas.getByRole('button', { name: 'A title' }).first().waitFor();
  // Tab goes on at the card that one has just left.
  await press('Escape', 'Escape', 'Tab', 'Shift+Tab', 'Shift+F10');
  await page.getByRole('menu').waitFor();
  await page.keyboard.type('Connect to');
  await press('ArrowRight');
  // The submenu has to be there before the title is typed, or the letters would go to the menu
  // that is already open.
  await page.getByRole('menuitemcheckbox').first().waitFor();
  await page.keyboard.type('A title');
  await press('Enter');
  await expect.poll(() => canvas.locator('.react-flow__edge').count()).toBe(2);
});

test('each menu and screen begins at what one has chosen, or does first', async () => {
  const { page } = desktop;
  // Waits for the focus to arrive by itself; the tests press no key between opening a place and
  // this check.
  const startsAt = (role: 'option' | 'menuitemradio' | 'button', name: RegExp) =>
    page.getByRole(role, { name }).and(focused(page)).waitFor();
  await tabTo(/^Settings$/);
  await press('Enter');
  await startsAt('option', /^App/);
  await press('Escape');
  await tabTo(/^Velto menu$/);
  await press('Enter');
  await page.getByRole('menu').waitFor();
  await page.keyboard.type('Flows');
  await press('Enter');
  await startsAt('button', /^New flow$/);
  await press('Control+n');
  await composer(page).and(focused(page)).waitFor();
  // A single Tab leads from the composer to the button of this menu, so a control placed between
  // them would break the step.
  await press('Tab', 'Enter');
  await startsAt('menuitemradio', /^Ask to Edit/);
  await press('Escape');
});
