/*
 * Exercises reading, searching, annotating, sharing and branching in a conversation that is
 * already long. One app serves all the tests, and they run in order: from the test of the note on,
 * they continue a new chat, and later ones look for text that earlier ones left there. Scroll
 * checks measure how much lies hidden below the view, and highlight checks read the ranges that
 * the page has registered. A small local server takes the place of the viewer that the app is
 * pointed to.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { seedUsedHome } from '@velto/test-kit/used-home';
import { afterAll, expect, test } from 'vitest';
import { answerPermission, button, composer, draftOf, said, send, setUpDesktop, turnEnded } from './support/index.ts';

/**
 * Reads the request to its end first and then gives the same id, whatever was sent.
 */
const viewer = createServer((request, response) => request.resume().on('end', () => response.end('{"id":"one"}')));
// Port 0 lets the system choose a free one, which is known only once the server listens. The app's
// environment below needs it.
await once(viewer.listen(0, '127.0.0.1'), 'listening');
afterAll(() => void viewer.close());

const desktop = setUpDesktop({
  env: { VELTO_VIEWER_URL: `http://127.0.0.1:${(viewer.address() as AddressInfo).port}` },
  prepare: (home) => void seedUsedHome(home, { chats: 0, longChats: [400] }),
});

/**
 * Zero means the view is at the very end.
 */
const hiddenBelow = (log: Element) => log.scrollHeight - log.scrollTop - log.clientHeight;
/**
 * True if the top edge lies inside the window: with a height of 800, a top of 790 counts and one
 * of -5 does not.
 */
const isInView = (element: Element) =>
  Math.abs(element.getBoundingClientRect().top - innerHeight / 2) < innerHeight / 2;
/** A turn of the wheel is shown over many frames. */
const comesToRest = (log: Element) =>
  new Promise<void>((resolve) => {
    // No offset is ever -1, so the first look cannot count as a still frame. The promise resolves
    // after ten frames in a row without movement.
    let top = -1;
    let stillFrames = 0;
    const look = () => {
      stillFrames = log.scrollTop === top ? stillFrames + 1 : 0;
      top = log.scrollTop;
      if (stillFrames < 10) requestAnimationFrame(look);
      else resolve();
    };
    look();
  });
/**
 * Gives the text of each highlighted range. A name that is not registered gives an empty list, the
 * same as one without ranges.
 */
const painted = (name: string) =>
  desktop.page.evaluate(`[...(CSS.highlights.get('${name}') ?? [])].map(String)`) as Promise<string[]>;

test('a search reaches a match far above what was drawn and loaded first', async () => {
  const { page } = desktop;
  await said(page, '(answer 100)').waitFor();
  await page.keyboard.press('ControlOrMeta+f');
  // The open bracket at the start and the missing one at the end match 7 and 70 to 79, which makes
  // 11.
  await page.getByRole('searchbox').fill('(answer 7');
  await said(page, '11 / 11').waitFor();
  // The search starts at the last match, so the next one wraps round to the first, which is the
  // farthest up.
  await button(page, 'Next match').click();
  await said(page, '1 / 11').waitFor();
  await expect.poll(() => said(page, '(answer 7)').evaluate(isInView)).toBe(true);
  await expect.poll(() => painted('search-passive')).toHaveLength(11);
  await page.getByRole('searchbox').press('Escape');
  await expect.poll(() => painted('search-active')).toEqual([]);
});

test('the reader keeps the place when an answer begins below', async () => {
  const { page } = desktop;
  const log = page.getByRole('log');
  // The delay leaves time to scroll up before the answer begins.
  desktop.answer({ text: 'It came later.', delay: 500 });
  await send(page, 'Go on');
  await log.getByText('Go on', { exact: true }).waitFor();
  await log.hover();
  await page.mouse.wheel(0, -700);
  await expect.poll(() => log.evaluate(hiddenBelow)).toBeGreaterThan(100);
  // Without this the place would be measured while the wheel's movement is still running, and
  // would seem to shift later.
  await log.evaluate(comesToRest);
  const place = async () => (await log.getByText('(answer 96)').boundingBox())!.y;
  const before = await place();
  await said(page, 'It came later.').waitFor();
  await turnEnded(page);
  // A precision of -1 allows a difference of less than 5 pixels.
  expect(await place()).toBeCloseTo(before, -1);
});

test('the reader gets away from a fast answer', async () => {
  const { page } = desktop;
  const log = page.getByRole('log');
  // "A line." with its two line breaks is 9 characters, so each piece brings one paragraph and the
  // end keeps moving down.
  desktop.answer({ text: `${'A line.\n\n'.repeat(200)}It is long.`, pieceSize: 9, pace: 10 });
  await send(page, 'Hurry');
  await said(page, 'A line.').waitFor();
  const input = await page.context().newCDPSession(page);
  const { x, y } = (await log.boundingBox())!;
  // At 600 pixels a second the 300 pixels take half a second, so the gesture runs while the answer
  // is still growing. A view that was pulled back to the end would leave almost nothing hidden
  // below.
  const upwards = { x: x + 100, y: y + 100, yDistance: 300, speed: 600, gestureSourceType: 'mouse' } as const;
  await input.send('Input.synthesizeScrollGesture', upwards);
  await turnEnded(page);
  expect(await log.evaluate(hiddenBelow)).toBeGreaterThan(250);
});

test('the view stays at the end when a permission card goes', async () => {
  const { page, home } = desktop;
  await page.getByRole('button', { name: /^Permission mode/ }).click();
  await page.getByRole('menu').getByText('Ask to Edit').click();
  const write = { name: 'Write', input: { file_path: `${home.path}/list.txt`, content: 'A line\n'.repeat(5) } };
  // The first reply asks for the tool, and the second follows once the card is answered. Its 20
  // paragraphs make the view move on after the card has gone.
  desktop.answer({ tools: [write] }, { text: `${'A paragraph.\n\n'.repeat(20)}The list is written.` });
  await send(page, 'Write the list');
  await answerPermission(page, 'Allow');
  await said(page, 'The list is written.').waitFor();
  await turnEnded(page);
  await expect.poll(() => page.getByRole('log').evaluate(hiddenBelow)).toBeLessThan(20);
});

test('a note on a passage goes out with the next message, once', async () => {
  const { page, model } = desktop;
  await composer(page).waitFor();
  await page.keyboard.press('ControlOrMeta+n');
  // Waits for the old chat to go, so that the next message is not written to it.
  await page.getByText('(answer', { exact: false }).first().waitFor({ state: 'detached' });
  await desktop.chat('Explain', 'The cache is cold.');
  // Three clicks select the whole paragraph, which brings up the offer to follow up.
  await said(page, 'The cache is cold.').click({ clickCount: 3, position: { x: 5, y: 10 } });
  await button(page, 'Follow up').waitFor();
  await button(page, 'Follow up').click();
  await page.getByRole('textbox', { name: 'Your note' }).fill('Why cold?');
  await page.getByRole('textbox', { name: 'Your note' }).press('Enter');
  await expect.poll(() => painted('annotation-note')).toEqual(['The cache is cold.']);
  const chip = page.getByRole('button', { name: 'Why cold?' });
  await chip.waitFor();
  await desktop.chat('And?', 'It was just started.');
  // The messages are compared as JSON, where a line break is written as a backslash and an n,
  // hence the doubled backslash.
  expect(JSON.stringify(model.requests.map(({ body }) => body.messages))).toContain(
    '> [#1] The cache is cold.\\n→ Why cold?',
  );
  await chip.waitFor({ state: 'detached' });

  // One that is still being written is not lost with the page.
  await said(page, 'It was just started.').click({ clickCount: 3, position: { x: 5, y: 10 } });
  await button(page, 'Follow up').click();
  await page.getByRole('textbox', { name: 'Your note' }).fill('By whom?');
  // The note was filled in but not confirmed with Enter, and still has to be there as a chip after
  // the reload.
  await page.keyboard.press('F5');
  await page.getByRole('button', { name: 'By whom?' }).waitFor();
});

test('who copies words from an answer and types or pastes writes to the message', async () => {
  const { page } = desktop;
  await desktop.chat('Since when?', 'Since nine this morning.');
  // In both rounds the words are copied while the focus is outside the message field. A typed
  // letter has to arrive there by itself, and a paste has to bring the copied sentence.
  for (const [key, draft] of [
    ['S', 'S'],
    ['ControlOrMeta+v', 'Since nine this morning.'],
  ] as const) {
    await said(page, 'Since nine this morning.').click({ clickCount: 3, position: { x: 5, y: 10 } });
    await button(page, 'Follow up').waitFor();
    await page.keyboard.press('ControlOrMeta+c');
    await page.keyboard.press(key);
    await expect.poll(async () => (await draftOf(page)).trim()).toBe(draft);
    // Empties the draft, or the first round's letter would stand before the pasted text.
    await composer(page).fill('');
  }
});

test('a long table stays one table', async () => {
  const { page } = desktop;
  // The pieces of 200 characters cut the table in the middle of rows. The count of 46 is these 45
  // rows and one header, so a header repeated by a split would show.
  const rows = Array.from({ length: 45 }, (_, row) => `| row ${row} | **${row}** |\n`).join('');
  desktop.answer({ text: `| Name | Count |\n|---|--:|\n${rows}\nCounted.`, pieceSize: 200 });
  await send(page, 'Count');
  await said(page, 'Counted.').waitFor();
  await turnEnded(page);
  expect(await page.getByRole('table').getByRole('row').count()).toBe(46);
});

test('the offer to mark a passage leaves the view with it, and a note that is being written stays', async () => {
  const { page } = desktop;
  const log = page.getByRole('log');
  // Scrolling by the full height goes past any limit, and the browser stops it at the first
  // message.
  const scrollAway = () => log.evaluate((element) => element.scrollBy(0, -element.scrollHeight));
  await said(page, 'Counted.').click({ clickCount: 3, position: { x: 5, y: 10 } });
  await button(page, 'Follow up').waitFor();
  await scrollAway();
  await button(page, 'Follow up').waitFor({ state: 'hidden' });
  await log.evaluate((element) => element.scrollBy(0, element.scrollHeight));
  await button(page, 'Follow up').click();
  await scrollAway();
  await log.evaluate(comesToRest);
  // The passage is far below by now, so the field can be in view only if it does not move away
  // with it.
  expect(await page.getByLabel('Your note on this passage').evaluate(isInView)).toBe(true);
  await page.keyboard.press('Escape');
});

test('all that is selected in a conversation is its messages', async () => {
  const { page } = desktop;
  await said(page, 'Counted.').click();
  await page.keyboard.press('ControlOrMeta+a');
  const selected = await page.evaluate('String(getSelection())');
  expect(selected).toContain('Counted.');
  expect(selected).not.toContain('New chat');
});

test('streamed code is coloured to its last line', async () => {
  const { page } = desktop;
  const lines = Array.from({ length: 12 }, (_, line) => `const step${line} = ${line};`);
  desktop.answer({ text: `\`\`\`ts\n${lines.join('\n')}\n\`\`\``, pace: 10 });
  await send(page, 'Code');
  const coloured = async () => (await page.locator('.code-token').allTextContents()).join('');
  // The line breaks are not part of the coloured pieces, so the lines are joined without them. The
  // poll ends only when the last line is coloured too.
  await expect.poll(coloured).toBe(lines.join(''));
  await turnEnded(page);
});

test('a message that was just written and then shared is marked as shared', async () => {
  const { page } = desktop;
  await button(page, 'Share session').click();
  await page.getByRole('menuitem', { name: 'Select messages to share' }).click();
  // The last turn of the user is the message the test before has just sent.
  const turn = page.locator('[data-turn-key^=user-]').last();
  await turn.click();
  await button(page, 'Share selection').click();
  await page.getByLabel('PIN', { exact: true }).fill('246810');
  await page.keyboard.press('Enter');
  await turn.getByText('Shared').waitFor();
});

test('a branch opens beside its chat, without what came later', async () => {
  const { page } = desktop;
  // Old turns are drawn last.
  await said(page, 'The cache is cold.').waitFor();
  // The first of these buttons belongs to the earliest answer, so all that was said after it has
  // to be missing from the branch.
  await button(page, 'Branch from here').first().click();
  await composer(page).nth(1).waitFor();
  const branch = page.getByRole('log').nth(1);
  await branch.getByText('The cache is cold.').waitFor();
  expect(await branch.getByText('Counted.').count()).toBe(0);
});
