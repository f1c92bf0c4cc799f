/*
 * Runs the guard and the download writer against real files in a temporary folder that is made
 * before each test and removed after it. The tests look at both sides of the outcome: the message
 * that would reach the agent, and the files on disk, whose paths they mostly read out of that
 * message. The `guard` helper supplies the session and a tool name, which a test can override.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { noteWorkspaceFolder } from '../disk/workspace-presence.ts';
import { saveBinaryResponse } from './files.ts';
import { guardLargeResult, type GuardOptions } from './guard.ts';

/**
 * The signature yields the extension, and the zero bytes after it are what makes `looksLikeBinary`
 * say yes.
 */
const png = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.alloc(300)]);
/**
 * The first four bytes alone match the signature of a sound; only "WEBP" in bytes 8 to 11 tells
 * the two apart.
 */
const webp = Buffer.concat([Buffer.from('RIFF\x2c\x01\0\0WEBPVP8 '), Buffer.alloc(300)]);
let sessionPath: string;
/**
 * The tool name holds a path separator on purpose: unless it is replaced, the files would land
 * outside their folder.
 */
const guard = (result: string | Buffer, options?: Partial<GuardOptions>) =>
  guardLargeResult(result, { sessionPath, toolName: '../tool', ...options });

beforeEach(() => void (sessionPath = mkdtempSync(join(tmpdir(), 'guard-'))));
afterEach(() => rmSync(sessionPath, { recursive: true }));

// The first text counts as 12,000 tokens, exactly the limit, which still passes; a later test adds
// one letter and gets 12001. "BM" is the signature of a bitmap, so the decoded words match it
// without being one.
it.each([
  ['prose at the limit', 'abc '.repeat(12_000)],
  ['a signed token', JSON.stringify({ token: `eyJ${'a'.repeat(200)}.${'b'.repeat(200)}.c` })],
  ['a hex text', JSON.stringify(['00ff'.repeat(100)])],
  ['encoded words that begin like a bitmap', Buffer.from('BMW and others '.repeat(40)).toString('base64')],
  ['deep nesting', '['.repeat(20_000) + ']'.repeat(20_000)],
])('lets %s pass', async (_name, text) => expect(await guard(text)).toBeUndefined());

// The document is plain text without a zero byte, so its signature alone gives it away.
it.each([
  [png, '[Binary content detected and saved]'],
  [Buffer.from(`%PDF-1.7\n${'1 0 obj <</Type/Catalog>> endobj\n'.repeat(300)}`), '[Binary content detected and saved]'],
  [`data:image/png;base64,${png.toString('base64')}`, '[Base64-encoded binary detected and saved]'],
])('saves a picture or a document (%#)', async (result, head) => {
  const message = (await guard(result))!;
  expect(message).toContain(head);
  // For the data URL the file must hold the decoded picture, not the text that came in.
  expect(readFileSync(/File: (.+)/.exec(message)![1]!)).toEqual(Buffer.isBuffer(result) ? result : png);
});

it.each([webp, webp.toString('base64')])('saves a WebP picture as one, not as a sound (%#)', async (result) => {
  expect(await guard(result)).toMatch(/File: .+\.webp$/m);
});

// Both records hold the same bytes, so they get the same hashed name: two references in the linked
// JSON, one file in the assets folder.
it('links the media inside JSON, equal ones to one file', async () => {
  const image = { data: png.toString('base64'), mimeType: 'image/png' };
  const message = (await guard(JSON.stringify([image, image])))!;
  const linked = JSON.parse(readFileSync(/Linked JSON: (.+)/.exec(message)![1]!, 'utf8'));
  expect(linked[1].data.assetRef).toMatchObject({ jsonPath: '$[1].data', mimeType: 'image/png', ext: '.png' });
  expect(readdirSync(join(sessionPath, 'downloads', 'assets'))).toHaveLength(1);
});

// Without the last letter this text would pass. The rejected promise must not reach the caller,
// but lead to the preview.
it('summarises a long text, and shows its beginning when that fails', async () => {
  const text = `${'abc '.repeat(12_000)}d`;
  expect(await guard(text, { summarize: async () => 'Letters.' })).toMatch(/^\[Large response \(~12001.*Letters\.$/s);
  expect(await guard(text, { summarize: () => Promise.reject(new Error('down')) })).toMatch(/saved to.*Preview:/s);
  // One file for each call, as the text is saved before a summary is asked for.
  expect(readdirSync(join(sessionPath, 'long_responses'))).toHaveLength(2);
});

// Twelve million characters that could be base64, but whose bytes match no signature. The result
// ends up as a long text, and with no `summarize` given it shows a preview.
it('saves a JSON text that holds a large file of an unknown kind', async () => {
  expect(await guard(JSON.stringify({ contentBytes: 'abcd'.repeat(3_000_000) }))).toMatch(/saved to.*Preview:/s);
});

it('never replaces a download', () => {
  for (const name of ['a.pdf', 'a.pdf', '.b', '.b']) saveBinaryResponse(sessionPath, name, png, null);
  expect(readdirSync(join(sessionPath, 'downloads')).sort()).toEqual(['.b', '.b-1', 'a-1.pdf', 'a.pdf']);
});

it('saves nothing into the place of a workspace whose drive is away', () => {
  const workspace = join(sessionPath, 'workspace');
  mkdirSync(workspace);
  // Noting the folder and then removing it imitates a drive that was there and has gone.
  noteWorkspaceFolder(workspace);
  rmSync(workspace, { recursive: true });
  const outcome = saveBinaryResponse(join(workspace, 'sessions', 'a'), 'a.pdf', png, null);
  expect(outcome).toMatchObject({ error: expect.stringContaining('cannot be reached') });
  // An empty listing proves that the recursive creation of folders did not bring the workspace
  // back.
  expect(readdirSync(sessionPath)).toEqual([]);
});
