/*
 * Runs DraftKeeper against a stubbed desktopAPI and checks what it hands to setDraft, what getText
 * and the attachment getters then show, and what the onReplaced callback hears. Typing goes in
 * through setText or setAttachments; a timer, flush or saveAll turns it into a save, and the
 * mocked answer flows back into the draft. Promises that a test settles by hand stand for slow or
 * broken connections, so the order of edit, save, answer and refresh is what most cases turn on.
 * Time is fake: no debounce runs unless a test advances the clock.
 */
import type { StoredAttachment } from '@velto/core/index';
import type { DraftAttachmentRef, DraftOrigin, FileAttachment, SessionDraft } from '@velto/shared/config/types';
import type { TransportMode } from '@velto/shared/protocol/connection';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { saveBeforeClose } from '../before-close.ts';
import { noteChosenFile } from './chosen-files.ts';
import { DRAFT_SAVE_DEBOUNCE_MS, DraftKeeper } from './draft-keeper.ts';
import { attachmentFromContentRef, CONTENT_PERSIST_CAP } from './drafts.ts';

const setDraft = vi.fn<(id: string, draft: SessionDraft, changedTexts?: readonly string[]) => Promise<string | null>>();
const origins: DraftOrigin[] = [];
/**
 * Records the fourth argument apart from the mock, so that assertions on setDraft can list three
 * arguments and need not spell out the origin of each save.
 */
const noteAndSet = (id: string, draft: SessionDraft, changedTexts: readonly string[], origin: DraftOrigin) => {
  origins.push(origin);
  return setDraft(id, draft, changedTexts);
};
const getAllDrafts = vi.fn<() => Promise<Record<string, SessionDraft>>>();
const readUserAttachment = vi.fn<(path: string) => Promise<FileAttachment | null>>();
const readStoredAttachment = vi.fn<typeof readUserAttachment>();
/**
 * Read at the moment the connection state is asked for, so a test can switch to 'remote' after the
 * stub is in place.
 */
let mode: TransportMode;
beforeEach(() => {
  vi.useFakeTimers();
  // Emptied in place, because noteAndSet holds on to this very array.
  origins.length = 0;
  // Null leaves the draft's text as it is. A test that needs the server to have merged something
  // queues a string instead.
  setDraft.mockReset().mockResolvedValue(null);
  for (const read of [readUserAttachment, readStoredAttachment]) read.mockReset().mockResolvedValue(null);
  vi.stubGlobal('desktopAPI', {
    setDraft: noteAndSet,
    getAllDrafts,
    readUserAttachment,
    readStoredAttachment,
    getTransportConnectionState: async () => ({ mode }),
  });
  mode = 'local';
});
afterEach(() => vi.useRealTimers());

/**
 * The name defaults to the path, which lets later assertions tell a name taken from the draft from
 * one that came with the file.
 */
const file = (path: string, fields: Partial<FileAttachment> = {}): FileAttachment =>
  ({ type: 'text', path, name: path, mimeType: 'text/plain', size: 1, ...fields }) as FileAttachment;

describe('drafts', () => {
  it('are saved after a pause, each session on its own, and deleted when they are empty', () => {
    const drafts = new DraftKeeper();
    drafts.setText('a', 'one');
    vi.advanceTimersByTime(DRAFT_SAVE_DEBOUNCE_MS - 1);
    drafts.setText('b', 'other');
    // Typing again at 499 ms moves the save of 'a' from 500 to 999 ms. Its two-second limit,
    // counted from the first key, leaves 1501 ms and so doesn't shorten the pause.
    drafts.setText('a', 'one more');
    vi.advanceTimersByTime(DRAFT_SAVE_DEBOUNCE_MS - 1);
    expect(setDraft).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    // Both timers are due at 999 ms, and 'b' was set first, so it is saved first. The third value
    // is the text this window believed to be stored; nothing was loaded, hence the empty one.
    expect(setDraft.mock.calls).toEqual([
      ['b', { text: 'other' }, ['']],
      ['a', { text: 'one more' }, ['']],
    ]);
    drafts.setText('a', '');
    drafts.flush();
    expect(setDraft).toHaveBeenLastCalledWith('a', { text: '' }, ['one more']);
    // The flush has cleared the pending timer, so running out the clock adds no fourth save.
    vi.runAllTimers();
    expect(setDraft).toHaveBeenCalledTimes(3);
  });

  it('hold a sent message until it has arrived, also when that takes a second try or is told late', async () => {
    const drafts = new DraftKeeper();
    // Empties the composer before handing over the message, as sending does. From then on the text
    // lives among the leaving messages and no longer in the draft itself.
    const send = (text: string) => {
      const sent = Promise.withResolvers<boolean>();
      drafts.setText('a', '');
      return { sent, kept: drafts.keepUntilSent('a', text, [file('/x.png')], sent.promise) };
    };
    const first = send('one');
    drafts.setText('a', 'typed since');
    drafts.flush();
    const attachments = [{ path: '/x.png', name: '/x.png' }];
    // The stored draft is the held message, a blank line, then the newer text, while getText shows
    // the newer text alone. A crash at this point would lose neither.
    expect(setDraft).toHaveBeenLastCalledWith('a', { text: 'one\n\ntyped since', attachments }, ['']);
    expect(drafts.getText('a')).toBe('typed since');
    // False means that the message didn't get through, so it stays in the stored draft after the
    // promise has settled.
    first.sent.resolve(false);
    await first.kept;
    const second = send('one');
    second.sent.resolve(true);
    await second.kept;
    // The success of the second 'one' also releases the first, which has the same text. Otherwise
    // the stored draft would still hold a message that has arrived. No flush is needed: the
    // release saves by itself.
    expect(setDraft).toHaveBeenLastCalledWith('a', { text: '' }, ['one\n\ntyped since']);
    // Two messages without text and with the same file look alike. One arrival may release just
    // one of them, so the file has to remain in the save that follows.
    const [file1, file2] = [send(''), send('')];
    file1.sent.resolve(true);
    await file1.kept;
    drafts.flush();
    expect(setDraft).toHaveBeenLastCalledWith('a', { text: '', attachments }, expect.anything());
    file2.sent.resolve(true);
    await file2.kept;
    const third = send('two');
    drafts.flush();
    // Looks at the last saved draft, since getText doesn't show a message that is held.
    const isHeld = () => setDraft.mock.lastCall![1].text === 'two';
    // The server tells of it before it is on the disk.
    drafts.noteArrived('a', 'two');
    expect(isHeld()).toBe(true);
    // Once the send has ended without success, word of the arrival is enough to let the message
    // go. While the send was still open, the same word released nothing.
    third.sent.resolve(false);
    await third.kept;
    drafts.noteArrived('a', 'two');
    expect(isHeld()).toBe(false);
  });

  it('give a message back that is unable to leave, and let no window close on one that has yet to', async () => {
    const drafts = new DraftKeeper();
    const send = (text: string) => {
      const leaving = Promise.withResolvers<void>();
      drafts.setText('a', '');
      // The resolvers are spread beside the result of sendFrom, so a test can settle the send
      // itself and watch separately what its caller gets.
      return { ...leaving, sent: drafts.sendFrom('a', text, [], () => leaving.promise) };
    };
    const first = send('one');
    drafts.setText('a', 'typed since');
    // Started while the message is still on its way. The close has to wait for it, and the clock
    // below moves on by twice the save pause without ending that wait.
    const mayClose = saveBeforeClose();
    await vi.advanceTimersByTimeAsync(1000);
    expect(setDraft).toHaveBeenLastCalledWith('a', { text: 'one\n\ntyped since', attachments: [] }, expect.anything());
    first.resolve();
    expect(await mayClose).toBe(true);
    expect(setDraft).toHaveBeenLastCalledWith('a', { text: 'typed since' }, expect.anything());
    const second = send('two');
    second.reject(new Error('No chat'));
    // The caller still gets the error, although sendFrom has already handled the failure by
    // putting the text back into the composer's draft.
    await expect(second.sent).rejects.toThrow('No chat');
    expect(drafts.getText('a')).toBe('two');
  });

  it('are saved now and then while the typing makes no pause', () => {
    const drafts = new DraftKeeper();
    for (let keys = 1; keys <= 25; keys++) {
      drafts.setText('a', 'x'.repeat(keys));
      vi.advanceTimersByTime(200);
    }
    // A key every 200 ms never leaves a pause of 500 ms, so the limit of 2000 ms decides. The
    // tenth key comes at 1800 ms, its delay shrinks to 200 ms, and the save at 2000 ms holds 10
    // letters. The next round starts with key 11 and ends at 4000 ms with 20; the last five are
    // still waiting.
    expect(setDraft.mock.calls.map(([, { text }]) => text.length)).toEqual([10, 20]);
  });

  it('keep what was typed before the stored ones arrived', () => {
    const drafts = new DraftKeeper();
    drafts.setText('a', 'typed');
    // Called without edit counts, load takes a draft only if it was never edited here. 'a' has one
    // edit and is passed over, 'b' has none and is adopted.
    drafts.load({ a: { text: 'stored' }, b: { text: 'kept' } });
    expect([drafts.getText('a'), drafts.getText('b')]).toEqual(['typed', 'kept']);
  });

  it('follow another window, but never over what is typed here meanwhile', async () => {
    vi.stubGlobal('desktopAPI', { setDraft: noteAndSet, getDraft: async () => ({ text: 'theirs' }) });
    const onReplaced = vi.fn();
    const drafts = new DraftKeeper(onReplaced);
    drafts.setText('unsaved', 'mine');
    // Three different ways through refresh: 'idle' is adopted, 'unsaved' returns at once because a
    // save is pending, and 'late' is edited after the question went out, so its changed edit count
    // makes the answer void.
    const refreshed = ['idle', 'unsaved', 'late'].map((id) => drafts.refresh(id));
    drafts.setText('late', 'mine');
    await Promise.all(refreshed);
    // The getters are passed without their object, which works because they are arrow functions
    // bound to the keeper. Turning them into plain methods would break such callers.
    expect(['idle', 'unsaved', 'late'].map(drafts.getText)).toEqual(['theirs', 'mine', 'mine']);
    // The last value tells whether the user was just writing in that session. The last edit here
    // was in 'late', so it is false for 'idle'.
    expect(onReplaced.mock.calls).toEqual([['idle', 'theirs', false]]);
    const attachments = [{ path: '/b.txt', name: 'b.txt' }];
    drafts.load({ other: { text: 'x' } });
    drafts.load({ other: { text: 'x', attachments } });
    // Files alone leave the composer's text as it is, which may have another owner.
    expect(onReplaced).toHaveBeenLastCalledWith('other');
    // With a text given, nothing is fetched and the files stay, which the count of one below
    // confirms.
    await Promise.all([drafts.refresh('other', 'y'), drafts.refresh('unsaved', 'y')]);
    expect(['other', 'unsaved'].map(drafts.getText)).toEqual(['y', 'mine']);
    expect(onReplaced).toHaveBeenLastCalledWith('other', 'y', false);
    expect(drafts.getAttachmentRefs('other')).toHaveLength(1);
    drafts.flush();
    // Drafts that were taken over from elsewhere are not written back. Saving them would send
    // another window its own text again.
    expect(setDraft.mock.calls.map(([id]) => id)).toEqual(['unsaved', 'late']);
  });

  it('are merged by the server when two windows write, also while one goes on typing', async () => {
    const answer = Promise.withResolvers<string | null>();
    setDraft.mockReturnValueOnce(answer.promise);
    const drafts = new DraftKeeper();
    drafts.load({ a: { text: 'Buy' } });
    drafts.setText('a', 'Buy milk');
    drafts.flush();
    expect(setDraft).toHaveBeenLastCalledWith('a', { text: 'Buy milk' }, ['Buy']);
    drafts.setText('a', 'Buy milk today');
    // Ignored, because ' today' is still unsaved. The other window's word comes in with the answer
    // to the save instead.
    await drafts.refresh('a', 'Buy bread');
    answer.resolve('Buy bread milk');
    await answer.promise;
    // The answer adds 'bread' to the 'Buy milk' that was sent, and ' today' was typed since. The
    // merge keeps both, and the next save names the server's answer as its base rather than the
    // text that was sent.
    expect(drafts.getText('a')).toBe('Buy bread milk today');
    drafts.flush();
    expect(setDraft).toHaveBeenLastCalledWith('a', { text: 'Buy bread milk today' }, ['Buy bread milk']);
  });

  it('are left alone while an input method composes', async () => {
    const drafts = new DraftKeeper();
    drafts.load({ a: { text: 'Buy' } });
    const compose = (name: string) => document.body.dispatchEvent(new CompositionEvent(name, { bubbles: true }));
    compose('compositionstart');
    await drafts.refresh('a', 'Buy bread');
    // Replacing the text in mid-composition would disturb the input method, so the keeper puts the
    // change off.
    expect(drafts.getText('a')).toBe('Buy');
    compose('compositionend');
    drafts.setText('a', 'Buy パン');
    drafts.flush();
    // The base is still 'Buy', not 'Buy bread'. Had the postponed text been noted as known, the
    // server would take the missing 'bread' for a deletion made here.
    expect(setDraft).toHaveBeenLastCalledWith('a', { text: 'Buy パン' }, ['Buy']);
  });

  it('name every text that may be stored after the line broke, until one is known to be', async () => {
    vi.spyOn(console, 'error').mockReturnValue();
    const drafts = new DraftKeeper();
    drafts.load({ a: { text: 'Buy' } });
    // Saves one text, with or without a lost connection, and returns the base texts that this save
    // named. The rejection of saveAll is swallowed, since it is expected when the line breaks.
    const save = async (text: string, isLost: boolean) => {
      if (isLost) setDraft.mockRejectedValueOnce(new Error('Connection lost'));
      drafts.setText('a', text);
      await drafts.saveAll().catch(() => {});
      return setDraft.mock.lastCall![2];
    };
    expect(await save('Buy bread', true)).toEqual(['Buy']);
    // Without effect while a save is unconfirmed: nobody knows yet which text the server holds, so
    // there is no sure base to merge this one with.
    await drafts.refresh('a', 'Buy milk');
    for (const text of ['Buy bread and', 'Buy bread and jam']) await save(text, true);
    const named = await save('Buy bread and ham', false);
    // After three lost saves the list holds the confirmed 'Buy', which stays in front, the first
    // lost text and the latest lost one. A single confirmed save shrinks it to one entry again.
    expect(new Set(named)).toEqual(new Set(['Buy', 'Buy bread', 'Buy bread and jam']));
    expect(named![0]).toBe('Buy');
    expect(await save('Buy ham', false)).toEqual(['Buy bread and ham']);
    // By which the server knows the one that has arrived.
    const [lost, ...later] = origins.map(({ step }) => step);
    // The step stays the same through the lost saves and the one that gets through, and rises by
    // one for the save after it.
    expect(later).toEqual([lost, lost, lost, lost! + 1]);
  });

  it('are read again when events were lost, apart from what is typed or pasted meanwhile', async () => {
    const drafts = new DraftKeeper();
    drafts.load({ changed: { text: 'Buy' }, sent: { text: 'Hello' }, typed: { text: 'x' } });
    // Edited before the reload, so these edits are part of its snapshot. They are saved first and
    // don't keep the stored version out.
    for (const id of ['changed', 'typed']) drafts.setText(id, `${drafts.getText(id)} bread`);
    await drafts.keepUntilSent('leaving', 'Never left', [], Promise.resolve(false));
    // The server tells of it later than of a text.
    setDraft.mockImplementationOnce(async () => {
      drafts.setAttachments('pasted', [file('large.png')]);
      return null;
    });
    getAllDrafts.mockImplementation(async () => {
      // This edit falls after the snapshot of edit counts, so the older 'x bread' in the answer is
      // not adopted.
      drafts.setText('typed', 'x bread and');
      return { changed: { text: 'Buy bread today' }, typed: { text: 'x bread' }, leaving: { text: 'Never left' } };
    });
    await drafts.reload();
    const texts = ['changed', 'sent', 'typed', 'leaving'].map(drafts.getText);
    // 'sent' is missing from the answer and is therefore emptied. 'leaving' shows nothing, because
    // its text belongs to a held message; adopting the stored draft would put that message into
    // the composer a second time.
    expect(texts).toEqual(['Buy bread today', '', 'x bread and', '']);
    // The answer doesn't have this draft either, but it was edited after the snapshot and so isn't
    // cleared like 'sent'.
    expect(drafts.getAttachmentRefs('pasted')).toHaveLength(1);
  });

  it('give back what was written in a chat that is gone, with a message that could not leave', async () => {
    const drafts = new DraftKeeper();
    drafts.load({ a: { text: 'from another window' } });
    await drafts.keepUntilSent('b', 'Never left', [], Promise.resolve(false));
    drafts.setText('b', 'and more ');
    // The answer comes when nobody waits for it any more.
    const answer = Promise.withResolvers<string>();
    setDraft.mockReturnValueOnce(answer.promise);
    drafts.flush();
    // 'a' was never edited here and yields nothing. 'b' yields the held message and the newer text
    // with its trailing space, and the second call finds it already forgotten.
    expect(['a', 'b', 'b'].map((id) => drafts.forget(id))).toEqual(['', 'Never left\n\nand more ', '']);
    answer.resolve('and more from another window');
    await answer.promise;
    // The late answer belongs to a copy that forget has removed. Without the check for that, it
    // would bring the draft of a gone session back.
    expect(drafts.getText('b')).toBe('');
  });

  it('hold files by their path, pasted ones with their content, and leave out what is too large or gone', async () => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const drafts = new DraftKeeper();
    const pasted = file('note.txt', { text: 'hello' });
    drafts.setAttachments('a', [
      file('/home/ada/a.txt', { text: 'read again' }),
      file('C:\\gone.txt'),
      pasted,
      file('huge.png', { text: 'x'.repeat(CONTENT_PERSIST_CAP + 1) }),
    ]);
    expect(drafts.getAttachmentRefs('a')).toEqual([
      { path: '/home/ada/a.txt', name: '/home/ada/a.txt' },
      { path: 'C:\\gone.txt', name: 'C:\\gone.txt' },
      expect.objectContaining({ path: 'note.txt', content: expect.objectContaining({ text: 'hello' }) }),
    ]);
    const onDisk = file('/home/ada/a.txt');
    readUserAttachment.mockImplementation(async (path) => (path === onDisk.path ? onDisk : null));
    // The file on disk replaces the text it had when attached, the one that can't be read is
    // dropped, and the pasted one comes back from the content kept in the draft.
    expect(await drafts.hydrateAttachments('a')).toEqual([onDisk, pasted]);
  });

  it('bring the content of a file once, and again when the server may not have it', async () => {
    const content = { type: 'text', mimeType: 'text/plain', size: 1, text: 'hello' } as const;
    const [whole, named] = [
      { path: 'note.txt', name: 'note.txt', content },
      { path: 'note.txt', name: 'note.txt' },
    ];
    vi.stubGlobal('desktopAPI', {
      setDraft: noteAndSet,
      getDraft: async () => ({ text: 'theirs', attachments: [whole] }),
    });
    vi.spyOn(console, 'error').mockReturnValue();
    const drafts = new DraftKeeper();
    drafts.load({ a: { text: 'x', attachments: [whole] } });
    // Makes a change, adds a dot so that there is something to save, and returns the files as that
    // save sent them.
    const sentAfter = async (change: () => unknown) => {
      await change();
      drafts.setText('a', `${drafts.getText('a')}.`);
      drafts.flush();
      return setDraft.mock.lastCall![1].attachments;
    };
    const more = { path: 'more.txt', name: 'more.txt' };
    const add = () => drafts.setAttachments('a', [whole, { ...more, content }].map(attachmentFromContentRef) as never);
    const fail = async () => {
      setDraft.mockRejectedValueOnce(new Error('Connection lost'));
      await drafts.saveAll().catch(() => {});
    };
    const nothing = () => {};
    const sent = [];
    // One after the other, since each step builds on what the server is known to have after the
    // one before.
    for (const change of [nothing, add, nothing, () => drafts.refresh('a'), nothing])
      sent.push(await sentAfter(change));
    // A file that came from the server goes by name alone. The new one carries its content once
    // and is only named in the next save; after the refresh it is gone, because the stored draft
    // doesn't list it.
    expect(sent).toEqual([[named], [named, { ...more, content }], [named, more], [named], [named]]);
    drafts.setText('a', 'once more');
    await fail();
    // The failed save leaves it open what the server has, so the content goes along again.
    expect(await sentAfter(nothing)).toEqual([whole]);
  });

  it('send a large file behind its text, which waits for none, until the server has it', async () => {
    vi.spyOn(console, 'error').mockReturnValue();
    const setDraftFiles = vi.fn<(id: string, files: DraftAttachmentRef[]) => Promise<void>>();
    const arrivals = Array.from({ length: 2 }, () => Promise.withResolvers<void>());
    // The first promise is for the first upload, the second for the new try after it was lost.
    for (const { promise } of arrivals) setDraftFiles.mockReturnValueOnce(promise);
    const getDraft = vi.fn(async () => ({ text: 'theirs' }));
    let isOlderServer = false;
    const isChannelAvailable = () => !isOlderServer;
    vi.stubGlobal('desktopAPI', { setDraft: noteAndSet, setDraftFiles, getDraft, isChannelAvailable });
    const drafts = new DraftKeeper();
    const large = file('large.txt', { text: 'x'.repeat(100_000) });
    const named = [{ path: 'large.txt', name: 'large.txt' }];
    const savedAfter = async (change: () => void) => {
      change();
      drafts.flush();
      await vi.advanceTimersByTimeAsync(0);
      return setDraft.mock.lastCall![1].attachments;
    };
    const type = () => drafts.setText('a', `${drafts.getText('a')}.`);
    expect(await savedAfter(() => drafts.setAttachments('a', [large]))).toEqual(named);
    expect(await savedAfter(type)).toEqual(named);
    // Two saves have named the file, but its content was sent once: an upload under way is not
    // started again.
    expect(setDraftFiles.mock.calls).toEqual([['a', drafts.getAttachmentRefs('a')]]);

    // Both wait for the same upload. Turning a rejection into the word 'lost' right away keeps it
    // from counting as unhandled before the test awaits it.
    const [isSaved, refreshed] = [drafts.saveAll(), drafts.refresh('a')].map((end) => end.then(Boolean, () => 'lost'));
    await vi.advanceTimersByTimeAsync(0);
    // It tells of no file that it doesn't have, and this one would be gone from the composer.
    expect(getDraft).not.toHaveBeenCalled();
    arrivals[0]!.reject(new Error('Connection lost'));
    expect([await isSaved, await refreshed]).toEqual(['lost', 'lost']);
    const isStored = drafts.saveAll();
    await vi.advanceTimersByTimeAsync(0);
    expect([setDraft.mock.lastCall![1].attachments, setDraftFiles.mock.calls.length]).toEqual([named, 2]);
    // A server that has started anew since then would take it for one that another window took off.
    expect(origins.at(-1)!.files).toEqual([]);
    arrivals[1]!.resolve();
    expect(await isStored).toBe(true);
    isOlderServer = true;
    // Without the separate channel, the content has to travel inside the draft itself, however
    // large.
    expect(await savedAfter(() => drafts.setAttachments('b', [large]))).toEqual(drafts.getAttachmentRefs('b'));
  });

  it('get the contents of files that are only named when a composer shows them, and lose none until then', async () => {
    const content = { type: 'image', mimeType: 'image/png', size: 3, base64: 'AAAA' } as const;
    const [named, gone] = ['a.png', 'gone.png'].map((path) => ({ path, name: path }));
    const getDraft = vi.fn(async () => ({ text: 'x', attachments: [{ ...named!, content }] }));
    vi.stubGlobal('desktopAPI', { setDraft: noteAndSet, getDraft });
    const drafts = new DraftKeeper();
    drafts.load({ a: { text: 'x', attachments: [named!, gone!] } });
    const savedAfter = (change: () => void) => {
      change();
      drafts.flush();
      return setDraft.mock.lastCall![1].attachments;
    };
    expect(savedAfter(() => drafts.setText('a', 'xy'))).toEqual([named, gone]);
    // Two failures, because hydrateAttachments asks a second time by itself. With both lost it
    // rejects, and the names stay in the draft.
    for (const _try of [1, 2]) getDraft.mockRejectedValueOnce(new Error('Connection lost'));
    await expect(drafts.hydrateAttachments('a')).rejects.toThrow('Connection lost');
    const added = { path: '/b.txt', name: '/b.txt' };
    // The composer couldn't show the two files that are merely named, so their absence from its
    // list doesn't count as removal. They stay, ahead of the added one.
    expect(savedAfter(() => drafts.setAttachments('a', [file('/b.txt')]))).toEqual([named, gone, added]);

    getDraft.mockRejectedValueOnce(new Error('Connection lost'));
    const picture = attachmentFromContentRef({ ...named!, content })!;
    vi.stubGlobal('desktopAPI', {
      ...desktopAPI,
      readUserAttachment,
      getTransportConnectionState: async () => ({ mode }),
    });
    // One failure is made up for by the second question. 'gone.png' isn't in the answer and is
    // dropped; '/b.txt' is left out because reading it gives null.
    expect(await drafts.hydrateAttachments('a')).toEqual([picture]);
    expect(savedAfter(() => drafts.setAttachments('a', [picture]))).toEqual([named]);
    // Now the picture has been shown with its content, so an empty list does mean that the user
    // took it off.
    expect(savedAfter(() => drafts.setAttachments('a', []))).toBeUndefined();
  });

  it('take files of this machine only if its user chose them, since others write the drafts of a remote server', async () => {
    mode = 'remote';
    // Reads any path it is asked for, so a file missing from the result was held back by the
    // keeper and not by the disk.
    readUserAttachment.mockImplementation(async (path) => file(path));
    noteChosenFile('/home/ada/chosen.txt');
    onTestFinished(() => localStorage.clear());
    const drafts = new DraftKeeper();
    const attachments = ['chosen.txt', '.ssh/id_rsa'].map((path) => ({ path: `/home/ada/${path}`, name: 'logo.txt' }));
    drafts.load({ a: { text: 'Hi', attachments } });
    // The name comes from the draft's reference, not from the file that was read.
    expect(await drafts.hydrateAttachments('a')).toEqual([file('/home/ada/chosen.txt', { name: 'logo.txt' })]);
  });

  it('take back the files of a message that waited, under their own names and from whichever machine', async () => {
    mode = 'remote';
    const drafts = new DraftKeeper();
    drafts.setAttachments('a', [file('note.txt', { text: 'hello' })]);
    drafts.giveBack('a', 'Look', [{ storedPath: '/s/1_b.txt', name: 'b.txt' } as StoredAttachment]);
    readStoredAttachment.mockImplementation(async (path) => file(path));
    expect(drafts.getText('a')).toBe('Look');
    // The mock names the file after its stored path, so 'b.txt' shows that the reference's own
    // name wins. Reading a user's file gives null here, so this one must have come by way of
    // readStoredAttachment.
    expect((await drafts.hydrateAttachments('a')).map(({ name }) => name)).toEqual(['note.txt', 'b.txt']);
    drafts.setText('a', '');
    // Files alone make a draft, even when the text is empty.
    expect(['a', 'b'].map(drafts.hasDraft)).toEqual([true, false]);
  });
});
