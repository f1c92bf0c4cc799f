/*
 * Tests the file channels by calling the real handlers against files on disk. One set of handlers,
 * one session and its attachment folder are made at the start and shared by all tests, so stored
 * files pile up from test to test. The first half stores attachments and checks what the model
 * gets, what is kept and what the user is told; the rest covers documents turned into text,
 * reading, writing and searching, and which paths are refused.
 */
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { StoredAttachment } from '@velto/core/index';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { getSessionAttachmentsPath } from '@velto/shared/sessions/paths';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { pathOfDocument, PHOTO } from '@velto/test-kit/documents/words';
import { stubFolder } from '@velto/test-kit/stub-folders';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { toMarkdownTable } from '../../services/documents/blocks.ts';
import { startHandlers, type TestHandlers } from '../handlers-fixture.ts';

const C = RPC_CHANNELS.file;
let handlers: TestHandlers;
let sessionId: string;
let folder: string;

beforeAll(async () => {
  freshConfigFolder();
  handlers = await startHandlers();
  const { manager, workspaceId } = handlers.engine;
  sessionId = (await manager.createSession(workspaceId)).id;
  // The folder on disk is needed to see what a failed store leaves behind.
  folder = getSessionAttachmentsPath(manager.getWorkspaces()[0]!.rootPath, sessionId);
});
afterAll(() => handlers.close());

/**
 * Sends bytes as a window would, in base64 and with an empty path, so the handler has nothing but
 * the content, name and type to go by.
 */
const store = (type: string, name: string, mimeType: string, bytes: Buffer) =>
  handlers.call<StoredAttachment>(C.STORE_ATTACHMENT, sessionId, {
    type,
    name,
    mimeType,
    path: '',
    size: bytes.length,
    base64: bytes.toString('base64'),
  });

const picture = (width: number, height: number, format: 'png' | 'jpeg' = 'png') =>
  sharp({ create: { width, height, channels: 3, background: '#3366cc' } })
    .toFormat(format)
    .toBuffer();

// Both large pictures keep their proportions: 4000 by 3000 is scaled by 0.392 to 1568 by 1176, and
// 9000 by 1000 by 0.888 to 7992 by 888. The small one must come back untouched.
it.each([
  ['a small picture as it is', 800, 600, [800, 600]],
  ['a large one as the model makes use of it', 4000, 3000, [1568, 1176]],
  ['a wide one within what the model accepts', 9000, 1000, [7992, 888]],
])('stores %s', async (_what, width, height, expected) => {
  const bytes = await picture(width, height);
  const stored = await store('image', 'sky.png', 'image/png', bytes);
  const size = await sharp(stored.storedPath).metadata();
  expect([size.width, size.height]).toEqual(expected);
  expect(stored.wasResized).toBe(width !== expected[0]);
  expect(stored.thumbnailBase64).toBeTruthy();
});

it.each([
  [1200, 1200],
  [1650, 1000],
  [1800, 1100],
])('keeps a picture of %i by %i with much detail small enough for its base64', async (width, height) => {
  const raw = { width, height, channels: 3 as const };
  const bytes = await sharp(randomBytes(width * height * 3), { raw })
    .png()
    .toBuffer();
  const { resizedBase64 } = await store('image', 'art.png', 'image/png', bytes);
  expect(resizedBase64!.length).toBeLessThanOrEqual(5 * 1024 * 1024);
});

it('gives models a picture of a kind that they are not shown as one that they are, and keeps the file', async () => {
  // The lowest effort only makes the encoding quick; the test is about the format.
  const bytes = await sharp(await picture(800, 600))
    .avif({ effort: 0 })
    .toBuffer();
  // The model's copy becomes a PNG of the same width, while the stored file must still equal the
  // AVIF byte for byte.
  const { resizedBase64, storedPath } = await store('image', 'sky.avif', 'image/avif', bytes);
  expect(await sharp(Buffer.from(resizedBase64!, 'base64')).metadata()).toMatchObject({ format: 'png', width: 800 });
  expect(readFileSync(storedPath)).toEqual(bytes);
});

it('keeps a photo that it cannot unpack as it is, for the agent to convert', async () => {
  // These bytes are no real picture, so unpacking is bound to fail, and storing must succeed all
  // the same.
  const bytes = Buffer.from('an HEIC');
  const { storedPath } = await store('image', 'IMG_0001.HEIC', 'image/heic', bytes);
  expect(readFileSync(storedPath)).toEqual(bytes);
});

// The pictures are given as functions, so they are read or built only when the test runs.
it.each([
  ['a photo of an iPhone under another name', 'IMG_1.jpg', () => readFileSync(PHOTO)],
  ['a photo that is turned by a note only', 'turned.jpg', turnedPhoto],
])('shows models %s', async (_what, name, read) => {
  const { resizedBase64, thumbnailBase64, storedPath } = await store('image', name, 'image/jpeg', await read());
  const shown = await sharp(Buffer.from(resizedBase64!, 'base64')).metadata();
  // Both cases must end up as an upright JPEG of 64 by 48, though one is not a JPEG inside and the
  // other has its sides swapped in the file.
  expect(shown).toMatchObject({ format: 'jpeg', width: 64, height: 48 });
  expect(thumbnailBase64).toBeTruthy();
  expect(readFileSync(storedPath)).toEqual(await read());
});

/**
 * The pixels are 48 wide and 64 high. Orientation 6 asks viewers for a quarter turn, so the
 * picture counts as 64 by 48, and a reader that ignores the note would get the sides wrong.
 */
function turnedPhoto(): Promise<Buffer> {
  return picture(48, 64, 'jpeg').then((bytes) => sharp(bytes).withMetadata({ orientation: 6 }).toBuffer());
}

/**
 * Just the start of a WAV file, with a size of zero and no sound; it is enough to be recognised by
 * its content.
 */
const WAVE = Buffer.from('RIFF\0\0\0\0WAVEfmt ');

it('tells by its content what a file is, and whether models read it', async () => {
  expect(await store('unknown', 'photo', '', await picture(8, 8))).toMatchObject({ type: 'image' });
  expect(await store('unknown', 'form', '', readFileSync(pathOfDocument('form.pdf')))).toMatchObject({ type: 'pdf' });
  expect(await store('audio', 'memo.wav', 'audio/wav', WAVE)).toMatchObject({ type: 'audio', isOnlyFile: true });
  // The first 300 bytes still begin like a PDF, but the rest is gone, so the beginning alone must
  // not make it count as one.
  const torn = readFileSync(pathOfDocument('form.pdf')).subarray(0, 300);
  // A provider that refuses it once refuses every later message of the chat.
  expect(await store('pdf', 'torn.pdf', 'application/pdf', torn)).toMatchObject({ type: 'office', isOnlyFile: true });
});

// The last column is the note shown to the user, and null means that there is nothing to say. The
// CSV is Latin-1, where the single byte DF is not valid UTF-8, and must still pass without a note.
it.each([
  ['sales.csv', Buffer.from('Stra\xDFe;310', 'latin1'), null],
  ['letter.doc', readFileSync(pathOfDocument('letter.doc')), null],
  ['memo.wav', WAVE, "The model can't read memo.wav. Its agent gets the file and may open it with other programs."],
  [
    'torn.docx',
    readFileSync(pathOfDocument('lease.docx')).subarray(0, 900),
    "torn.docx can't be sent: the file is damaged",
  ],
  ['none.txt', Buffer.alloc(0), "none.txt can't be sent: Cannot attach empty file"],
])('says before %s is sent what becomes of it', async (name, bytes, note) => {
  const file = { type: 'unknown', name, mimeType: '', path: '', size: bytes.length, base64: bytes.toString('base64') };
  expect(await handlers.call(C.CHECK_ATTACHMENT, file)).toBe(note);
});

// Reads a file through each channel and stores the answer unchanged, as a window does. Comparing
// all 150,000 bytes at the end shows a cut or a conversion at either step, even for a file named
// like a text.
it.each([C.READ_USER_ATTACHMENT, C.READ_ATTACHMENT])('%s brings a long table or an archive whole', async (channel) => {
  for (const name of ['sales.csv', 'backup.zip']) {
    const path = join(homedir(), name);
    const bytes = randomBytes(150_000);
    writeFileSync(path, bytes);
    const stored = await handlers.call<StoredAttachment>(
      C.STORE_ATTACHMENT,
      sessionId,
      await handlers.call(channel, path),
    );
    expect(readFileSync(stored.storedPath).equals(bytes)).toBe(true);
  }
});

// The cell "Ada | B" holds the character that separates columns, so it must come out escaped, or
// the row would have three cells instead of two.
it('turns documents into text for the model', async () => {
  const { utils, write } = await import('@e965/xlsx');
  const book = utils.book_new();
  utils.book_append_sheet(
    book,
    utils.aoa_to_sheet([
      ['Name', 'Age'],
      ['Ada | B', 36],
    ]),
    'People',
  );
  const bytes = write(book, { type: 'buffer', bookType: 'xlsx' }) as Buffer;
  const { markdownPath } = await store('office', 'people.xlsx', 'application/xlsx', bytes);
  expect(readFileSync(markdownPath!, 'utf8')).toBe(
    ['## People', '', '| Name | Age |', '| --- | --- |', String.raw`| Ada \| B | 36 |`].join('\n'),
  );
});

it('makes a table of a sheet with very many rows', () => {
  const rows = Array.from({ length: 200_000 }, () => ['x']);
  // The first row serves as the header, and the line of dashes below it is the one extra: 200,000
  // rows give 200,001 lines.
  expect(toMarkdownTable(rows).split('\n')).toHaveLength(rows.length + 1);
});

it('leaves nothing behind of a file that cannot be used', async () => {
  const { utils, write } = await import('@e965/xlsx');
  const empty = utils.book_new();
  utils.book_append_sheet(empty, utils.aoa_to_sheet([]), 'Empty');
  // Earlier tests have left files here, so the folder is compared with this listing and not
  // expected to be empty.
  const before = readdirSync(folder);
  const book = write(empty, { type: 'buffer', bookType: 'xlsx' }) as Buffer;
  // The three files fail at different points: a workbook without cells when converted, a broken
  // picture when processed, and an empty text because it has no bytes.
  await expect(store('office', 'empty.xlsx', 'application/xlsx', book)).rejects.toThrow('Conversion returned empty');
  await expect(store('image', 'no.png', 'image/png', Buffer.from('no picture'))).rejects.toThrow('Failed to store');
  await expect(store('text', 'none.txt', 'text/plain', Buffer.alloc(0))).rejects.toThrow('Cannot attach empty file');
  expect(readdirSync(folder)).toEqual(before);
});

it('reads, writes and finds files below the home folder', async () => {
  const project = join(homedir(), 'project');
  // A folder of the same name inside node_modules, which the search below must leave out.
  mkdirSync(join(project, 'node_modules', 'notes'), { recursive: true });
  mkdirSync(join(project, 'notes'));
  writeFileSync(join(project, 'notes', 'my-notes.md'), 'old');
  const path = join(project, 'notes', 'my-notes.md');
  await handlers.call(C.WRITE, path, 'new');
  // The last argument is the content that the writer believes to be there. The file holds "new" by
  // now, so the write is refused, and the next read shows that nothing was overwritten.
  await expect(handlers.call(C.WRITE, path, 'newer', 'old')).rejects.toThrow('Somebody else');
  expect(await handlers.call(C.READ, '~/project/notes/my-notes.md')).toBe('new');
  // The range asks for 9 bytes from offset 1, but the file has only 3, so the answer ends with the
  // file.
  const part = await handlers.call<Uint8Array>(C.READ_BINARY, path, { from: 1, length: 9 });
  expect(Buffer.from(part).toString()).toBe('ew');
  // The search ignores case, and its paths are relative to the folder searched.
  const found = await handlers.call<{ relativePath: string }[]>(RPC_CHANNELS.fs.SEARCH, project, 'NOTES');
  expect(found.map(({ relativePath }) => relativePath)).toEqual(['notes', 'notes/my-notes.md']);
});

// The plain file shows that the channels work at all; the link beside it has a harmless name, so
// only its target can be the reason for null.
it("attaches no keys of the user's, to which a project's file may be a link", async () => {
  const keys = join(homedir(), '.velto/credentials.enc.unreadable-1');
  writeFileSync(keys, 'the keys');
  const [notes, link] = ['plain.md', 'linked.md'].map((name) => join(homedir(), name)) as [string, string];
  writeFileSync(notes, 'All is well');
  symlinkSync(keys, link);
  for (const channel of [C.READ_ATTACHMENT, C.READ_USER_ATTACHMENT]) {
    expect(await handlers.call(channel, notes)).toMatchObject({ text: 'All is well' });
    expect(await handlers.call(channel, link)).toBeNull();
  }
});

it('reads what a chat works on, wherever its folder lies', async () => {
  const drive = mkdtempSync(join(tmpdir(), 'drive-'));
  const path = join(drive, 'report.md');
  writeFileSync(path, 'All is well');
  // Temporary files may be read anyway, and this one stands for a file elsewhere.
  stubFolder('temporary', homedir());
  // Registered before the first expectation, so the changed environment and the folder are cleared
  // up even if the test fails.
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(drive, { recursive: true });
  });
  // The same path is refused first and allowed later; what changes in between is a session that
  // has the folder as its working directory.
  await expect(handlers.call(C.READ, path)).rejects.toThrow('outside allowed directories');
  const { manager, workspaceId } = handlers.engine;
  await manager.createSession(workspaceId, { workingDirectory: drive });
  expect(await handlers.call(C.READ, path)).toBe('All is well');
});
