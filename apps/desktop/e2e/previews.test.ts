/// <reference types="vite/client" />
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import JSZip from 'jszip';
import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { enclosed, framed } from '../src/renderer/components/air/node/artefact/artefact-runtime.ts';
import { button, composer, said, send, setUpDesktop, turnEnded } from './support/index.ts';

/**
 * The trailer has no cross-reference table, so a reader has to find the objects by scanning. That
 * is what lets the variants below insert or drop objects with a plain replace, with no byte
 * offsets to correct. The stream length is still exact: the text line is 41 characters long.
 */
const PDF = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>endobj
4 0 obj<</Length 41>>stream
BT /F 18 Tf 30 150 Td (Signed here) Tj ET
endstream endobj
trailer<</Root 1 0 R>>`;

/**
 * It begins in the middle of the font dictionary, with the value of Subtype, because it takes the
 * place of the text from /Type1 on. The font is only named and not embedded, so the file itself
 * brings no glyphs.
 */
const JAPANESE_FONT = `/Type0/BaseFont/HeiseiMin-W3/Encoding/UniJIS-UCS2-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType0
/BaseFont/HeiseiMin-W3/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>/FontDescriptor<</FontName/HeiseiMin-W3/Flags 6>>>>]`;
/**
 * The three spaces after the hex string keep the stream at its stated 41 bytes: "(Signed here)"
 * has 13 characters, and so have the 10 of the hex string with the spaces.
 */
const JAPANESE_PDF = PDF.replace('/Type1/BaseFont/Helvetica', JAPANESE_FONT).replace('(Signed here)', '<59517D04>   ');

/** Empty, under the password "sesame". */
const LOCKED_PDF = PDF.replace('/Contents 4 0 R', '').replace(
  'trailer<<',
  `5 0 obj<</Filter/Standard/V 1/R 2/P -4/O<a7eeafaf9614be37787a6029de2461e9e2473b2b79fe59b9662c2cc2f506dd96>
/U<758580b2d599019e99cb5d13e2e0277d2febde265e12a2dfad53dd77c7ea2753>>>endobj
trailer<</Encrypt 5 0 R/ID[(id)(id)]`,
);
/**
 * The new pages come before the old one, so "Signed here" moves to the fifth and last page. The
 * first page holds two links, one to that last page and one to a web address. Pages 5 to 8 have no
 * size of their own and inherit 300 by 420, while the old page keeps its 300 by 200.
 */
const LINKED_PDF = PDF.replace(
  '/Kids[3 0 R]/Count 1>>endobj',
  `/Kids[5 0 R 6 0 R 7 0 R 8 0 R 3 0 R]/Count 5/MediaBox[0 0 300 420]>>endobj
5 0 obj<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Link/Rect[20 300 200 340]/Dest[3 0 R/Fit]>>
<</Subtype/Link/Rect[20 350 200 390]/A<</S/URI/URI(https://terms.example/)>>>>]>>endobj
${[6, 7, 8].map((number) => `${number} 0 obj<</Type/Page/Parent 2 0 R>>endobj`).join('\n')}`,
);

/**
 * The terminal test at the end waits for a prompt with $ or #, so the shell is fixed here and not
 * taken from the machine.
 */
const desktop = setUpDesktop({ prepare: (home) => void (home.env.SHELL = '/bin/sh') });
/**
 * Shared by the whole run. The test of the previewed page compares the full list, so a request to
 * an .example host in an earlier test would make it fail there.
 */
const fetched: string[] = [];
let page: Page;

/**
 * The blank line at the end closes the block off, so that another block or plain text can follow
 * directly in the same answer.
 */
const block = (language: string, fields: object) => `\`\`\`${language}\n${JSON.stringify(fields)}\n\`\`\`\n\n`;
/**
 * Closing one viewer before the next is opened keeps this locator down to a single dialog.
 */
const overlay = () => page.getByRole('dialog');

/**
 * Returns the absolute path, which the answers use as a link target or as the src of a block. A
 * second call with the same name overwrites the first file.
 */
function file(name: string, content: string | Uint8Array): string {
  const path = join(desktop.home.path, name);
  writeFileSync(path, content);
  return path;
}

/**
 * The reply is queued before the message goes out, so that it is there when the model is asked.
 * Callers wait for the text or for the end of the turn themselves.
 */
async function answer(text: string) {
  desktop.answer({ text });
  await send(page, 'Show me');
}

beforeAll(async () => {
  page = desktop.page;
  // A route that is set while the page still loads can miss every request.
  await composer(page).waitFor();
  // The address is noted before the request is aborted, so an attempt counts although nothing is
  // ever loaded.
  await page.route('https://*.example/**', (route) => {
    fetched.push(route.request().url());
    return route.abort();
  });
});

test('files open in place, each in its viewer', async () => {
  const book = utils.book_new(utils.aoa_to_sheet([['Rent', 1200]]));
  // Maps each path to a text that its viewer has to show. The files are written while the object
  // is built, and the keys keep their order, so the index of a path also names its link. "007"
  // checks that a code in a CSV keeps its zeros, and the NUL in noise.log makes it count as no
  // text.
  const shownText = {
    [file('main.ts', 'export const answer = 42;\n')]: 'answer',
    [file('broken.json', '{ "half": ')]: 'half',
    [file('noise.log', 'a\0b')]: 'This file is not text.',
    [file('contract.pdf', PDF)]: 'Signed here',
    [file('keiyaku.pdf', JAPANESE_PDF)]: '契約',
    [file('budget.xlsx', write(book, { type: 'buffer' }))]: 'Rent',
    [file('codes.csv', 'code,name\n007,Zoë\n')]: '007',
  };
  const paths = Object.keys(shownText);
  // The closing sentence marks the end of the answer, so once it is seen all links are there. Link
  // names match by part, which works for the indices 0 to 6; with an eleventh file, "file 1" would
  // also match "file 10".
  await answer(`${paths.map((path, index) => `[file ${index}](${path})`).join(' ')} These are all.`);
  await said(page, 'These are all.').waitFor();
  for (const [index, path] of paths.entries()) {
    await page.getByRole('link', { name: `file ${index}` }).click();
    await overlay().getByText(shownText[path]!).waitFor();
    await overlay().getByRole('button', { name: 'Close' }).click();
  }
});

/**
 * Gives one string of attributes such as xmlns:v="urn:schemas-microsoft-com:vml". A prefix used in
 * the document without its declaration would make the XML malformed.
 */
const BOXES = Object.entries({
  mc: 'http://schemas.openxmlformats.org/markup-compatibility/2006',
  wp: 'http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing',
  wps: 'http://schemas.microsoft.com/office/word/2010/wordprocessingShape',
  v: 'urn:schemas-microsoft-com:vml',
  w10: 'urn:schemas-microsoft-com:office:word',
})
  .map(([name, address]) => `xmlns:${name}="${address}"`)
  .join(' ');
/**
 * Both kinds of text box, the old VML one and the newer drawing, hold the same content element.
 */
const boxed = (text: string) => `<w:txbxContent><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:txbxContent>`;

test('a Word document is laid out apart from the window, and one that is none says so', async () => {
  const types = 'http://schemas.openxmlformats.org/package/2006/content-types';
  const relations = 'http://schemas.openxmlformats.org/package/2006/relationships';
  const office = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument';
  const words = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
  const main = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml';
  // Three parts are enough for a document: the content types, the relationship that points to the
  // main part, and the main part itself.
  const zip = new JSZip();
  zip.file(
    '[Content_Types].xml',
    `<Types xmlns="${types}"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/word/document.xml" ContentType="${main}"/></Types>`,
  );
  zip.file(
    '_rels/.rels',
    `<Relationships xmlns="${relations}"><Relationship Id="r1" Type="${office}" Target="word/document.xml"/></Relationships>`,
  );
  // The check mark is given as a private-use code of Wingdings, so it reads as ✔ only if it is
  // translated. The fallback of the new box is empty, so "New box" can come only from the
  // preferred choice.
  zip.file(
    'word/document.xml',
    `<w:document xmlns:w="${words}" ${BOXES}><w:body><w:p><w:r><w:t>Dear Ada</w:t></w:r></w:p><w:p><w:r><w:sym w:font="Wingdings" w:char="F0FC"/></w:r></w:p>
<w:p><w:r><w:pict><v:rect style="position:absolute;width:90pt;height:30pt"><v:textbox>${boxed('Old box')}</v:textbox><w10:wrap type="square"/></v:rect></w:pict></w:r><w:r><w:t>runs around</w:t></w:r></w:p>
<w:p><w:r><mc:AlternateContent><mc:Choice Requires="wps"><w:drawing><wp:inline><wps:txbx>${boxed('New box')}</wps:txbx></wp:inline></w:drawing></mc:Choice><mc:Fallback><w:pict/></mc:Fallback></mc:AlternateContent></w:r></w:p></w:body></w:document>`,
  );
  const letter = file('letter.docx', await zip.generateAsync({ type: 'uint8array' }));
  await turnEnded(page);
  await answer(`[the letter](${letter}) [the fake](${file('fake.docx', 'no zip')}) Both are there.`);
  await said(page, 'Both are there.').waitFor();
  await page.getByRole('link', { name: 'the letter' }).click();
  await overlay().frameLocator('iframe').getByText('Dear Ada').waitFor();
  await overlay().frameLocator('iframe').getByText('✔').waitFor();
  await overlay().frameLocator('iframe').getByText('New box').waitFor();
  // Bounding boxes are measured against the main window even for elements in a frame, so they can
  // be compared with each other.
  const boundsOf = (text: string) => overlay().frameLocator('iframe').getByText(text).boundingBox();
  const [box, line] = [await boundsOf('Old box'), await boundsOf('runs around')];
  // With square wrapping the line has to start to the right of the box. Were the box laid over the
  // text or put on a line of its own, the line would start further left.
  expect(line!.x).toBeGreaterThan(box!.x + box!.width);
  // It names no page, as what pandoc writes.
  const sheet = await overlay().frameLocator('iframe').locator('section').boundingBox();
  // The document sets no page size or margins, yet the text has to stand in from the edge: on a
  // sheet 800 wide, by more than 80.
  expect((await boundsOf('Dear Ada'))!.x - sheet!.x).toBeGreaterThan(sheet!.width / 10);
  await overlay().getByRole('button', { name: 'Close' }).click();
  await page.getByRole('link', { name: 'the fake' }).click();
  await overlay().getByRole('alert').waitFor();
  await overlay().getByRole('button', { name: 'Close' }).click();
});

test('a PDF asks for its password, follows its links and is searched', async () => {
  await turnEnded(page);
  await answer(`[locked](${file('locked.pdf', LOCKED_PDF)}) [linked](${file('linked.pdf', LINKED_PDF)}) Both.`);
  await said(page, 'Both.').waitFor();
  await page.getByRole('link', { name: 'locked' }).click();
  // The wrong password goes first, to show that the dialog reports it and then still takes the
  // right one.
  await overlay().getByLabel('Password').fill('guess');
  await page.keyboard.press('Enter');
  await overlay().getByText('That password is wrong.').waitFor();
  await overlay().getByLabel('Password').fill('sesame');
  await page.keyboard.press('Enter');
  // The locked page has no text to look for, so the canvas is the sign that it was opened.
  await overlay().locator('canvas').waitFor();
  await overlay().getByRole('button', { name: 'Close' }).click();

  await page.getByRole('link', { name: 'linked' }).click();
  // The outside link is only looked for and not clicked; the inner one is followed to the last
  // page.
  await overlay().locator('a[href="https://terms.example/"]').waitFor();
  await overlay().locator('[data-internal-link] a').click();
  await overlay().getByText('Signed here').waitFor();
  // The capitals differ from the text of the page, so the one match also shows that case is
  // ignored.
  await overlay().getByLabel('Search…').fill('SIGNED');
  await overlay().getByText('1 / 1').waitFor();
  await overlay().locator('mark', { hasText: 'Signed' }).waitFor();
  await overlay().getByRole('button', { name: 'Close' }).click();
});

test('a PDF and a chart are drawn again when the drawing process has ended', async () => {
  await answer(`${block('pdf-preview', { src: file('drawn.pdf', PDF) })}Drawn.`);
  // The script paints the top left corner white, because an untouched canvas is transparent and
  // would read as four zeros.
  const source =
    "<canvas></canvas><script>pen = document.querySelector('canvas').getContext('2d'); pen.fillStyle = '#fff'; pen.fillRect(0, 0, 99, 99)</script>";
  await page.evaluate(
    (srcdoc) => {
      // The sandbox and the content are set before the frame is attached, so they already hold for
      // its first load.
      const frame = Object.assign(document.createElement('iframe'), { sandbox: 'allow-scripts', srcdoc, id: 'chart' });
      document.body.append(frame);
    },
    enclosed(framed({ kind: 'page', source }), 'Chart'),
  );
  const canvases = [
    page.getByRole('main').locator('canvas'),
    page.frameLocator('#chart').frameLocator('iframe').locator('canvas'),
  ];
  // Reads red, green, blue and alpha of the top left pixel of both canvases. The corner of the PDF
  // page is blank paper, so it is white as well.
  const firstPixels = () =>
    Promise.all(
      canvases.map((canvas) =>
        canvas.evaluate((found: HTMLCanvasElement) => [...found.getContext('2d')!.getImageData(0, 0, 1, 1).data]),
      ),
    );
  const white = canvases.map(() => [255, 255, 255, 255]);
  await expect.poll(firstPixels).toEqual(white);
  // Clearing turns the pixels to zeros, so white after the crash can come only from a new drawing
  // and not from what was left.
  for (const canvas of canvases) {
    await canvas.evaluate((found: HTMLCanvasElement) => found.getContext('2d')!.clearRect(0, 0, 9, 9));
  }
  const browser = await page.context().browser()!.newBrowserCDPSession();
  // Not awaited, since the test depends only on what is drawn afterwards. The empty catch keeps a
  // failed command from ending the run as an unhandled rejection.
  browser.send('Browser.crashGpuProcess').catch(() => {});
  await expect.poll(firstPixels).toEqual(white);
  // The next tests look for a single iframe on the page, and this one would be a second match.
  await page.locator('#chart').evaluate((frame) => frame.remove());
});

test('a table of a file is sorted and filtered, and only its rows in view are drawn', async () => {
  const rows = Array.from({ length: 5000 }, (_, amount) => ({ customer: `Customer ${amount}`, amount }));
  await turnEnded(page);
  await answer(block('datatable', { title: 'Orders', src: file('orders.json', JSON.stringify(rows)) }));
  // The second press has to turn the order round: with fewer than 100 of 5000 rows drawn, customer
  // 4999 is in view only when the largest amounts come first.
  for (let press = 0; press < 2; press++) await button(page, 'amount').click();
  await page.getByRole('cell', { name: 'Customer 4999' }).waitFor();
  expect(await page.getByRole('row').count()).toBeLessThan(100);
  await page.getByLabel('Filter rows').fill('customer 1234');
  // No other name contains "customer 1234", as the amounts stop at 4999, so exactly one row of two
  // cells remains.
  await expect.poll(() => page.getByRole('cell').allTextContents()).toEqual(['Customer 1234', '1234']);
});

test('a previewed page runs nothing and loads nothing, and a file that previews itself ends', async () => {
  // Both effects would show: the script would take the heading away, and the image would add an
  // address to the list.
  const html = '<h1>Report</h1><img src="https://leak.example/a.png"><script>document.body.remove()</script>';
  // The path is worked out before the file exists, because the block that names it is part of the
  // file's own text.
  const loop = block('markdown-preview', { src: join(desktop.home.path, 'loop.md') });
  file('loop.md', `Once only.\n\n${loop}`);
  await turnEnded(page);
  await answer(block('html-preview', { src: file('report.html', html) }) + loop);
  await page.frameLocator('iframe').getByText('Report').waitFor();
  await page.getByText('Once only.').waitFor();
  await turnEnded(page);
  // A preview that followed itself would show the sentence again at each level.
  expect(await page.getByText('Once only.').count()).toBe(1);
  // The same frame without its policy does load, so the route would have heard of it.
  await page.locator('iframe').evaluate((frame: HTMLIFrameElement) => {
    frame.srcdoc = '<h1>Report</h1><img src="https://control.example/a.png">';
  });
  // The list holds the control address alone, which shows both that the route is listening and
  // that the first image was never asked for. The frame stays open with its heading, and the next
  // test clicks it.
  await expect.poll(() => fetched).toEqual(['https://control.example/a.png']);
});

test("the zoom keys are the window's also while a previewed page has the focus", async () => {
  // The width counts CSS pixels, so it shrinks as the window is zoomed in and returns to its first
  // value at normal size.
  const width = () => page.evaluate(() => innerWidth);
  const whole = await width();
  await page.frameLocator('iframe').getByText('Report').click();
  await page.keyboard.press('Control+=');
  await expect.poll(width).toBeLessThan(whole);
  // A real pointer misses a zoomed frame that round corners clip.
  const corners = () =>
    page.locator(':has(iframe)').evaluateAll((all) => all.map((box) => getComputedStyle(box).borderRadius));
  await expect.poll(async () => new Set(await corners())).toEqual(new Set(['0px']));
  await page.keyboard.press('Control+0');
  await expect.poll(width).toBe(whole);
});

test.skipIf(process.platform === 'win32')('a terminal keeps its shell and its output over a reload', async () => {
  const screen = () => page.locator('.xterm-rows').innerText();
  await page.evaluate(`localStorage.setItem('velto-experience-level', '500')`);
  await page.reload();
  await page.getByText('Terminals', { exact: true }).click();
  await button(page, 'New terminal').first().click();
  await page.locator('.xterm-rows').waitFor();
  await expect.poll(screen).toMatch(/[$#]/);
  // The shell works out 6 times 7, so "sum 42" appears only in the output and not in the typed
  // line. The variable is not exported, so only this very shell knows it later.
  await page.keyboard.type('kept=7; echo "sum $((6 * kept))" slip');
  // The shell's key for taking back a word, which elsewhere closes a panel.
  await page.keyboard.press('Control+w');
  await page.keyboard.press('Enter');
  await expect.poll(screen).toContain('sum 42');
  const sum = page.locator('.xterm-rows').getByText('sum 42');
  // The screen's own layer takes the clicks.
  await sum.dblclick({ position: { x: 4, y: 4 }, force: true });
  for (const name of ['Copy', 'Paste']) {
    await sum.click({ button: 'right', force: true });
    await page.getByRole('menuitem', { name }).click();
  }
  // In the output "sum" starts a line, so a prompt right before it can only be the pasted word.
  await expect.poll(screen).toMatch(/[$#] sum/);
  // Empties the input line, or the pasted word would stand before the exit command typed after the
  // reload.
  await page.keyboard.press('Control+u');
  await page.reload();
  await expect.poll(screen).toContain('sum 42');
  // The exit code is 7 only if the shell from before the reload is still running; a new one would
  // have no value for the variable.
  await page.keyboard.type('exit $kept\n');
  await expect.poll(screen).toContain('[process exited (7)]');
  // Output that was replayed twice after the reload would show the sum twice.
  expect((await screen()).match(/sum 42/g)).toHaveLength(1);
});
