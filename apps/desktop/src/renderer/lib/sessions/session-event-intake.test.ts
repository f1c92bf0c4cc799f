import type { Message } from '@velto/core/index';
import type { PermissionRequest, SessionEvent } from '@velto/shared/protocol/sessions';
import { createStore } from 'jotai';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { pendingPermissionsAtom } from '../../atoms/session-requests.ts';
import { addSessionAtom, sessionAtomFamily, sessionMetaMapAtom } from '../../atoms/sessions.ts';
import { createEventProcessor } from '../../event-processor/use-event-processor.ts';
import { createSessionEventIntake } from './session-event-intake.ts';

const session = (id: string, fields: Partial<Session> = {}): Session => ({
  id,
  workspaceId: 'w',
  workspaceName: '',
  lastMessageAt: 0,
  messages: [],
  isProcessing: true,
  ...fields,
});
const call = (id: string): Message =>
  ({
    id,
    role: 'tool',
    content: '',
    timestamp: 1,
    toolUseId: id,
    toolName: 'Write',
    toolInput: { file_path: '/p/notes.md' },
  }) as Message;
const request = (requestId: string, toolUseId: string): PermissionRequest =>
  ({
    requestId,
    sessionId: 's',
    toolUseId,
    toolName: 'Write',
    command: '/p/notes.md',
    description: '',
  }) as PermissionRequest;

let store: ReturnType<typeof createStore>;
const callbacks = {
  trackSessionActivity: vi.fn(),
  restoreInput: vi.fn(),
  showError: vi.fn(),
  onComplete: vi.fn(),
  onPermissionRequest: vi.fn(),
};
const getSessionMessages = vi.fn();
let take: (event: SessionEvent) => void;
beforeEach(() => {
  store = createStore();
  for (const callback of Object.values(callbacks)) callback.mockReset();
  vi.stubGlobal('desktopAPI', { getSessionMessages });
  take = createSessionEventIntake({ store, processor: createEventProcessor(), ...callbacks });
});
afterEach(() => {
  for (const id of ['s', 'new']) sessionAtomFamily.remove(id);
});

const send = (event: Record<string, unknown>) => take({ sessionId: 's', ...event } as unknown as SessionEvent);
const pending = () =>
  store
    .get(pendingPermissionsAtom)
    .get('s')
    ?.map(({ requestId }) => requestId);

describe('events of the server', () => {
  it('bring questions to the window, which go once their call has a result or the turn is over', () => {
    // All about the same file: only the id tells the questions apart.
    const messages = [call('a'), call('b')];
    store.set(addSessionAtom, session('s', { messages }));
    send({ type: 'permission_request', request: request('r1', 'a') });
    send({ type: 'permission_request', request: request('r2', 'b') });
    send({ type: 'permission_request', request: request('r3', 'c') });
    expect(callbacks.onPermissionRequest).toHaveBeenCalledTimes(3);
    // Answered in another window.
    send({ type: 'tool_result', toolUseId: 'b', toolName: 'Write', result: 'ok' });
    expect(pending()).toEqual(['r1', 'r3']);
    send({ type: 'complete' });
    expect(pending()).toBeUndefined();
    expect(callbacks.onComplete).toHaveBeenCalledWith(expect.objectContaining({ id: 's', isProcessing: false }));
  });

  it('do not announce what happens in a hidden session', () => {
    store.set(addSessionAtom, session('s', { hidden: true }));
    send({ type: 'permission_request', request: request('r1', 'x') });
    send({ type: 'complete' });
    expect(callbacks.onPermissionRequest).not.toHaveBeenCalled();
    expect(callbacks.onComplete).not.toHaveBeenCalled();
  });

  it('add a session that another window made, and take away a deleted one', async () => {
    getSessionMessages.mockResolvedValue(session('new', { name: 'From afar' }));
    send({ type: 'session_created', sessionId: 'new' });
    await vi.waitFor(() => expect(store.get(sessionMetaMapAtom).get('new')?.name).toBe('From afar'));
    send({ type: 'session_deleted', sessionId: 'new' });
    expect(store.get(sessionMetaMapAtom).has('new')).toBe(false);
  });

  it('put the texts of stopped messages back into the input', () => {
    store.set(addSessionAtom, session('s'));
    const message = { id: 'i', role: 'info', content: 'Response interrupted', timestamp: 1 };
    send({ type: 'interrupted', message, queuedMessages: ['one', 'two'] });
    expect(callbacks.restoreInput).toHaveBeenCalledWith('s', 'one\n\ntwo');
  });
});
