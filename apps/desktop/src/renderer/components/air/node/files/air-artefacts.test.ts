/*
 * Checks which paths are picked out of an answer's text, and how those of several blocks are
 * merged with their attachments.
 */
import { expect, it } from 'vitest';
import { gatherMedia, producedFiles } from './air-artefacts.ts';

// Bare paths are collected before enclosed ones, which is why My Plan.pdf, written without a
// blank, comes first. The last two rows yield nothing: internal names, pictures, unlisted
// extensions, addresses, relative paths and network shares.
it.each([
  ['Saved as /Users/a/report.xlsx.', ['/Users/a/report.xlsx']],
  ['`/tmp/a.md`, [again](/tmp/a.md) and **/tmp/Notes.TXT**', ['/tmp/a.md', '/tmp/Notes.TXT']],
  [String.raw`See C:\Users\a\plan.docx and D:/b.pdf`, [String.raw`C:\Users\a\plan.docx`, 'D:/b.pdf']],
  [
    '`/Users/a/My Report.md`, [it](/Users/a/My%20Plan.pdf), [more](</Users/a/My Data.csv>) and [so](/Users/a/My Log.txt)',
    ['/Users/a/My Plan.pdf', '/Users/a/My Report.md', '/Users/a/My Data.csv', '/Users/a/My Log.txt'],
  ],
  ['/tmp/x/config.json /w/canvases/c/notes.md /tmp/a.png /tmp/main.rs', []],
  [String.raw`https://example.com/a.pdf src/app.ts ./b.md //host/share/c.pdf /\host/d.pdf`, []],
])('finds the files in %s', (answer, files) => {
  expect(producedFiles(answer)).toEqual(files);
});

// An attachment needs no known extension, so main.rs is listed here although an answer naming it
// would not count.
it('lists a picture once however it is named, and every attachment', () => {
  const blocks = [{ id: 'a' }, { id: 'b', files: ['/tmp/main.rs', '/tmp/chart.png', '/tmp/photo.heic'] }];
  const outputs = { a: '![c](/tmp/chart.png "Chart") ![r](https://example.com/r.png) /tmp/t.csv', b: '/tmp/t.csv' };
  expect(gatherMedia(blocks, outputs)).toEqual({
    images: ['/tmp/chart.png', 'https://example.com/r.png', '/tmp/photo.heic'],
    files: ['/tmp/t.csv', '/tmp/main.rs'],
  });
});
