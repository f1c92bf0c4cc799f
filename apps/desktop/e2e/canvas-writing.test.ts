/*
 * Checks where typed letters land while the user's attention moves about the canvas. One draft in
 * the chat 'The quiet one' grows by a word or two after one distraction after another, so that its
 * text at the end shows whether the keys came back to it. The second test moves the view around
 * that same chat and needs the answer 'Hello.' in it, so the tests must run in this order.
 */
import { ON_CANVAS } from '@velto/test-kit/application';
import { expect, test } from 'vitest';
import { button, setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop({ env: ON_CANVAS });
const canvas = () => desktop.page.locator('#air');
const node = (text: string) => canvas().locator('[data-air-node="chat"]').filter({ hasText: text });
const call = (name: string, input: Record<string, unknown>) => ({ tools: [{ name, input }] });

test('who answers one chat or looks something up in the middle of a text to another goes on with that text', async () => {
  const { page } = desktop;
  const field = (text: string) => node(text).getByRole('textbox', { name: 'Message' });
  await button(canvas(), 'New chat').first().click();
  desktop.answer({ text: 'Hello.' });
  await canvas().getByRole('textbox', { name: 'Message' }).fill('The quiet one');
  await page.keyboard.press('Enter');
  await node('The quiet one').getByText('Hello.').waitFor();
  await button(canvas(), 'New chat').first().click();
  // One answer for each request of the same turn: a command that needs leave, a question with
  // options, a question without, and then a promise that never resolves, which keeps the turn
  // running until Stop is clicked.
  desktop.answer(
    call('Bash', { command: 'touch made' }),
    call('mcp__session__AskUser', { question: 'Which year?', options: ['Last', 'This'] }),
    call('mcp__session__AskUser', { question: 'Whose?' }),
    { delay: new Promise(() => {}) },
  );
  await page.keyboard.type('The asking one');
  await page.keyboard.press('Enter');
  await button(node('The asking one'), 'Allow').waitFor();
  await button(canvas(), 'Show everything').click();

  await field('The quiet one').click();
  await page.keyboard.type('Please');
  await button(node('The asking one'), 'Allow').click();
  await page.keyboard.type(' go');
  await button(node('The asking one'), 'Last').click();
  // Takes the 'o' off 'Please go', and the next line puts it back: 'Please go on'. A Backspace
  // that reached the canvas instead would leave a double letter.
  await page.keyboard.press('Backspace');
  await page.keyboard.type('o on');
  await node('The asking one').getByRole('textbox', { name: 'Your answer' }).click();
  await page.keyboard.type('Mine');
  await page.keyboard.press('Enter');
  await page.keyboard.type(' and');
  await node('The asking one').getByText('Mine').waitFor();
  await button(node('The asking one'), 'Stop').click();
  await page.keyboard.press('Control+f');
  await page.keyboard.type('year');
  await page.keyboard.press('Escape');
  await page.keyboard.type(' on');
  await page.keyboard.press('Control+f');
  await page.mouse.click(10, 300);
  await page.keyboard.type(' and');
  await page.mouse.down();
  await page.mouse.move(30, 320, { steps: 4 });
  await page.mouse.up();
  await page.keyboard.type(' on');
  // Turning the wheel with Control held takes the field out of the DOM and brings it back, so the
  // draft and its focus have to outlive the element.
  await page.keyboard.down('Control');
  for (const isInView of [false, true]) {
    await page.mouse.wheel(0, isInView ? -1000 : 1000);
    await field('The quiet one').waitFor({ state: isInView ? 'visible' : 'detached' });
  }
  await page.keyboard.up('Control');
  await page.keyboard.type(' and on');
  const assistant = canvas().getByRole('region', { name: 'Assistant' });
  await button(canvas(), 'Assistant').click();
  await assistant.getByRole('textbox', { name: 'Message' }).click();
  await button(assistant, 'Close').click();
  await page.keyboard.type(' and on');
  await button(canvas(), 'Assistant').click();
  await assistant.locator('[data-editor] :focus').waitFor();
  for (const _left of ['its field', 'the panel']) await page.keyboard.press('Escape');
  await page.keyboard.type('.');
  await button(node('The asking one'), 'Stop').waitFor({ state: 'detached' });
  // Who has found another chat has left this one.
  await page.keyboard.press('Control+f');
  await page.keyboard.type('asking');
  await canvas().getByRole('search').getByRole('option').click();
  await page.keyboard.type('!');
  await button(canvas(), 'Show everything').click();
  // The second time it is selected already.
  for (const modifiers of [['Shift' as const], []]) {
    // Clicking the header leaves the text, so Backspace has to ask about the card and must not eat
    // the full stop of the draft.
    await field('The quiet one').click();
    await node('The quiet one').locator('header').click({ modifiers });
    await page.keyboard.press('Backspace');
    await button(page, 'Cancel').click();
  }
  await field('The quiet one').click();
  await button(page, 'Run log').click();
  await page.getByRole('dialog').getByText('The asking one').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.keyboard.type('!');
  // A '!' after the full stop would mean that the search or the run log had left the keys here.
  expect(await field('The quiet one').textContent()).toBe('Please go on and on and on and on and on.');
  expect(await field('The asking one').textContent()).not.toContain('on');
});

test('the view can be moved with a chat open, and whoever then writes in it does so above the toolbar', async () => {
  const { page } = desktop;
  await page.setViewportSize({ width: 1100, height: 700 });
  const chat = node('The quiet one');
  const composer = chat.locator('[data-composer]');
  const place = async (part = chat) => (await part.boundingBox())!;
  const isFree = async () => {
    const { y, height } = await place(composer);
    return y + height < (await place(canvas().getByRole('toolbar', { name: 'Canvas' }))).y;
  };
  await button(canvas(), 'Show everything').click();
  await chat.locator('header').click();
  await page.keyboard.press('Control+g');
  await chat.getByText('Hello.').click();
  await expect.poll(async () => (await place()).y).toBe(60);
  const { height } = await place();
  await chat.locator('header').hover();
  // Two turns of 40 move the card from 60 down to 140; the height stays the same, so the view was
  // moved and not zoomed.
  for (const _ of ['a start', 'a move']) await page.mouse.wheel(0, -40);
  await expect.poll(async () => (await place()).y).toBe(140);
  expect((await place()).height).toBe(height);
  await canvas().locator('[data-air-frame-label]').waitFor();
  // The toolbar has to reach over the composer first, or the last check would hold without the
  // view having moved.
  expect(await isFree()).toBe(false);
  // Clicks near the corner, as the middle of the field may lie under the toolbar.
  await composer.getByRole('textbox').click({ position: { x: 4, y: 4 } });
  await expect.poll(isFree).toBe(true);
});
