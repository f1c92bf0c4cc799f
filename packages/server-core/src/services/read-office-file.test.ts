import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { deflateRawSync } from 'node:zlib';
import { CFB } from '@e965/xlsx';
import { DOCUMENTS, missingFrom, pathOfDocument } from '@velto/test-kit/documents/words';
import { messageOf } from '@velto/shared/utils/message-of';
import { afterAll, expect, it, test } from 'vitest';
import { Archive } from './documents/archive.ts';
import { readDocument } from './office-to-markdown.ts';
import { readOfficeFile } from './read-office-file.ts';

const folder = mkdtempSync(join(tmpdir(), 'velto-documents-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** Also of a file that bears the name of another kind, or none. */
const read = async (name: (typeof DOCUMENTS)[number], as: string = name) =>
  (await readDocument(as, readFileSync(pathOfDocument(name))))?.text ?? '';

it.each(DOCUMENTS)('gives every word and number of %s', async (name) => {
  expect(missingFrom(name, await read(name))).toEqual([]);
  const isPlainText = name.endsWith('.eml');
  if (!isPlainText) expect(missingFrom(name, await read(name, 'scan'))).toEqual([]);
});

test('a merged cell shifts none after it, and no deleted word is told', async () => {
  const minutes = await read('minutes.docx');
  expect(minutes).toContain('| Sum |  |  | 1500 |');
  const lease = await read('lease.docx');
  expect(lease).not.toContain('1111');
  expect(lease.split('Deposit')).toHaveLength(2);
  for (const name of ['recipe.odt', 'recipe.doc', 'recipe.rtf'] as const)
    expect(await read(name)).not.toContain('was cut');
});

/** A ZIP archive without checksums, which nobody reads here. */
function pack(parts: Record<string, string | Buffer>): Buffer {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let start = 0;
  for (const [name, content] of Object.entries(parts)) {
    const packed = deflateRawSync(content);
    const file = Buffer.alloc(30);
    file.writeUInt32LE(0x04034b50);
    file.writeUInt16LE(8, 8);
    file.writeUInt32LE(packed.length, 18);
    file.writeUInt16LE(name.length, 26);
    const entry = Buffer.alloc(46);
    entry.writeUInt32LE(0x02014b50);
    entry.writeUInt16LE(8, 10);
    entry.writeUInt32LE(packed.length, 20);
    entry.writeUInt16LE(name.length, 28);
    entry.writeUInt32LE(start, 42);
    files.push(file, Buffer.from(name), packed);
    directory.push(entry, Buffer.from(name));
    start += file.length + name.length + packed.length;
  }
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50);
  end.writeUInt16LE(Object.keys(parts).length, 10);
  end.writeUInt32LE(start, 16);
  return Buffer.concat([...files, ...directory, end]);
}

function container(parts: Record<string, Buffer>): Buffer {
  const file: unknown = CFB.utils.cfb_new();
  for (const [name, content] of Object.entries(parts)) CFB.utils.cfb_add(file, name, content);
  return Buffer.from(CFB.write(file, { type: 'buffer' }));
}

const openSheet = (row: string) =>
  pack({ 'content.xml': `<table>${row}<table-cell><p>a</p></table-cell></table-row></table>` });
const word = (body: string | Buffer) => pack({ 'word/document.xml': body });

it.each([
  ['is nested without end', 'a.docx', word('<w:tbl><w:tr><w:tc>'.repeat(10_000)), 'nested too deeply'],
  ['defines entities', 'a.docx', word('<!DOCTYPE a [<!ENTITY b "&c;&c;">]><a>&b;</a>'), 'entities of its own'],
  ['repeats a cell without end', 'a.ods', openSheet('<table-row number-rows-repeated="99999999">'), 'unpacks to more'],
  ['is cut off', 'a.pptx', word('<w:p/>').subarray(0, 40), 'damaged'],
  ['is an old one and cut off', 'a.doc', readFileSync(pathOfDocument('letter.doc')).subarray(0, 3000), 'damaged'],
  ['has a password', 'a.docx', container({ EncryptedPackage: Buffer.alloc(600) }), 'password'],
])('refuses a document that %s', async (_, name, bytes, reason) => {
  await expect(readDocument(name, bytes)).rejects.toThrow(reason);
});

const wide = (text: string) => Buffer.from(text, 'utf16le');
/** The day in hundreds of nanoseconds since 1601, behind the number of its field. */
const SENT = Buffer.concat([Buffer.alloc(32), Buffer.from('4000390006000000', 'hex'), Buffer.alloc(8)]);
SENT.writeBigUInt64LE(BigInt(Date.UTC(2024, 4, 14) + 11_644_473_600_000) * 10_000n, 40);

it.each([
  [
    'mail of Outlook, with a document in it',
    'offer.msg',
    container({
      '__properties_version1.0': SENT,
      '__substg1.0_0037001F': wide('Offer for Zoë'),
      '__substg1.0_1000001F': wide('See below'),
      '__attach_version1.0_#00000000/__substg1.0_3707001F': wide('lease.docx'),
      '__attach_version1.0_#00000000/__substg1.0_37010102': readFileSync(pathOfDocument('lease.docx')),
    }),
    ['Subject: Offer for Zoë', 'Date: 2024-05-14', 'See below', '## Attached file: lease.docx', 'Tenant'],
  ],
  [
    'text of an old Russian program',
    'old.rtf',
    Buffer.from(
      String.raw`{\rtf1\ansicpg1251{\fonttbl{\f0 Arial;}}\f0 \'cf\'f0\'e8\'e2\'e5\'f2, 4 \u8364 ? {\*\x Hidden}}`,
    ),
    ['Привет, 4 €'],
  ],
  [
    'page that a web application calls a Word document',
    'minutes.doc',
    Buffer.from('<html><head><style>p{}</style></head><body><p>Paid 1250&#32;&euro;</p></body></html>'),
    ['Paid 1250 €'],
  ],
  [
    'plain text that a script calls a document',
    'notes.docx',
    Buffer.from('# Notes\n\nPaid 1250'),
    ['# Notes\n\nPaid 1250'],
  ],
  [
    'page that a web application calls a spreadsheet',
    'orders.xls',
    Buffer.from('<table><tr><td>Müller</td><td>1.234,50</td><td>007</td><td>3-4</td></tr></table>'),
    ['| Müller | 1.234,50 | 007 | 3-4 |'],
  ],
  [
    'table of a German program',
    'till.xls',
    Buffer.from('Müller\t1.234,50\t01067', 'latin1'),
    ['| Müller | 1.234,50 | 01067 |'],
  ],
])('reads a %s', async (_, name, bytes, pieces) => {
  const { text } = (await readDocument(name, bytes))!;
  for (const piece of pieces) expect(text).toContain(piece);
  expect(text).not.toMatch(/Hidden|p\{/);
});

test('takes no program for a text, whatever it is called', async () => {
  expect(await readDocument('a.docx', Buffer.from('MZ\0\0 program'))).toBeUndefined();
});

test('refuses an archive that unpacks to much more than it has', () => {
  const archive = new Archive(pack({ first: Buffer.alloc(600), second: Buffer.alloc(600) }), 1000);
  expect(archive.read('first')).toHaveLength(600);
  expect(() => archive.read('second')).toThrow('unpacks to more');
});

it.each([
  ['much memory', { seconds: 60, megabytes: 40 }, 'more memory'],
  ['long', { seconds: 0.05, megabytes: 1500 }, 'longer than 0.05 s'],
])('gives up on a document that takes %s', async (_, limits, reason) => {
  const path = join(folder, 'large.docx');
  writeFileSync(path, word(`<w:p><w:t>${'a'.repeat(60_000_000)}</w:t></w:p>`));
  const answer = await readOfficeFile(path, limits).then((document) => document?.text.length, messageOf);
  expect(answer).toContain(reason);
});
