import type { Message } from '@velto/core/index';
import { createStore } from 'jotai';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import * as atoms from './sessions.ts';

/**
 * The role makes a message count as final, and as one that has been sent, unless a test overrides
 * it.
 */
const message = (id: string, fields: Partial<Message> = {}): Message => ({
  id,
  role: 'assistant',
  content: id,
  timestamp: 1,
  ...fields,
});
/**
 * Without a messageCount a chat is below the length at which its end is fetched first, so a load
 * makes one request.
 */
const session = (id: string, messages: Message[] = [], fields: Partial<Session> = {}): Session => ({
  id,
  workspaceId: 'w',
  workspaceName: '',
  lastMessageAt: 100,
  messages,
  isProcessing: false,
  ...fields,
});

const getSessionMessages = vi.fn<(id: string) => Promise<Session | null>>();
let store: ReturnType<typeof createStore>;
beforeEach(() => {
  store = createStore();
  getSessionMessages.mockReset();
  vi.stubGlobal('desktopAPI', { getSessionMessages });
});
afterEach(() => {
  for (const id of ['s1', 's2']) atoms.sessionAtomFamily.remove(id);
  // A promise left here would be handed to the next test that loads the same id, in place of a new
  // request.
  atoms.sessionLoadingPromises.clear();
});

const read = (id: string) => store.get(atoms.sessionAtomFamily(id));
const ids = (id: string) => read(id)?.messages.map((known) => known.id);
const isLoaded = (id: string) => store.get(atoms.loadedSessionsAtom).has(id);

it('still counts the earlier messages of a chat that goes on unopened', () => {
  store.set(atoms.initializeSessionsAtom, [session('s1', [], { messageCount: 40, lastFinalMessageId: 'old' })]);
  // One message is fewer than 40, so the count stays. It is the user's, so no final message is
  // found and the old id stands.
  const update = (known: Session | null) =>
    known && { ...known, messages: [{ ...message('new'), role: 'user' as const }] };
  store.set(atoms.updateSessionAtom, { sessionId: 's1', update });
  expect(store.get(atoms.sessionMetaMapAtom).get('s1')).toMatchObject({ messageCount: 40, lastFinalMessageId: 'old' });
});

it('lists a chat that another window has begun with its first words, and not with those of a run', () => {
  store.set(atoms.initializeSessionsAtom, [session('s1'), session('s2', [], { preview: 'Earlier' })]);
  const messages = [
    message('Verify the result', { role: 'user', purpose: 'run' }),
    message('Mend the build', { role: 'user' }),
  ];
  const update = (known: Session | null) => known && { ...known, messages };
  for (const sessionId of ['s1', 's2']) store.set(atoms.updateSessionAtom, { sessionId, update });
  const previews = [...store.get(atoms.sessionMetaMapAtom).values()].map(({ preview }) => preview);
  expect(previews).toEqual(['Mend the build', 'Earlier']);
});

describe('loading messages', () => {
  it('asks once for all who wait, and not again', async () => {
    store.set(atoms.initializeSessionsAtom, [session('s1', [], { name: 'local' })]);
    getSessionMessages.mockResolvedValue(session('s1', [message('a')], { name: 'stored' }));
    const load = () => store.set(atoms.ensureSessionMessagesLoadedAtom, 's1');
    // The second call gets the promise of the first; the later one finds the session marked as
    // loaded.
    const [first] = await Promise.all([load(), load()]);
    await load();
    expect(getSessionMessages).toHaveBeenCalledTimes(1);
    // Only the messages come from the answer; the name stays the window's.
    expect(first).toMatchObject({ name: 'local', messages: [{ id: 'a' }] });
    expect(store.get(atoms.sessionMetaMapAtom).get('s1')?.lastFinalMessageId).toBe('a');
  });

  it('keeps what it has when the server answers with nothing, and asks again next time', async () => {
    store.set(atoms.initializeSessionsAtom, [session('s1', [message('a'), message('b')])]);
    getSessionMessages.mockResolvedValueOnce(session('s1')).mockResolvedValueOnce(session('s1', [message('c')]));
    await store.set(atoms.ensureSessionMessagesLoadedAtom, 's1');
    // An empty answer doesn't replace messages and doesn't mark the session as loaded.
    expect([ids('s1'), isLoaded('s1')]).toEqual([['a', 'b'], false]);
    await store.set(atoms.forceSessionMessagesReloadAtom, 's1');
    // Both local messages are the assistant's, so neither is kept as unsent.
    expect([ids('s1'), isLoaded('s1')]).toEqual([['c'], true]);
  });

  it('retries after a failure', async () => {
    getSessionMessages.mockRejectedValueOnce(new Error('gone')).mockResolvedValueOnce(session('s1', [message('a')]));
    // The failed promise leaves the map once it settles, so the next call asks anew.
    await expect(store.set(atoms.ensureSessionMessagesLoadedAtom, 's1')).rejects.toThrow('gone');
    await store.set(atoms.ensureSessionMessagesLoadedAtom, 's1');
    expect(ids('s1')).toEqual(['a']);
  });

  it('shows the history to a window that was opened in mid-answer', async () => {
    // Two live messages against three stored ones: the history goes first. The tool call matches
    // by its toolUseId and appears once, under the stored id, and only the streaming answer is
    // appended.
    const live = [message('new', { isStreaming: true }), message('tool', { role: 'tool', toolUseId: 't' })];
    store.set(atoms.initializeSessionsAtom, [session('s1', live, { isProcessing: true })]);
    const stored = [message('u', { role: 'user' }), message('a'), message('x', { role: 'tool', toolUseId: 't' })];
    getSessionMessages.mockResolvedValue(session('s1', stored));
    await store.set(atoms.ensureSessionMessagesLoadedAtom, 's1');
    expect(ids('s1')).toEqual(['u', 'a', 'x', 'new']);
  });
});

describe('the session list', () => {
  it('orders by the last message and forgets the sessions of another workspace', () => {
    store.set(atoms.initializeSessionsAtom, [session('s1'), session('s2', [], { lastMessageAt: 200 })]);
    expect(store.get(atoms.sessionIdsAtom)).toEqual(['s2', 's1']);
    store.set(atoms.initializeSessionsAtom, [session('s2')]);
    // Reading makes a new atom for the id, which finds nothing in the second list.
    expect(read('s1')).toBeNull();
  });

  it('does not list a session because an event of it streamed by', () => {
    store.set(atoms.updateSessionAtom, { sessionId: 's1', update: () => session('s1', [message('a')]) });
    expect(ids('s1')).toEqual(['a']);
    expect(store.get(atoms.sessionMetaMapAtom).size).toBe(0);
  });

  it('takes a whole session as loaded', () => {
    store.set(atoms.replaceLoadedSessionAtom, session('s1', [message('a'), message('b')]));
    // The session brings no count, so the two messages give it.
    expect(store.get(atoms.sessionMetaMapAtom).get('s1')?.messageCount).toBe(2);
    expect(isLoaded('s1')).toBe(true);
  });

  it.each([
    [true, ['s1']],
    [false, ['s1', 's2']],
  ])('refreshes with removeMissing %s', (removeMissing, listed) => {
    store.set(atoms.initializeSessionsAtom, [session('s2')]);
    store.set(atoms.replaceLoadedSessionAtom, session('s1', [message('a')], { sharedUrl: 'u' }));
    // The snapshot has neither messages nor a share. As s1 is loaded, both are taken from the
    // window, while the name and the time are the snapshot's; 300 puts it before s2 with its 100.
    const metas = store.set(atoms.refreshSessionsMetadataAtom, {
      sessions: [session('s1', [], { name: 'new', lastMessageAt: 300 })],
      loadedSessionIds: store.get(atoms.loadedSessionsAtom),
      removeMissing,
    });
    expect(store.get(atoms.sessionIdsAtom)).toEqual(listed);
    expect(metas).toBe(store.get(atoms.sessionMetaMapAtom));
    expect(read('s1')).toMatchObject({ name: 'new', sharedUrl: 'u', messages: [{ id: 'a' }] });
    expect(read('s2') === null).toBe(removeMissing);
  });
});
