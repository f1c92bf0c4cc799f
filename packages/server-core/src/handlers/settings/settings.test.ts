/*
 * Calls the settings handlers as windows do, through clients connected to one running server. All
 * tests share that server, its config folder and its workspace, so a setting stays as an earlier
 * test left it, and each draft test uses a draft name of its own. The draft tests connect a second
 * client, collect what is pushed to it, and compare that with what the server stored. Pushes are
 * waited for, because they may arrive after the answer to the call that caused them.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { PreferencesFile, WorkspaceSettings } from '@velto/shared/protocol/host';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { HandlerDeps } from '../deps.ts';
import { startHandlers, type TestHandlers } from '../handlers-fixture.ts';

let handlers: TestHandlers;
const refreshWindowTitles = vi.fn();
const call = <T>(channel: string, ...args: unknown[]) => handlers.call<T>(channel, ...args);
const read = () => call<WorkspaceSettings>(C.workspace.SETTINGS_GET, handlers.engine.workspaceId);
const update = (key: string, value: unknown) =>
  call(C.workspace.SETTINGS_UPDATE, handlers.engine.workspaceId, key, value);

// The fresh folder must be in place before the handlers start, or they would begin with other
// settings.
beforeAll(async () => {
  freshConfigFolder();
  // The settings handlers use only this one method of the window manager, so the cast stands in
  // for the rest.
  const windowManager = { refreshWindowTitles } as unknown as HandlerDeps['windowManager'];
  handlers = await startHandlers(undefined, { windowManager });
});
afterAll(() => handlers.close());

// Each row holds the key, the value sent and the value expected back. Only the name differs
// between the two, because it is trimmed on its way in.
it.each([
  ['name', '  Research  ', 'Research'],
  ['model', 'claude-opus-4-8', 'claude-opus-4-8'],
  ['enabledSourceSlugs', ['github'], ['github']],
  ['cyclablePermissionModes', ['safe', 'ask'], ['safe', 'ask']],
  ['thinkingLevel', 'high', 'high'],
  ['localMcpEnabled', false, false],
])('keeps the %s of a workspace', async (key, value, stored) => {
  await update(key, value);
  expect(await read()).toMatchObject({ [key]: stored });
});

it('keeps what two windows have changed in the default sources at the same moment', async () => {
  const change = (slugs: string[], basedOn?: string[]) =>
    call(C.workspace.SETTINGS_UPDATE, handlers.engine.workspaceId, 'enabledSourceSlugs', slugs, basedOn);
  await change(['a', 'b']);
  // Both changes start from a and b: one takes out a, the other adds c. Merged against that common
  // base they give b and c, whichever is handled first. Without the base, the later list would
  // simply replace the earlier one.
  await Promise.all([change(['b'], ['a', 'b']), change(['a', 'b', 'c'], ['a', 'b'])]);
  expect(await read()).toMatchObject({ enabledSourceSlugs: ['b', 'c'] });
});

it('has a new name shown by the windows', async () => {
  // Earlier tests have already changed the name and so called the mock.
  refreshWindowTitles.mockClear();
  await update('name', 'Garden');
  await update('localMcpEnabled', true);
  // The second update is there to show that another key leaves the titles alone.
  expect(refreshWindowTitles).toHaveBeenCalledOnce();
});

it('tells the mode that new chats get where the workspace names none', async () => {
  // Null gives up the workspace's own mode, so reading falls back to the application's default. A
  // new chat has to arrive at the same one.
  await update('permissionMode', null);
  const chat = await call<{ permissionMode: string }>(C.sessions.CREATE, handlers.engine.workspaceId);
  expect((await read()).permissionMode).toBe(chat.permissionMode);
});

it('takes only a working directory that is there, and gives it up again', async () => {
  const work = join(homedir(), 'work');
  mkdirSync(work);
  writeFileSync(join(work, 'file'), '');
  // The blanks around the path are trimmed before it is checked and stored, which the read after
  // the loop confirms.
  await update('workingDirectory', ` ${work} `);
  for (const [path, reason] of [
    ['', 'Path is required.'],
    ['work', 'Path must be a'],
    [join(work, 'file'), 'Not a directory'],
    [join(work, 'none'), 'Directory not found'],
  ]) {
    // The expected reasons are only parts of the messages, as toThrow looks for a substring.
    await expect(update('workingDirectory', path)).rejects.toThrow(reason);
  }
  // Four refusals later the first directory is still stored, since a value is checked before
  // anything is written.
  expect(await read()).toMatchObject({ workingDirectory: work });
  await update('workingDirectory', null);
  // The null that was stored must not show up as a value: the key is gone from the answer.
  expect(await read()).not.toHaveProperty('workingDirectory');
});

it('refuses what it does not know', async () => {
  await expect(update('colorTheme', 'x')).rejects.toThrow(
    'Invalid workspace setting key: colorTheme. Valid keys: name',
  );
  await expect(update('defaultLlmConnection', 'none')).rejects.toThrow('LLM connection "none" not found');
  await expect(call(C.settings.SET_DEFAULT_THINKING_LEVEL, 'ultra')).rejects.toThrow('Invalid thinking level: ultra');
  expect(await call(C.settings.SET_DEFAULT_THINKING_LEVEL, 'max')).toEqual({ success: true });
  expect(await call(C.settings.GET_DEFAULT_THINKING_LEVEL)).toBe('max');
  // Reading an unknown workspace gives null, whereas changing one throws.
  expect(await call(C.workspace.SETTINGS_GET, 'made-up')).toBeNull();
});

it('keeps the preferences as their editor wrote them', async () => {
  // Nothing has been saved in the fresh folder yet, so the content is the placeholder for a
  // missing file.
  const { content, exists, path } = await call<PreferencesFile>(C.preferences.READ);
  expect({ content, exists }).toEqual({ content: '{}', exists: false });
  const text = '{\n    "name": "Ada"\n}\n';
  // As some editors save it: the form took such a file for an empty one, and its next save lost the rest.
  writeFileSync(path, `\uFEFF${text}`);
  expect(await call(C.preferences.READ)).toMatchObject({ content: text, exists: true });
  expect(await call(C.preferences.WRITE, text)).toEqual({ success: true });
  // Text that does not parse is answered with a failure instead of a rejected call, and the file
  // keeps what the save before it wrote.
  expect(await call(C.preferences.WRITE, 'no json')).toMatchObject({ success: false });
  expect(readFileSync(path, 'utf8')).toBe(text);
});

it('tells the other windows of a draft, with its text when only that has changed', async () => {
  const other = handlers.connect();
  const told: unknown[] = [];
  other.on(C.drafts.CHANGED, (...args) => told.push(args));
  // Once this call is answered the second client is surely connected, so it misses none of the
  // pushes that follow.
  await other.invoke(C.drafts.GET, 'one');
  const picture = { path: 'a.png', name: 'a.png' };
  const content = { type: 'image', mimeType: 'image/png', size: 3, base64: 'AAAA' };
  // The four saves attach nothing, then a picture with content, then the same picture by path
  // alone, then nothing again. The third counts as unchanged because the stored content still
  // belongs to that path. So the first and third pushes carry the text, while the second and
  // fourth leave it out and the window has to fetch the draft.
  for (const attachments of [undefined, [{ ...picture, content }], [picture], undefined]) {
    await call(C.drafts.SET, 'one', { text: 'x', attachments });
  }
  await vi.waitFor(() => expect(told).toEqual([['one', 'x'], ['one'], ['one', 'x'], ['one']]));
});

it('keeps the words of two windows that write in one draft, and tells both', async () => {
  const other = handlers.connect();
  const told: unknown[] = [];
  other.on(C.drafts.CHANGED, (...args) => told.push(args));
  await other.invoke(C.drafts.SET, 'two', { text: 'Buy' }, ['']);
  expect(await call(C.drafts.SET, 'two', { text: 'Buy bread' }, ['Buy'])).toBeNull();
  // This window still builds on 'Buy' while 'Buy bread' is stored. Its addition ' milk' is merged
  // in, and the answer carries the merged text because it differs from what was sent. The save
  // before it matched what was stored, so its answer was null.
  expect(await other.invoke(C.drafts.SET, 'two', { text: 'Buy milk' }, ['Buy'])).toBe('Buy bread milk');
  expect(await call(C.drafts.GET, 'two')).toEqual({ text: 'Buy bread milk' });
  await vi.waitFor(() => expect(told).toEqual([['two', 'Buy bread']]));
});

it.each([
  ['Buy', 'Buy bread and'],
  ['Buy bread', 'Buy bread and'],
  // Gone on with elsewhere, after the save and without it.
  ['Buy bread today', 'Buy bread today and'],
  ['Buy milk', 'Buy milk bread and'],
])('adds what was written during a broken line to %j, whether or not the last save has arrived', async (now, both) => {
  // With no base named, the stored text counts as the base, so this save simply replaces what the
  // row before left behind.
  await call(C.drafts.SET, 'cut', { text: now });
  // The window cannot tell which of its two texts arrived, so it names both. For 'Buy bread today'
  // the last one that the stored text starts with is 'Buy bread', so only ' and' is added. For
  // 'Buy milk' it is 'Buy', so ' bread and' is added.
  await call(C.drafts.SET, 'cut', { text: 'Buy bread and' }, ['Buy', 'Buy bread']);
  expect(await call(C.drafts.GET, 'cut')).toEqual({ text: both });
});

it('knows what it has from a window whose answers were lost, whoever wrote since', async () => {
  // The step stays at 1 through all three saves, as it would for a window that never got an
  // answer. By the equal step the server knows to go on from that window's last write.
  const since = { window: 'mine', step: 1, files: [] };
  const [list, photo] = ['/list.txt', '/photo.png'].map((path) => ({ path, name: path }));
  const save = (text: string, attachments: unknown[], texts: string[]) =>
    call(C.drafts.SET, 'lost', { text, attachments }, texts, since);
  await call(C.drafts.SET, 'lost', { text: 'Buy' });
  await save('Buy bread', [list], ['Buy']);
  await call(C.drafts.SET, 'lost', { text: 'Buy red bread', attachments: [list, photo] }, ['Buy bread']);
  // The first round is compared with 'Buy bread' and its list, which this window sent last: ' and'
  // is new and the list was taken out. The second adds only ' jam'. Going by the texts named here,
  // the base would be 'Buy', and 'bread' would come twice.
  for (const text of ['Buy bread and', 'Buy bread and jam']) await save(text, [], ['Buy', 'Buy bread']);
  // The photo came from another window and this one never knew of it, so leaving it out does not
  // remove it.
  expect(await call(C.drafts.GET, 'lost')).toEqual({ text: 'Buy red bread and jam', attachments: [photo] });
});

it('keeps what two windows attach, and tells the one that did not know', async () => {
  const [mine, other] = [handlers.connect(), handlers.connect()];
  const told: unknown[] = [];
  mine.on(C.drafts.CHANGED, (...args) => told.push(args));
  const pasted = (base64: string) => {
    const content = { type: 'image', mimeType: 'image/png', size: 3, base64 };
    return { path: 'pasted-image-1.png', name: 'pasted-image-1.png', content };
  };
  await other.invoke(C.drafts.SET, 'both', { text: '', attachments: [pasted('AAAA')] });
  // The empty list of files says that this window knew of no attachment. The picture already
  // stored is therefore kept, not taken for one that was removed.
  const since = { window: 'mine', step: 1, files: [] };
  await mine.invoke(C.drafts.SET, 'both', { text: 'Look', attachments: [pasted('BBBB')] }, [''], since);
  // Both pictures were pasted under the same name but differ in content, so the later one gets a
  // new path.
  const second = { ...pasted('BBBB'), path: 'pasted-image-1 (2).png', name: 'pasted-image-1 (2).png' };
  expect(await call(C.drafts.GET, 'both')).toEqual({ text: 'Look', attachments: [pasted('AAAA'), second] });
  await vi.waitFor(() => expect(told).toEqual([['both']]));
});

it('tells of a pasted file once its content is there, and keeps it whoever writes meanwhile', async () => {
  const other = handlers.connect();
  const told: unknown[] = [];
  other.on(C.drafts.CHANGED, (...args) => told.push(args));
  const [picture, list] = ['large.png', '/list.txt'].map((path) => ({ path, name: path }));
  // The picture is named without content, so the draft waits for it until SET_FILES brings the
  // bytes.
  await call(C.drafts.SET, 'late', { text: 'Look', attachments: [picture] });
  const since = { window: 'other', step: 1, files: [] };
  // This window knows nothing of the waiting picture. Its save adds the list and must not drop the
  // picture.
  await other.invoke(C.drafts.SET, 'late', { text: 'Look', attachments: [list] }, ['Look'], since);
  await call(C.drafts.SET, 'late', { text: 'Look here', attachments: [picture, list] }, ['Look']);
  const file = { ...picture, content: { type: 'image', mimeType: 'image/png', size: 3, base64: 'AAAA' } };
  await call(C.drafts.SET_FILES, 'late', [file]);
  expect(await call(C.drafts.GET, 'late')).toEqual({ text: 'Look here', attachments: [file, list] });
  const all = (...options: unknown[]) => call<Record<string, { attachments: unknown }>>(C.drafts.GET_ALL, ...options);
  // Without contents the picture is still listed, but by path and name alone.
  const answers = await Promise.all([all(), all({ contents: false })]);
  expect(answers.map(({ late }) => late!.attachments)).toEqual([
    [file, list],
    [picture, list],
  ]);
  // The waiting picture is no news yet, so the first push carries just the new text. The second
  // comes once the content is there and sends the window to fetch the draft.
  await vi.waitFor(() => expect(told).toEqual([['late', 'Look here'], ['late']]));
});

it("drops a deleted chat's draft, also one that a window saves too late", async () => {
  const { id } = await call<{ id: string }>(C.sessions.CREATE, handlers.engine.workspaceId);
  await call(C.drafts.SET, id, { text: 'Private' });
  await call(C.sessions.DELETE, id);
  expect(await call(C.drafts.GET, id)).toBeNull();
  // An empty answer would take the words away from the window, which still holds them.
  expect(await call(C.drafts.SET, id, { text: 'Private words' }, ['Private'])).toBeNull();
  // The null above would not prove this alone, since a save that was stored just as sent is
  // answered with null too.
  expect(await call(C.drafts.GET, id)).toBeNull();
});
