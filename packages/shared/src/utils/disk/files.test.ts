/*
 * Runs the readers and writers of `files.ts` in a fresh folder for each test, and checks file
 * types and image limits against tables. The tests of atomic writes also count what lies in the
 * folder, because each write makes a temporary file beside its target that has to be gone
 * afterwards, whether the write worked or not.
 */
import {
  chmodSync,
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  atomicWriteFile,
  atomicWriteFileSync,
  getFileType,
  getMimeType,
  readFileAttachment,
  readJsonFileSync,
  validateImageForClaudeAPI,
} from './files.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velto-test-'));
});
afterEach(() => {
  rmSync(folder, { recursive: true });
});

describe('atomic writes', () => {
  it('keep permissions and links', () => {
    const [path, link] = [join(folder, 'a.json'), join(folder, 'link.json')];
    writeFileSync(path, 'old');
    chmodSync(path, 0o600);
    symlinkSync(path, link);
    // The link is resolved first, so the rename replaces `a.json`, and the new file takes over the
    // permissions of the old one.
    atomicWriteFileSync(link, 'new');
    expect(readFileSync(path, 'utf8')).toBe('new');
    expect(lstatSync(link).isSymbolicLink()).toBe(true);
    expect(statSync(path).mode & 0o777).toBe(0o600);
    // The file and its link; a temporary file left behind would be a third.
    expect(readdirSync(folder)).toHaveLength(2);
  });

  it('follow each other where they take their time', async () => {
    const path = join(folder, 'notes.md');
    writeFileSync(path, 'old', { mode: 0o600 });
    const { mode } = statSync(path);
    // The texts shrink from 5,000,000 characters to 4. If the writes ran side by side, the long
    // one could finish after "last" and replace it; the mutex keeps the order of the calls for one
    // path.
    await Promise.all(['x'.repeat(5_000_000), 'y'.repeat(100_000), 'last'].map((text) => atomicWriteFile(path, text)));
    expect(readFileSync(path, 'utf8')).toBe('last');
    expect(statSync(path).mode).toBe(mode);
    await expect(atomicWriteFile(folder, 'x')).rejects.toThrow();
    expect(readdirSync(folder)).toEqual(['notes.md']);
  });

  it('leave nothing behind when they fail', () => {
    expect(() => atomicWriteFileSync(folder, 'x')).toThrow();
    expect(() => atomicWriteFileSync(join(folder, 'missing', 'a'), 'x')).toThrow();
    expect(readdirSync(folder)).toEqual([]);
    // For a target that is itself a folder, the temporary file lies beside it, in the parent,
    // under a name that starts with a dot and the folder's name.
    expect(readdirSync(join(folder, '..')).filter((name) => name.startsWith(`.${basename(folder)}`))).toEqual([]);
  });
});

it('reads JSON with a byte-order mark', () => {
  writeFileSync(join(folder, 'a.json'), '\uFEFF{"a": 1}');
  expect(readJsonFileSync(join(folder, 'a.json'))).toEqual({ a: 1 });
});

// By Node's `extname`, neither `/a.b/Makefile` nor `.env` has an extension: one dot belongs to a
// folder, the other starts the name. `prod.env` does have one.
it.each([
  ['photo.JPG', 'image', 'image/jpeg'],
  ['clip.webm', 'audio', 'audio/webm'],
  ['/a.b/Makefile', 'text', 'application/octet-stream'],
  ['notes.php', 'text', 'application/octet-stream'],
  ['.env', 'text', 'application/octet-stream'],
  ['prod.env', 'text', 'text/plain'],
])('%s is %s, %s', (path, type, mime) => {
  expect([getFileType(path), getMimeType(path)]).toEqual([type, mime]);
});

describe('attachments', () => {
  const read = (name: string, content: string | Buffer) => {
    writeFileSync(join(folder, name), content);
    return readFileAttachment(join(folder, name));
  };

  it('carry text or bytes', () => {
    // Four characters but five bytes, as "ö" takes two in UTF-8.
    expect(read('a.txt', 'höhe')).toMatchObject({ type: 'text', name: 'a.txt', size: 5, text: 'höhe' });
    expect(read('a.svg', 'x')).toMatchObject({ type: 'image', base64: btoa('x') });
    expect([readFileAttachment(folder), readFileAttachment(join(folder, 'missing'))]).toEqual([null, null]);
  });

  it('cut long text and say so', () => {
    // Exactly 100 × 1024 characters, the longest text that stays whole.
    expect(read('a.txt', 'x'.repeat(102_400))?.text).toHaveLength(102_400);
    // 150,000 / 1024 is about 146.5, shown as 146.
    const cut = `${'x'.repeat(102_400)}\n\n[File truncated - showing first 100KB of 146KB]`;
    expect(read('b.txt', 'x'.repeat(150_000))?.text).toBe(cut);
  });

  it('refuse a file over the limit by name', () => {
    expect(read('a.pdf', Buffer.alloc(20 * 1024 * 1024))?.size).toBe(20_971_520);
    const tooLarge = Buffer.alloc(20 * 1024 * 1024 + 1);
    // One byte over the limit still rounds to 20MB, hence the same number on both sides.
    expect(() => read('b.pdf', tooLarge)).toThrow('File too large: b.pdf (20MB > 20MB limit)');
  });
});

// The first row breaks both limits, and the size is reported. A side of 8000 still passes, 8001
// does not. The longer side shrinks to 1568 and the other in proportion: 2000 × 1568 / 3000 gives
// 1045. With one side unknown, even 9000 for the other passes.
it.each([
  [5_242_881, 9000, 9000, { errorCode: 'size_exceeded' }],
  [1, 8001, 10, { errorCode: 'dimension_exceeded' }],
  [1, 8000, 8000, { valid: true, suggestedSize: { width: 1568, height: 1568 } }],
  [1, 3000, 2000, { valid: true, suggestedSize: { width: 1568, height: 1045 } }],
  [1, 1568, 1000, { valid: true }],
  [1, undefined, 9000, { valid: true }],
])('checks an image of %i bytes, %s × %s', (size, width, height, expected) => {
  expect(validateImageForClaudeAPI(size, width, height)).toMatchObject(expected);
});
