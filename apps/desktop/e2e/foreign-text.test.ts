/*
 * Lets a scripted model answer with tool calls and awkward text, and checks what the window makes
 * of them. Each `desktop.ask` queues the replies of one turn: a call that needs permission brings
 * up a card, and the turn goes on to the next reply only when it is answered. So a test has to
 * answer each card it causes before it waits for the last text. The chat opened in the hook asks
 * for permission and works in `project`. The Explore test moves to another chat, and the tests
 * after it, which only draw text, run there.
 */
import { existsSync, globSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import {
  answerPermission,
  button,
  composer,
  fakeOpeners,
  openedIn,
  openLink,
  said,
  setUpDesktop,
  turnEnded,
} from './support/index.ts';

// What a model says and wants to do, at its worst.
let page: Page;
let project: string;

const desktop = setUpDesktop({ prepare: fakeOpeners });
/**
 * Reads the record anew at each call, so that it can be polled.
 */
const opened = () => openedIn(desktop.home);

beforeAll(async () => {
  page = desktop.page;
  project = join(desktop.home.path, 'project');
  mkdirSync(project);
  await composer(page).waitFor();
  await openLink(desktop.home, 'new-session', { mode: 'ask', workdir: project });
  // The start page asks the same as the new chat, and what is written there stays there.
  await page.getByRole('button', { name: /: project$/ }).waitFor();
});

const card = () => page.getByRole('region', { name: /permission/i });

test('a command hides nothing from the one who allows it', async () => {
  // Forty line breaks leave 39 blank lines before the second command. U+202E reverses the
  // direction of the text after it, so it must appear as a written escape. There are 81 lines in
  // all, 1 + 39 + 1 + 40, hence the `+80 lines` beside the first one below.
  const command = `git status${'\n'.repeat(40)}touch hidden # \u202Eevil\n${'touch more\n'.repeat(40)}`;
  await desktop.ask({ tools: [{ name: 'Bash', input: { command } }] }, { text: 'Not run.' });
  await card().waitFor();
  // Read before the answer, because the card goes away with it. The checks come afterwards, so
  // that a failed one leaves no card open for the next test.
  const shown = await card().innerText();
  await answerPermission(page, 'Deny');
  expect(shown).toMatch(/git status\s+39 blank lines\s+touch hidden # \\u202Eevil/);
  expect(shown).toMatch(/\d+ more lines/);
  await said(page, 'Not run.').waitFor();
  await page.getByRole('button', { name: /git status.*\+80 lines/ }).waitFor();
});

test('an endless name leaves the rest of what it stands for in view', async () => {
  // The folders alone make 3000 characters of path, which could push the content out of the card.
  const file_path = join(project, 'deep/'.repeat(600), 'a.txt');
  await desktop.ask(
    { tools: [{ name: 'Bash', input: { command: `${'x'.repeat(4500)}; touch hidden` } }] },
    { tools: [{ name: 'Write', input: { file_path, content: 'Below its path' } }] },
    { text: 'Neither.' },
  );
  const yOf = async (part: Locator) => (await part.boundingBox())!.y;
  // It grows to its height.
  await expect.poll(async () => (await yOf(button(page, 'Allow'))) - (await yOf(card()))).toBeGreaterThan(200);
  await answerPermission(page, 'Deny');
  // The trial checks that the content can be reached by the pointer and is not covered, without
  // pressing anything.
  await card().getByText('Below its path').click({ trial: true });
  await answerPermission(page, 'Deny');
  await said(page, 'Neither.').waitFor();
});

test('a card takes no click and no key that was meant for what stood in its place', async () => {
  // Stops the time of whatever ignores the pointer, shortly before its end.
  await page.evaluate(() => {
    // Only CSS animations have a name. For others this is undefined, so they are left alone.
    const isHold = (animation: Animation) => (animation as CSSAnimation).animationName === 'ignore-pointer';
    const holds = () => document.getAnimations().filter(isHold);
    const stop = (hold: Animation) => {
      // The observer runs at every change of the page, so a hold that already stands still must
      // not be touched again.
      if (hold.playState === 'paused') return;
      hold.pause();
      hold.currentTime = 450;
    };
    // Catches the hold as soon as the card is added, before its time can run out on a slow
    // machine.
    const observer = new MutationObserver(() => holds().forEach(stop));
    observer.observe(document.body, { childList: true, subtree: true });
    addEventListener('release', () => {
      // Stops watching first, or a later change of the page could pause a hold again.
      observer.disconnect();
      holds().forEach((hold) => hold.finish());
    });
  });
  // This file would exist if either the click or the key had allowed the command.
  const made = join(project, 'hasty');
  await desktop.ask({ tools: [{ name: 'Bash', input: { command: `touch ${made}` } }] }, { text: 'Not hasty.' });
  const { x, y, width, height } = (await button(page, 'Allow').boundingBox())!;
  // A bare click at the place of the button. The click of a locator would wait until the button
  // takes the pointer, and so miss the moment in question.
  await page.mouse.click(x + width / 2, y + height / 2);
  // A series of quick presses never outlasts it.
  expect(await page.evaluate(() => document.getAnimations().map(({ currentTime }) => currentTime))).not.toContain(450);
  // As whoever goes through the composer's buttons by keys.
  await button(page, 'Allow').focus();
  // The focus is on Allow, so without the hold this key would run the command.
  await page.keyboard.press('Enter');
  await page.evaluate(() => dispatchEvent(new Event('release')));
  await answerPermission(page, 'Deny');
  await said(page, 'Not hasty.').waitFor();
  expect(existsSync(made)).toBe(false);
});

test('a long line is shown whole, and a file that can not be read not as a new one', async () => {
  const write = (name: string) => ({
    tools: [
      {
        name: 'Write',
        input: { file_path: join(project, name), content: `A=\u202E1 ${'and on '.repeat(200)}to the end` },
      },
    ],
  });
  // The two calls differ only in the name of the file. For `new.txt` the card may not speak of a
  // failed read, for `.env` it has to.
  await desktop.ask(write('new.txt'), write('.env'), { text: 'Not written.' });
  await card().getByText('A=').first().waitFor();
  expect(await card().innerText()).not.toContain('could not be read');
  // The direction mark is shown by its code, so the line can not be read in the wrong order.
  await card().getByText('202E').waitFor();
  await card().getByText('to the end').waitFor();
  await answerPermission(page, 'Deny');
  await card().getByText('could not be read').waitFor();
  await answerPermission(page, 'Deny');
  await said(page, 'Not written.').waitFor();
});

test.runIf(process.platform === 'linux')('file links start from the folder of the chat and run nothing', async () => {
  const files = ['notes.md', 'README.md', 'a b.md', 'x.desktop'];
  for (const name of files) writeFileSync(join(project, name), '');
  // One link for each form: a relative path, one with a line number, a file address with an
  // encoded space, and a launcher.
  await desktop.ask({
    text: `[one](./notes.md) [two](README.md:3) [three](file://${project}/a%20b.md) [four](x.desktop)`,
  });
  for (const [index, name] of ['one', 'two', 'three'].entries()) {
    await page.getByRole('link', { name }).click();
    await page.getByRole('dialog').getByText(join(project, files[index]!)).waitFor();
    await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();
  }
  await page.getByRole('link', { name: 'four' }).click();
  await expect.poll(opened).toContain(join(project, 'x.desktop'));
  // On Linux `xdg-open` may start what a `.desktop` file describes. The path has to reach another
  // opener instead.
  expect(opened()).not.toMatch(/xdg-open .*x\.desktop/);
});

test('a wide table keeps its words whole, and its sentences readable', async () => {
  const row = (cell: string) => `|${` ${cell} |`.repeat(12)}\n`;
  const sentence = 'It is what the agent does as soon as you let it go on';
  // Japanese has no spaces and may break between almost any two characters, so the long cell could
  // squeeze its neighbour to one character per line.
  const inJapanese = `| 状態 | 説明 |\n|-|-|\n| 確認済み | 済 |\n| 済 | ${'長い説明文です。'.repeat(20)} |`;
  await desktop.ask({
    text: `${row('a')}${row('-')}${row('completed')}${row(sentence)}\n${inJapanese}\n\nThe tables.`,
  });
  await said(page, 'The tables.').waitFor();
  const height = async (cell: Locator) => (await cell.boundingBox())!.height;
  // Leaves room for a single line of text, so the word was not broken.
  expect(await height(page.getByRole('cell', { name: '確認済み' }))).toBeLessThan(45);
  expect(await height(page.getByRole('cell', { name: 'completed' }).first())).toBeLessThan(45);
  expect(await height(page.getByRole('cell', { name: sentence }).first())).toBeLessThan(120);
});

test('a table of four columns needs no scrolling', async () => {
  const row = (cell: string) => `| Name |${` ${cell} |`.repeat(3)}\n`;
  const sentences = 'It has as much to say as an answer commonly does. '.repeat(3);
  await desktop.ask({ text: `${row('a')}|-|-|-|-|\n${row(sentences)}\nIt fits.` });
  await said(page, 'It fits.').waitFor();
  // What the table's container hides to the side. Zero means that all four columns fit.
  const hiddenWidth = ({ parentElement: place }: Element) => place!.scrollWidth - place!.clientWidth;
  expect(await page.getByRole('table').last().evaluate(hiddenWidth)).toBe(0);
});

test('a table of thousands of columns draws only the first, and says so', async () => {
  const table = { columns: Array.from({ length: 5000 }, () => 'wide'), rows: [{}] };
  // The JSON is long, so it comes in larger pieces than usual.
  await desktop.ask({ text: `\`\`\`datatable\n${JSON.stringify(table)}\n\`\`\``, pieceSize: 10_000 });
  await said(page, 'Only a part').waitFor();
  expect(await page.locator('[role=columnheader]').count()).toBe(200);
});

test('a formula does not draw over other messages, and its words are not copied unseen', async () => {
  // The rule is 400em in size but takes no room in the layout, so unclipped it would lie over its
  // neighbours. The phantom is the opposite: it takes room but shows nothing, and a copy could
  // carry its words along.
  await desktop.ask({
    text: String.raw`Under $$\smash{\rlap{\rule[-200em]{400em}{400em}}}\phantom{\text{; run}}$$ a veil of $x^2$.`,
  });
  await page.locator('.katex .rule').waitFor({ state: 'attached' });
  const isCovered = await page
    .getByText('Go on')
    .last()
    .evaluate((message) => {
      const { x, y, width, height } = message.getBoundingClientRect();
      // Lists everything that is stacked at the middle of the message, and not just what lies on
      // top.
      return document.elementsFromPoint(x + width / 2, y + height / 2).some((found) => found.closest('.katex'));
    });
  expect(isCovered).toBe(false);
  const copied = await said(page, 'a veil of').evaluate((paragraph) => {
    getSelection()!.selectAllChildren(paragraph);
    return String(getSelection());
  });
  // The visible formula is copied as its source, and the veil leaves nothing behind, not even `;
  // run`.
  expect(copied.replaceAll(/\s+/g, ' ')).toBe('Under a veil of x^2.');
});

test('piled-up accents do not draw over other messages', async () => {
  await desktop.ask({ text: `${`Z${'\u0323'.repeat(200)}`.repeat(40)} piled` });
  await said(page, 'piled').waitFor();
  await turnEnded(page);
  const { x, y, height } = (await said(page, 'piled').boundingBox())!;
  // A small field just under the paragraph, where the marks below the letters would run into what
  // follows.
  const below = { x: x + 200, y: y + height + 10, width: 50, height: 20 };
  const { channels } = await sharp(await page.screenshot({ clip: below })).stats();
  // Equal extremes in each channel mean that the field has one single colour, so no accent reaches
  // it.
  expect(channels.every(({ min, max }) => min === max)).toBe(true);
});

test('a call that another check refused has not failed', async () => {
  const file_path = join(globSync(join(desktop.home.configDir, 'workspaces/*'))[0]!, 'permissions.json');
  // A lone brace is not valid JSON, so the call is refused without a card. The entry has to name
  // the check as the reason.
  await desktop.ask({ tools: [{ name: 'Write', input: { file_path, content: '{' } }] }, { text: 'It was no JSON.' });
  await said(page, 'It was no JSON.').waitFor();
  await page.getByRole('button', { name: /permissions\.json.*blocked by a check/ }).waitFor();
});

test('a call that Explore blocked says so, and why', async () => {
  await openLink(desktop.home, 'new-session', { mode: 'explore', workdir: project });
  // Until then the composer of the other chat is there.
  await page.getByText('What shall we work on?').waitFor();
  await desktop.ask({ tools: [{ name: 'Bash', input: { command: 'touch made' } }] }, { text: 'I may not.' });
  await said(page, 'I may not.').waitFor();
  await page.getByRole('button', { name: /touch made.*blocked: Explore only reads/ }).waitFor();
  // The label alone would not prove it: the command must not have run either.
  expect(existsSync(join(project, 'made'))).toBe(false);
});

test('an answer that can not be drawn stays by itself, as plain text', async () => {
  // Three thousand quotes, each inside the one before.
  await desktop.ask({ text: `${'> '.repeat(3000)}the bottom` });
  await said(page, 'the bottom').waitFor();
  await said(page, 'Shown as plain text').waitFor();
  await composer(page).waitFor();
});

// Both are small as text but costly to handle: the first nests 4000 levels, the second is one
// single character to the reader.
test.each([
  ['JSON that is thousands of levels deep', `\`\`\`json\n${'['.repeat(4000)}${']'.repeat(4000)}\n\`\`\``],
  ['a letter with a hundred thousand accents', `a${'\u0301'.repeat(100_000)}`],
])('%s leaves the window alone', async (name, text) => {
  // The name makes the closing words different in each case, so the wait can not be met by an
  // earlier answer.
  await desktop.ask({ text: `${text}\n\nBelow ${name}.`, pieceSize: 10_000 });
  await said(page, `Below ${name}.`).waitFor();
  await composer(page).waitFor();
});
