/*
 * Checks the reading of PDFs with tiny ones built in memory: pages with words give their text
 * under a heading, and pages without any give nothing or, if asked for, a drawing on disk.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readPdf } from './pdf-to-text.ts';

/** All pages show the same. */
function makePdf(text: string, count: number): string {
  // Objects 1 to 5 are fixed, so pages start at 6: a count of 2 gives 6 and 7.
  const pages = Array.from({ length: count }, (_, index) => 6 + index);
  // An empty text leaves the page without any drawing commands, which stands for a scanned page.
  const content = text && `BT /T 9 Tf 0 30 Td (${text}) Tj ET`;
  return [
    '%PDF-1.4',
    '1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj',
    `2 0 obj<</Type/Pages/Kids[${pages.map((id) => `${id} 0 R`).join(' ')}]/Count ${count}>>endobj`,
    '3 0 obj<</Font<</T 4 0 R>>>>endobj',
    '4 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj',
    `5 0 obj\n<</Length ${content.length}>>stream\n${content}\nendstream\nendobj`,
    ...pages.map(
      (id) => `${id} 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 5 0 R/Resources 3 0 R>>endobj`,
    ),
    'trailer<</Root 1 0 R>>',
  ].join('\n');
}

test.each([
  ['the text of each page', makePdf('Herons', 2), /## Page 1\s+Herons\s+## Page 2\s+Herons$/],
  ['nothing of pages that are pictures', makePdf('', 2), /^$/],
])('gives %s', async (_, pdf, text) => {
  expect(await readPdf(Buffer.from(pdf))).toEqual({ text: expect.stringMatching(text), pages: 2 });
});

test('draws the pages that hold no words, for models that see them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velto-pdf-'));
  // Registered before the reading, so the folder goes away even if that fails.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const { text } = await readPdf(Buffer.from(makePdf('', 2)), join(folder, 'scan'));
  const [, second = ''] = Array.from(text.matchAll(/## Page \d\s+\[Picture of this page: (.+)\]/g), ([, path]) => path);
  // Every JPEG begins with the bytes ff d8.
  expect(readFileSync(second).toString('hex', 0, 2)).toBe('ffd8');
});
