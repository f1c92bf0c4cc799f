/*
 * Builds a tiny PDF whose nested forms multiply its text, loads it with pdf.js and counts the
 * pieces that are left after `limitText`. One case stays below the limit, the other would go far
 * beyond it.
 */
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { expect, test } from 'vitest';
import { limitText } from './limit-text.ts';

/** Each form draws the one before it ten times. */
function repeating(text: string, levels: number): string {
  // `/Length` counts bytes; the string's length fits because the content is plain ASCII.
  const stream = (more: string, content: string) => `<<${more}/Length ${content.length}>>stream\n${content}\nendstream`;
  // Level n is object 10 + n and draws object 9 + n, the level below. Level 0 holds the text
  // itself, as two pieces.
  const form = (level: number) => {
    const content = level ? `/F${level - 1} Do `.repeat(10) : `BT /T 9 Tf 0 30 Td (${text}) Tj 0 30 Td (${text}) Tj ET`;
    const resources = `/Resources<</Font<</T 4 0 R>>/XObject<</F${level - 1} ${9 + level} 0 R>>>>`;
    return `${10 + level} 0 obj\n${stream(`/Type/XObject/Subtype/Form/BBox[0 0 99 99]${resources}`, content)}\nendobj`;
  };
  return [
    '%PDF-1.4',
    '1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj',
    '2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj',
    `3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 5 0 R/Resources<</XObject<</F ${10 + levels} 0 R>>>>>>endobj`,
    '4 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj',
    `5 0 obj\n${stream('', '/F Do')}\nendobj`,
    ...Array.from({ length: levels + 1 }, (_, level) => form(level)),
    'trailer<</Root 1 0 R>>',
  ].join('\n');
}

// Two pieces, times ten for each level: 2 levels give 200, while 12 would give 2 × 10¹² and are
// cut at 20,000.
test.each([
  ['whole', 2, 200],
  ['as far as a person would', 12, 20_000],
])('the text of a page is read %s', async (_, levels, count) => {
  const task = getDocument({ data: new TextEncoder().encode(repeating('word', levels)), verbosity: 0 });
  const pdf = await task.promise;
  limitText(pdf);
  const { items } = await (await pdf.getPage(1)).getTextContent();
  expect(items).toHaveLength(count);
  await task.destroy();
});
