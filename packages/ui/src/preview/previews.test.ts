/*
 * Covers the functions behind the previews: opening nested JSON, reading tool results, building
 * and sorting tables, classifying files, colouring terminal output and reading workbooks. The
 * cases lean towards awkward input, such as numbers too long for a double, paths to other machines
 * and oversized data.
 */
import { utils, write, type CellObject } from '@e965/xlsx';
import { expect, it } from 'vitest';
import { filesOf } from '../markdown/blocks/block-files.ts';
import { toColouredPieces } from './ansi.ts';
import { classifyFile } from './classify-file.ts';
import { deepParseJson, parseJsonTree } from './json.ts';
import { sortRows, tableToMarkdown, toTableData } from './tables/table-data.ts';
import { readWorkbook } from './tables/workbook.ts';
import { parseReadResult, picturesIn } from './tool-results.ts';

// Text is opened only if the whole of it is a list or an object, so `12` stays text. Integers
// beyond 2^53 - 1 = 9007199254740991 stay strings, since a number would lose their last digits;
// 1234567890123456 is below that and becomes a number.
it.each([
  [' [1, 2] ', [1, 2]],
  ['[1] and [2]', '[1] and [2]'],
  ['12', '12'],
  [{ a: JSON.stringify({ b: '[null]' }) }, { a: { b: [null] } }],
  [
    '[1234567890123456789, -9007199254740993, 1234567890123456, -0.12345678901234568]',
    ['1234567890123456789', '-9007199254740993', 1234567890123456, -0.12345678901234568],
  ],
])('opens the JSON inside %j', (value, expected) => expect(deepParseJson(value)).toEqual(expected));

// 7, 8, 9 count the lines, so they are removed and the first becomes `startLine`; only the first
// tab belongs to the number, so `3\tx` survives. 1 followed by 5 is no count, and the text stays
// whole.
it.each([
  ['    7\tone\n    8\t\n    9\t3\tx\n', { content: 'one\n\n3\tx', startLine: 7, numLines: 3 }],
  ['1\tapples\n5\tpears', { content: '1\tapples\n5\tpears' }],
  ['1\n2', { content: '1\n2' }],
])('takes from %j only numbers that count its lines', (result, expected) =>
  expect(parseReadResult(result)).toEqual(expected),
);

// Column `a` alone is chosen, so `b` is dropped. A pipe is escaped and a line break becomes a
// space, as either would break the Markdown row. Rows that are not objects make no table.
it('lets the columns of a block choose from the rows of a file', () => {
  const table = toTableData({ columns: [{ key: 'a', label: 'A' }] }, [{ a: 'x|y\nz', b: 1 }, { a: null }])!;
  expect(tableToMarkdown(table)).toBe('| A |\n| --- |\n| x\\|y z |\n|  |');
  expect(toTableData({}, { rows: [1, 2] })).toBeUndefined();
});

// The missing value stays last even in descending order.
it('sorts numbers as numbers, and empty cells last', () => {
  const rows = [{}, { n: -2 }, { n: 1.5 }, { n: 1.25 }];
  expect(sortRows(rows, { key: 'n', direction: 'descending' }).map(({ n }) => n)).toEqual([1.5, 1.25, -2, undefined]);
});

it.each(['page.html', 'PAGE.HTM', 'page.xhtml'])('shows %s itself, whose scripts a browser would run', (name) =>
  expect(classifyFile(name).canPreview).toBe(true),
);

// A last segment without a dot is no extension, so `css` and `log` give null here, whereas
// `Dockerfile` is known by its whole name.
it.each([
  ['/shop/static/css', null],
  ['C:\\shop\\log', null],
  ['/shop/Dockerfile', 'code'],
  ['/shop/index.php', 'code'],
  ['/shop/.gitignore', 'text'],
])('takes %s for %s', (path, type) => expect(classifyFile(path).type).toBe(type));

// Two leading slashes of either kind name a network share, and reading it would contact that host.
// Only the local path is left, labelled with its last segment.
it('reads no file of another machine for a block', () => {
  const items = ['\\\\host\\a.png', '//host/a.png', 'https://x.example/a.png', '/a/b.png'].map((src) => ({ src }));
  expect(filesOf({ items })).toEqual([{ src: '/a/b.png', label: 'b.png' }]);
});

// `1;31` is bold and red, an empty `m` resets, and `2K`, which erases a line, disappears without a
// trace.
it('turns escape sequences into colours', () => {
  expect(toColouredPieces('\u001B[1;31mno\u001B[m\u001B[2K ok')).toEqual([
    { text: 'no', className: 'text-destructive-ink' },
    { text: ' ok', className: '' },
  ]);
});

// The 200,000 changes of colour end as one plain piece, with no letter lost.
it('gives up the colours of an output that changes them at every letter', () => {
  expect(toColouredPieces('\u001B[31ma\u001B[mb'.repeat(100_000))).toEqual([
    { text: 'ab'.repeat(100_000), className: '' },
  ]);
});

// A million ones make about 2 MB of JSON, which gives undefined.
it('unfolds no JSON of megabytes', () => {
  const lists = [10, 1_000_000].map((length) => JSON.stringify(Array(length).fill(1)));
  expect(lists.map((text) => parseJsonTree(text) !== undefined)).toEqual([true, false]);
});

// In German `1.234,50` could be read as a number, and `007` would lose its zeros; both stay text.
it('shows the texts of a page that is called a spreadsheet as they are', () => {
  const page = '<table><tr><td>1.234,50</td><td>007</td></tr></table>';
  const [sheet] = readWorkbook(new TextEncoder().encode(page), false, 'de');
  expect(sheet!.rows).toMatchObject([{ A: '1.234,50', B: '007' }]);
});

// 46,023 is the day number of 1 January 2026. Dates follow the cell's format and come out alike in
// both languages, while the separators of numbers follow the language. The formula cells hold no
// result, so the formula itself is shown.
it("shows dates, numbers and formulas as the reader's own program would", () => {
  const cell = (v: number, z: string): CellObject => ({ t: 'n', v, z });
  const cells = {
    A1: cell(46_023, 'DD.MM.YYYY'),
    B1: cell(46_023, '[$-407]d. mmmm yyyy'),
    C1: cell(1234.5, '#,##0.00 "€"'),
    D1: cell(12.5, 'General'),
    E1: { t: 'n', f: 'SUM(A1:D1)' } satisfies CellObject,
    F1: { t: 'z', f: 'D1*2' } satisfies CellObject,
  };
  const bytes = write(utils.book_new({ '!ref': 'A1:F1', ...cells }), { type: 'array' }) as ArrayBuffer;
  const [german, english] = ['de', 'en'].map((language) => readWorkbook(new Uint8Array(bytes), false, language)[0]);
  const dates = { A: '01.01.2026', B: '1. January 2026' };
  const formulas = { E: '=SUM(A1:D1)', F: '=D1*2' };
  expect(german!.rows).toEqual([{ ...dates, C: '1.234,50 €', D: '12,5', ...formulas }]);
  expect(english!.rows).toEqual([{ ...dates, C: '1,234.50 €', D: '12.5', ...formulas }]);
});

// 5100 rows of 200 columns are 1,020,000 cells; the 5000 rows that remain are exactly a million.
it('shows fewer rows of a wide sheet, and says so', () => {
  const text = `${'a,'.repeat(199)}a\n`.repeat(5100);
  const [sheet] = readWorkbook(new TextEncoder().encode(text), true, 'en');
  expect([sheet!.rows.length, sheet!.isCut]).toEqual([5000, true]);
});

// Paths may hold spaces, and `.JPG` counts like `.jpg`. In the last case a PDF, a sound file and a
// `File:` in the middle of a line all yield nothing.
it.each([
  ['Here it is:\n[Image saved: /s/downloads/logo one.png (3.9 KB)]\nThe logo.', ['/s/downloads/logo one.png']],
  ['[Binary content detected and saved]\n\nFile: C:\\s\\a.JPG\nSize: 2 KB', ['C:\\s\\a.JPG']],
  ['File: /s/report.pdf\n[Audio saved: /s/a.wav (1 KB)]\nsee File: /s/b.png', []],
])('finds the pictures that a tool has answered with (%#)', (result, paths) => {
  expect(picturesIn(result)).toEqual(paths);
});
