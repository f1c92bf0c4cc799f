/*
 * Exercises session bundles on real files: export, validation, import, the moving of paths inside
 * messages, refused files and the size limit, plus the numbering of screenshots. Each test gets a
 * fresh temporary folder as its workspace, which is removed afterwards. Most import tests first
 * export a session they have just created and then change the bundle or the target.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fileWorkFinished } from '../../utils/disk/unfinished-work.ts';
import { relocateSessionPaths } from './bundle-paths.ts';
import { restoreFiles, restoreSession, serializeSession, validateBundle } from './bundle.ts';
import { getSessionPath } from '../paths.ts';
import { listSessionScreenshots, saveSessionScreenshot } from '../screenshots.ts';
import { createSession, loadSession, saveSession } from '../storage.ts';
import type { StoredMessage } from '../types.ts';

let root: string;
beforeEach(() => {
  // The blank in the prefix gets into every stored path, so the round trip also covers a path with
  // blanks.
  root = mkdtempSync(join(tmpdir(), 'velto bundle-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/**
 * `size` can be set apart from the text to declare a wrong one. Its default counts characters,
 * which equals bytes only for ASCII.
 */
const file = (relativePath: string, text = 'x', size = text.length) => ({
  relativePath,
  contentBase64: Buffer.from(text).toString('base64'),
  size,
});

test('a session travels with its files, and its messages find them again', async () => {
  const { id } = await createSession(root, { name: 'Trip' });
  const folder = getSessionPath(root, id);
  const storedPath = join(folder, 'attachments', 'a.txt');
  writeFileSync(storedPath, 'attached');
  // From here to the link, nothing may reach the bundle: a hidden file, the session file's
  // temporary copy, the `tmp` folder and a symbolic link.
  for (const name of ['.hidden', 'session.jsonl.tmp']) writeFileSync(join(folder, name), 'x');
  mkdirSync(join(folder, 'tmp'));
  writeFileSync(join(folder, 'tmp', 'x'), 'x');
  symlinkSync(storedPath, join(folder, 'link'));
  const message: StoredMessage = { id: 'm', type: 'user', content: `see ${storedPath}` };
  const attachment = { id: 'a', type: 'text' as const, name: 'a.txt', mimeType: 'text/plain', size: 8, storedPath };
  await saveSession({ ...loadSession(root, id)!, messages: [{ ...message, attachments: [attachment] }] });

  const bundle = (await serializeSession(root, id))!;
  expect(bundle.files.map(({ relativePath }) => relativePath)).toEqual(['attachments/a.txt']);
  // The trip through JSON shows that the bundle survives being sent as text.
  expect(validateBundle(JSON.parse(JSON.stringify(bundle)))).toBe(true);

  // Import must leave this entry out, or it would stand where the real session file belongs.
  // Loading the messages below proves that it did.
  bundle.files.push(file('session.jsonl', 'replaced'));
  const session = { ...loadSession(root, id)!, id: 'imported', messages: bundle.session.messages };
  await restoreSession(root, session, bundle);
  const [restored] = loadSession(root, 'imported')!.messages;
  const newPath = join(getSessionPath(root, 'imported'), 'attachments', 'a.txt');
  expect(restored!.attachments![0]!.storedPath).toBe(newPath);
  expect(readFileSync(newPath, 'utf8')).toBe('attached');
  // The session file exists by now, and that is what makes the second import fail.
  await expect(restoreSession(root, session, bundle)).rejects.toThrow('already exists');
});

test('an import with a bad file leaves nothing behind', async () => {
  const { id } = await createSession(root);
  // The order matters: `fine.txt` is written before the second file is refused, so there is
  // something to clean up.
  const bundle = { ...(await serializeSession(root, id))!, files: [file('fine.txt'), file('../out.txt')] };
  await expect(restoreSession(root, { ...loadSession(root, id)!, id: 'bad' }, bundle)).rejects.toThrow(
    'Path traversal',
  );
  expect(existsSync(getSessionPath(root, 'bad'))).toBe(false);
});

test('an import makes good one that was cut off, and of two at once one is refused', async () => {
  const { id } = await createSession(root);
  const bundle = { ...(await serializeSession(root, id))!, files: [file('attachments/a.txt')] };
  const session = { ...loadSession(root, id)!, id: 'moved' };
  // A folder without a session file, as an interrupted import leaves it, must not count as an
  // existing session.
  mkdirSync(join(getSessionPath(root, 'moved'), 'attachments'), { recursive: true });
  // Both start before either is awaited. They take turns on the same folder, so the second finds
  // the session file of the first and is rejected.
  const imports = [1, 2].map(() => restoreSession(root, session, bundle));
  // Waits for the registered file work instead of the imports themselves, to show that an import
  // is covered by it.
  await fileWorkFinished();
  expect(loadSession(root, 'moved')).toMatchObject({ id: 'moved' });
  expect((await Promise.allSettled(imports)).map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
});

// A text that is one path may hold blanks; within a sentence a path with a blank stays untouched.
// `s1-2` must not be taken for `s1`. `/review the file /home/...` begins with a slash but is no
// path as a whole, so only the inner one moves. A Windows path gets forward slashes when the new
// folder begins with one.
test.each([
  ['/Users/Ann Lee/ws/sessions/s1/attachments/a b.png', '/new/attachments/a b.png'],
  ['C:\\Users\\Ann Lee\\sessions\\s1\\data\\a.csv', '/new/data/a.csv'],
  ['wrote `/home/ann/ws/sessions/s1/data/x` and /home/ann/ws/sessions/s1.', 'wrote `/new/data/x` and /new.'],
  ['/home/ann/ws/sessions/s1-2/data', '/home/ann/ws/sessions/s1-2/data'],
  ['in /Users/Ann Lee/ws/sessions/s1/data', 'in /Users/Ann Lee/ws/sessions/s1/data'],
  ['/review the file /home/ann/ws/sessions/s1/data/x', '/review the file /new/data/x'],
  ['/ws/sessions/s1/data/a\n/ws/sessions/s1/data/b', '/new/data/a\n/new/data/b'],
])('%s moves to %s', (content, expected) => {
  // The text lies in an array inside an object, so the change has to reach nested values too.
  const message: StoredMessage = { id: 'm', type: 'tool', content: '', toolInput: { nested: [content] } };
  expect(relocateSessionPaths([message], 's1', '/new')[0]!.toolInput).toEqual({ nested: [expected] });
});

// The messages follow the order of the checks: `../x` is refused for its dots before anything else
// about it is looked at.
test.each([
  [file(''), 'Missing or invalid relativePath'],
  [file('../x'), 'Path traversal detected: ../x'],
  [file('a..b.txt'), 'Path traversal detected: a..b.txt'],
  [file('/etc/x'), 'Absolute path not allowed: /etc/x'],
  [file('a\\b'), 'Backslash path separator not allowed: a\\b'],
  [file('a//b'), 'Invalid path (double slash): a//b'],
  [file('a', 'x', 2), 'Size mismatch for a: declared 2, actual 1'],
  [{ ...file('a'), size: -1 }, 'Invalid size for a'],
])('a bundle file is refused: %j', async (entry, problem) => {
  await expect(restoreFiles(root, [entry])).rejects.toThrow(`Invalid bundle file: ${problem}`);
  // Validation comes before any folder or file is made, so a refused first file leaves the target
  // empty.
  expect(readdirSync(root)).toEqual([]);
});

test('on Windows, files of a chat from elsewhere get names that it can hold', async () => {
  // Only the platform's name changes; `sep` and `join` still follow the real system, so the files
  // can be found below `data`.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  await restoreFiles(
    root,
    ['data/12:30?.csv', 'data/aux.txt', 'data/end.'].map((name) => file(name)),
  );
  expect(readdirSync(join(root, 'data')).toSorted()).toEqual(['12_30_.csv', '_aux.txt', 'end']);
});

// Each case replaces one field of a sound bundle: another version, no files, a header without
// `createdAt`, and an id that would lead out of the folder.
test.each([
  { version: 2 },
  { files: undefined },
  { session: { header: { id: 's' }, messages: [] } },
  { session: { header: { id: '../s', createdAt: 1 }, messages: [] } },
])('no session bundle: %j', (change) => {
  const sound = { version: 1, session: { header: { id: 's', createdAt: 1 }, messages: [] }, files: [] };
  // The unchanged bundle is checked along with it, so that a refusal can only come from the
  // change.
  expect([validateBundle(sound), validateBundle({ ...sound, ...change })]).toEqual([true, false]);
});

test('the 40 newest shots stay, and their numbers go on', () => {
  const save = (format?: 'jpeg') => saveSessionScreenshot(root, 's', Buffer.from('x'), format);
  expect(save()).toMatch(/000000\.png$/);
  expect(save('jpeg')).toMatch(/000001\.jpg$/);
  for (let i = 0; i < 40; i++) save();
  // Not a picture, yet its number counts: the next shot is 100, not 42.
  writeFileSync(join(getSessionPath(root, 's'), 'shots', '000099.txt'), '');
  expect(save()).toMatch(/000100\.png$/);
  const names = listSessionScreenshots(root, 's').map(({ filename }) => filename);
  // Numbers 0 to 41 and 100 make 43 shots. The oldest three go, which leaves 3 to 41 and 100,
  // together 40.
  expect([names.length, names[0], names.at(-1)]).toEqual([40, '000003.png', '000100.png']);
  expect(listSessionScreenshots(root, 'none')).toEqual([]);
});

test('a session with more than a bundle can hold gives none, and no incomplete one', async () => {
  const { id } = await createSession(root);
  const path = join(getSessionPath(root, id), 'downloads', 'film.mp4');
  writeFileSync(path, '');
  // Extends the empty file to 3 GiB without writing that content. The export takes the size from
  // the file's metadata and gives up before reading it.
  truncateSync(path, 3 * 1024 ** 3);
  expect(await serializeSession(root, id)).toBeNull();
});
