/*
 * Checks that a session survives the way through its file: header and messages written as lines,
 * read back whole or header alone, with damaged parts left out. Tests that touch the disk work in
 * a fresh temporary folder, whose path and session file stand in two variables that are set before
 * each test. Two small builders supply messages and sessions, so a test names just the fields it
 * is about. The later tests need no file: they call the message conversion and the preview
 * directly.
 */
import { appendFileSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { readHeaderLine, readSessionHeader, readSessionJsonl, writeSessionJsonl } from './jsonl.ts';
import { extractPreview } from './preview.ts';
import { DEFAULT_TOKEN_USAGE, messageToStored, storedToMessage } from '../types.ts';
import type { Message, StoredMessage, StoredSession } from '../types.ts';

let folder: string;
let file: string;
// The quotes must be escaped inside JSON, and "$&" would insert the matched text if the folder's
// name were used as a plain replacement string.
beforeEach(() => {
  // Windows has no quotes in names, and backslashes in each path.
  const name = process.platform === 'win32' ? 'odd name $& é' : 'odd "name" $& é';
  folder = join(mkdtempSync(join(tmpdir(), 'velto-jsonl-')), name);
  mkdirSync(folder);
  file = join(folder, 'session.jsonl');
});
// Removes the parent that mkdtempSync made, so a session folder renamed beside the old one goes
// too.
afterEach(() => rmSync(join(folder, '..'), { recursive: true, force: true }));

/**
 * The type comes after the spread, so `more` can replace the content or timestamp but not the
 * type.
 */
const said = (type: StoredMessage['type'], id: string, more: Partial<StoredMessage> = {}): StoredMessage => ({
  id,
  content: id,
  timestamp: 1,
  ...more,
  type,
});

const session = (messages: StoredMessage[], more: Partial<StoredSession> = {}): StoredSession => ({
  id: 's1',
  workspaceRootPath: join(homedir(), 'work'),
  createdAt: 5,
  lastUsedAt: 5,
  messages,
  tokenUsage: { ...DEFAULT_TOKEN_USAGE, totalTokens: 7 },
  ...more,
});

test('a session comes back as it was written, without the figures of its header', async () => {
  const messages = [said('user', 'u1'), said('assistant', 'a1')];
  const before = Date.now();
  await writeSessionJsonl(file, session(messages, { name: 'Title', labels: ['bug'], workingDirectory: folder }));
  const read = readSessionJsonl(file)!;
  // Two fields differ from what was passed in: sdkCwd falls back to the working directory when the
  // header has none, and lastUsedAt is set anew at the write.
  expect(read).toEqual(
    session(messages, {
      name: 'Title',
      labels: ['bug'],
      workingDirectory: folder,
      sdkCwd: folder,
      lastUsedAt: read.lastUsedAt,
    }),
  );
  expect(read.lastUsedAt).toBeGreaterThanOrEqual(before);
  expect(readFileSync(file, 'utf8')).toContain('"workspaceRootPath":"~/work"');
});

test('the header tells what lists show', async () => {
  // The last assistant message is intermediate, so the final one is the message before it. The
  // info message adds to the count of 4 but does not become the last role.
  const messages = [
    said('user', 'u1'),
    said('assistant', 'final'),
    said('assistant', 'later', { isIntermediate: true }),
    said('info', 'i1'),
  ];
  await writeSessionJsonl(file, session(messages));
  expect(readSessionHeader(file)).toMatchObject({
    messageCount: 4,
    lastMessageRole: 'assistant',
    preview: 'u1',
    lastFinalMessageId: 'final',
    tokenUsage: { totalTokens: 7 },
  });
});

test('the session folder may move, whatever its name', async () => {
  const inside = join(folder, 'data', 'out.csv');
  // A token that the user typed is written with one brace as a JSON escape, so that expanding the
  // folder's path on reading leaves it alone.
  const typed = said('user', 'u1', { content: 'What does {{SESSION_PATH}} stand for?' });
  await writeSessionJsonl(file, session([said('tool', 't1', { toolResult: `saved ${inside}` }), typed]));
  expect(readFileSync(file, 'utf8')).toContain('saved {{SESSION_PATH}}/data/out.csv');
  const moved = join(folder, '..', 'moved "again"');
  renameSync(folder, moved);
  const [saved, asked] = readSessionJsonl(join(moved, 'session.jsonl'))!.messages;
  expect(saved!.toolResult).toBe(`saved ${join(moved, 'data', 'out.csv')}`);
  expect(asked).toEqual(typed);
});

test('what is broken is left out, the rest is read', async () => {
  const malformed = { permissionMode: 'nonsense', labels: 'bug', workingDirectory: 4, lastMessageAt: 'noon' };
  await writeSessionJsonl(file, session([said('user', 'u1')], malformed as never));
  const [header] = readFileSync(file, 'utf8').split('\n');
  // After the header and u1 come a number, a blank line, a second header without a type, a message
  // whose content is an object, and a line cut off in the middle. None of them may end the
  // reading.
  appendFileSync(file, `7\n\n${header}\n{"id":"odd","type":"user","content":{}}\n{"id":"half","content":"cut o`);
  const read = readSessionJsonl(file)!;
  expect(read.messages.map(({ id }) => id)).toEqual(['u1']);
  for (const field of Object.keys(malformed)) expect(read).not.toHaveProperty(field);

  // Above 8.64e15, the last millisecond a Date can hold, so the time is dropped although it is a
  // number.
  const inNanoseconds = 1.79e18;
  writeFileSync(file, header!.replace('"noon"', String(inNanoseconds)));
  expect(readSessionJsonl(file)).not.toHaveProperty('lastMessageAt');

  // In turn: no line at all, blank lines, a line that does not parse, and JSON that is no header.
  for (const text of ['', '\n\n', 'no json\n', '[1]\n']) {
    writeFileSync(file, text);
    expect(readSessionJsonl(file)).toBeUndefined();
    expect(readSessionHeader(file)).toBeUndefined();
  }
  expect(readSessionJsonl(join(folder, 'missing'))).toBeUndefined();
});

test('a header beyond 8192 bytes is only read where the whole line is wanted', async () => {
  // Each "ü" takes two bytes, so the summary alone has 140,000. That is more than the first 8192
  // bytes and two further chunks of 65,536 hold together, so the line is pieced together from
  // several reads.
  await writeSessionJsonl(
    file,
    session([said('user', 'ü'.repeat(9000))], { transferredSessionSummary: 'ü'.repeat(70_000) }),
  );
  expect(readSessionHeader(file)).toBeUndefined();
  const { header, length } = readHeaderLine(file);
  expect(header.transferredSessionSummary).toHaveLength(70_000);
  // The length counts bytes including the line feed, so the rest of the file begins exactly at the
  // first message.
  expect(readFileSync(file).subarray(length).toString()).toMatch(/^{"id":"üü.*}\n$/);
  expect(readSessionJsonl(file)!.messages).toHaveLength(1);
});

test('the status of an older file survives under its new name', () => {
  writeFileSync(file, '{"id":"s1","workspaceRootPath":"~","todoState":"done"}\n');
  expect(readSessionJsonl(file)).toMatchObject({ sessionStatus: 'done', tokenUsage: DEFAULT_TOKEN_USAGE });
});

test('messages change only their role and lose what is transient', () => {
  const message: Message = {
    id: 'a',
    role: 'assistant',
    content: 'x',
    timestamp: 3,
    isStreaming: true,
    isPending: true,
  };
  const extra = { infoLevel: 'warning', parentToolUseId: 'p', unknownField: 1 };
  const stored = messageToStored({ ...message, ...extra } as Message);
  expect(stored).toEqual({ id: 'a', type: 'assistant', content: 'x', timestamp: 3, ...extra });
  expect(storedToMessage(stored)).toMatchObject({ role: 'assistant', timestamp: 3, ...extra });
  // A stored message without a timestamp gets a recent one; 1e12 milliseconds lies in 2001.
  expect(storedToMessage({ id: 'b', type: 'user', content: '' }).timestamp).toBeGreaterThan(1e12);
});

test('of marks and files that another program wrote, only whole ones are read', () => {
  const mark = { id: 'mark', target: { selectors: [{ type: 'text-quote', exact: 'x' }] } };
  // Each entry fails as a mark in its own way, such as a missing target, a null in the body or a
  // quote that is a number. As attachments they fail too, having neither name nor storedPath.
  const odd = [
    null,
    'mark',
    { id: 'a' },
    { ...mark, body: [null] },
    { id: 'b', target: { selectors: [{ exact: 7 }] } },
  ];
  const file = { name: 'a.txt', storedPath: '/a.txt' };
  const read = (fields: object) => storedToMessage({ ...said('user', 'a'), ...fields } as StoredMessage);
  expect(read({ annotations: [...odd, mark], attachments: [...odd, file] })).toMatchObject({
    annotations: [mark],
    attachments: [file],
  });
  expect(read({ annotations: { mark }, attachments: 7 })).toMatchObject({ annotations: [], attachments: [] });
});

test.each(['run', 'answer', 'plan_approval'] as const)('no message of purpose %j is previewed', (purpose) => {
  expect(extractPreview([said('user', 'for the agent', { purpose })])).toBeUndefined();
  expect(extractPreview([said('user', 'u1', { purpose }), said('user', 'u2', { content: 'Mine' })])).toBe('Mine');
});

test.each([
  ['[skill:mine:write] <b>tidy</b>   up\nnotes [file:/a/b c.md]', 'tidy up notes'],
  ['<edit_request>\nchange <x>\n</edit_request>', undefined],
  ['', undefined],
  ['a'.repeat(400), 'a'.repeat(150)],
])('the preview of %.30j', (content, expected) => {
  // The user message "later" is never a substitute: where the first one leaves nothing after
  // cleaning, the preview is undefined.
  expect(extractPreview([said('assistant', 'a0'), said('user', 'u1', { content }), said('user', 'later')])).toBe(
    expected,
  );
});
