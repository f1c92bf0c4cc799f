/*
 * Runs the draft store against real files, and the conversation store briefly at the end. The
 * modules are not reloaded between tests, so the drafts in memory are shared and have to be
 * emptied before each one. Many tests compare two views: what the getters return from memory, and
 * what stands in the drafts file and the `draft-attachments` folder. Some rewrite the drafts file
 * directly, which the store notices on its next read as long as it has no unsaved changes.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, expect, it, vi } from 'vitest';
import {
  clearWorkspaceConversation,
  loadWorkspaceConversation,
  loadWorkspacePlan,
  saveWorkspaceConversation,
  saveWorkspacePlan,
} from './conversations.ts';
import {
  deleteSessionDraft,
  fillSessionDraft,
  flushDrafts,
  getAllSessionDrafts,
  getDraftsWithoutContents,
  getSessionDraft,
  setSessionDraft,
} from './drafts.ts';
import { DRAFTS_FILE } from './paths.ts';
import type { SessionDraft } from './types.ts';

let folder: string;
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  // An earlier file of this worker may have left some.
  await Promise.all(Object.keys(getAllSessionDrafts()).map(deleteSessionDraft));
  // Comes after the clearing, whose writes would otherwise land in the new folder.
  folder = freshConfigFolder();
});

/**
 * The path is not absolute, so there is nowhere to read the file from again: without content or a
 * content file, such an attachment doesn't count as whole.
 */
const pasted = { path: 'pasted.png', name: 'pasted.png' };
const content = { type: 'image', mimeType: 'image/png', size: 3, base64: 'AAAA' } as const;

it('keeps a draft until it is empty', async () => {
  // Attachments alone are enough to keep a draft whose text is empty.
  const draft: SessionDraft = {
    text: '',
    attachments: [
      { path: '/a/b.txt', name: 'b.txt' },
      { ...pasted, content },
    ],
  };
  await setSessionDraft('one', draft);
  await setSessionDraft('two', { text: 'Hello', attachments: [] });
  expect(getAllSessionDrafts()).toEqual({ one: draft, two: { text: 'Hello' } });
  await setSessionDraft('one', { text: '' });
  await deleteSessionDraft('two');
  expect(getAllSessionDrafts()).toEqual({});
  // A name that every plain object inherits must not pass for a stored draft.
  expect(getSessionDraft('constructor')).toBeNull();
});

// In turn: a text that is no string, a pasted file without content, an unknown attachment type,
// and attachments that are no list. Each costs its own draft only, not the good one beside it.
it.each([
  { text: 5 },
  { text: 'x', attachments: [pasted] },
  { text: 'x', attachments: [{ ...pasted, content: { ...content, type: 'video' } }] },
  { text: 'x', attachments: {} },
])('leaves out a stored draft that is not whole: %j', (bad) => {
  writeFileSync(DRAFTS_FILE, JSON.stringify({ drafts: { bad, good: { text: 'x' } } }));
  expect(getAllSessionDrafts()).toEqual({ good: { text: 'x' } });
});

it('keeps a copy of a file it cannot read', async () => {
  // JSON that breaks off halfway. The next save replaces the file, so the copy is all that is left
  // of the earlier text.
  writeFileSync(DRAFTS_FILE, '{"drafts": {"a": {"text": "long work"');
  await setSessionDraft('b', { text: 'x' });
  const copy = readdirSync(folder).find((name) => name.startsWith('drafts.json.unreadable-'))!;
  expect(readFileSync(join(folder, copy), 'utf8')).toContain('long work');
});

it('writes a picture once, into a file of its own that goes with the draft', async () => {
  const pictures = join(folder, 'draft-attachments');
  // The inode shows whether a file was replaced by a new one of the same name, which the name
  // alone would hide.
  const written = () => readdirSync(pictures).map((name) => [name, statSync(join(pictures, name)).ino]);
  const type = (text: string) =>
    setSessionDraft('one', { text, attachments: [{ ...pasted, content: { ...content } }] });
  await type('a');
  const first = written();
  await Promise.all([type('ab'), type('abc')]);
  expect([first.length, written()]).toEqual([1, first]);
  const stored = readFileSync(DRAFTS_FILE, 'utf8');
  expect(stored).not.toContain(content.base64);

  // With nothing unsaved in memory, the changed file is read again, and the picture has to be
  // found through its reference.
  writeFileSync(DRAFTS_FILE, stored.replace('"abc"', '"read again"'));
  expect(getSessionDraft('one')).toEqual({ text: 'read again', attachments: [{ ...pasted, content }] });
  await deleteSessionDraft('one');
  expect(written()).toEqual([]);
});

it('keeps what was pasted when it is only named, and leaves out what it never had', async () => {
  const whole = { ...pasted, content };
  await setSessionDraft('one', { text: 'a', attachments: [whole, { path: '/a/b.txt', name: 'b.txt' }] });
  await setSessionDraft('one', { text: 'ab', attachments: [pasted, { path: 'other.png', name: 'other.png' }] });
  expect(getSessionDraft('one')).toEqual({ text: 'ab', attachments: [whole] });
  // The same file is known in session `one`, but only a session's own draft is searched for
  // contents, so here it stays awaited.
  await setSessionDraft('two', { text: 'c', attachments: [pasted] });
  expect(getSessionDraft('two')).toEqual({ text: 'c' });
});

it('waits for what was pasted behind the text that names it, unless it was taken off since', async () => {
  const [mine, other] = ['mine.png', 'other.png'].map((name) => ({ path: name, name }));
  const stored = () => JSON.parse(readFileSync(DRAFTS_FILE, 'utf8')).drafts;
  await setSessionDraft('one', { text: '', attachments: [mine!, other!] });
  // Without text and with nothing but awaited files there is nothing to show yet, so readers get
  // null and the disk gets no entry, though memory still holds the names.
  expect([getSessionDraft('one'), stored()]).toEqual([null, {}]);
  await setSessionDraft('one', { text: 'a', attachments: [mine!] });
  expect(stored()).toEqual({ one: { text: 'a' } });
  const files = [other!, mine!].map((file) => ({ ...file, content }));
  // `other.png` was taken off by the last save, so its content is ignored; session `two` has no
  // draft, and filling must not create one.
  await fillSessionDraft('one', files);
  await fillSessionDraft('two', files);
  await setSessionDraft('one', { text: 'ab', attachments: [mine!] });
  expect(getAllSessionDrafts()).toEqual({ one: { text: 'ab', attachments: [{ ...mine, content }] } });
  expect(stored().one.attachments).toHaveLength(1);
  const previewed = { ...mine!, content: { ...content, thumbnailBase64: 'BBBB' } };
  // The same file with different content replaces what is there, which is how a preview gets in
  // later.
  await fillSessionDraft('one', [previewed]);
  expect(getSessionDraft('one')?.attachments).toEqual([previewed]);

  await setSessionDraft('one', { text: 'ab', attachments: [other!] });
  const large = { ...other!, content: { ...content, base64: 'A'.repeat(5_000_000) } };
  // The delete runs while the content is still being written. `fillIn` looks at the draft again
  // after that, finds it gone, and flushes so that the new content file is removed too.
  await Promise.all([fillSessionDraft('one', [large]), deleteSessionDraft('one')]);
  expect([getAllSessionDrafts(), readdirSync(join(folder, 'draft-attachments'))]).toEqual([{}, []]);
});

it('reads what was pasted only when its draft is opened, and keeps it until then', async () => {
  const path = (name: string) => join(folder, 'draft-attachments', name);
  const attachments = [{ ...pasted, contentFile: 'one.json' }];
  // Same path and name but different sizes: names can't tell these two apart, so even the short
  // form has to carry their contents.
  const twins = [content, { ...content, size: 4 }].map((each) => ({ ...pasted, content: each }));
  mkdirSync(path(''));
  // Not valid JSON, so a read that came too early would lose the attachment.
  for (const name of ['one.json', 'other.json']) writeFileSync(path(name), 'not yet');
  const other = { text: 'b', attachments: [{ ...pasted, contentFile: 'other.json' }] };
  writeFileSync(
    DRAFTS_FILE,
    JSON.stringify({ drafts: { one: { text: 'a', attachments }, other, twins: { text: '', attachments: twins } } }),
  );
  // Any save writes all the drafts, and must keep the content file of one that hasn't been opened.
  await setSessionDraft('new', { text: 'c' });
  await deleteSessionDraft('other');
  expect(getDraftsWithoutContents()).toEqual({
    one: { text: 'a', attachments: [pasted] },
    twins: { text: '', attachments: twins },
    new: { text: 'c' },
  });
  // From here on the content can be read. Saving `one` completes its stored attachment first, and
  // the bare name then picks that up.
  writeFileSync(path('one.json'), JSON.stringify(content));
  await setSessionDraft('one', { text: 'ab', attachments: [pasted] });
  expect(getSessionDraft('one')).toEqual({ text: 'ab', attachments: [{ ...pasted, content }] });
  const kept = readdirSync(path(''));
  expect([kept.includes('one.json'), kept.includes('other.json')]).toEqual([true, false]);
});

it('reads pictures that stand in the file itself, and keeps the text when a picture is gone', () => {
  const old = { text: 'old', attachments: [{ ...pasted, content }] };
  // Refers to a content file that doesn't exist; only the attachment is dropped.
  const lost = { text: 'lost', attachments: [{ ...pasted, contentFile: 'gone.json' }] };
  writeFileSync(DRAFTS_FILE, JSON.stringify({ drafts: { old, lost } }));
  expect(getAllSessionDrafts()).toEqual({ old, lost: { text: 'lost', attachments: [] } });
});

it('tells of a failed write, and makes up for it at the end', async () => {
  // A folder in the place of the temporary file makes the write fail until it is removed.
  mkdirSync(`${DRAFTS_FILE}.tmp`);
  await expect(setSessionDraft('one', { text: 'kept' })).rejects.toThrow('drafts.json');
  expect(getSessionDraft('one')).toEqual({ text: 'kept' });
  rmSync(`${DRAFTS_FILE}.tmp`, { recursive: true });
  // The failed write left the count of written changes behind, so this flush still has something
  // to do.
  await flushDrafts();
  expect(readFileSync(DRAFTS_FILE, 'utf8')).toContain('kept');
});

it('saves what a full drive has refused once there is room, without another word', async () => {
  // Only the timers are faked; the file operations between them run as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    mkdirSync(`${DRAFTS_FILE}.tmp`);
    await expect(setSessionDraft('one', { text: 'kept' })).rejects.toThrow('drafts.json');
    // Fires the retry without its wait of ten seconds. Its own failure is swallowed, so the flush
    // below is what shows that the drive still refuses.
    vi.advanceTimersToNextTimer();
    // It waits for the second try, which fails as well.
    await expect(flushDrafts()).rejects.toThrow('drafts.json');
    rmSync(`${DRAFTS_FILE}.tmp`, { recursive: true });
    vi.advanceTimersToNextTimer();
  } finally {
    // Polling below needs real timers, and a failed check must not leave the fake ones to later
    // tests.
    vi.useRealTimers();
  }
  // Nobody holds the promise of the retry, so its result can only be seen in the file.
  await expect.poll(() => existsSync(DRAFTS_FILE) && readFileSync(DRAFTS_FILE, 'utf8')).toContain('kept');
});

it('saves a conversation without the one tool input that cannot be written', () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const toolInput: Record<string, unknown> = {};
  // An object that contains itself makes `JSON.stringify` throw, first for the whole conversation
  // and then for this message alone.
  toolInput.self = toolInput;
  const messages = [{ type: 'user' }, { type: 'tool', toolName: 'Read', toolInput }];
  saveWorkspaceConversation('ws_1', messages, { input: 1 });
  expect(loadWorkspaceConversation('ws_1')?.messages).toEqual([
    messages[0],
    { ...messages[1], toolInput: { error: '[non-serializable input]' } },
  ]);
  expect(log).toHaveBeenCalledWith(expect.stringContaining('in message 1 toolInput (tool: Read), keys: self'));
});

it('keeps conversations and plans apart by workspace', () => {
  saveWorkspacePlan('ws_1', { steps: ['a'] });
  saveWorkspaceConversation('ws_1', [{ type: 'user' }], null);
  // Conversation and plan are separate files, so the plan of `ws_1` has to survive this.
  clearWorkspaceConversation('ws_1');
  expect([loadWorkspaceConversation('ws_1'), loadWorkspacePlan('ws_1'), loadWorkspacePlan('ws_2')]).toEqual([
    null,
    { steps: ['a'] },
    null,
  ]);
});
