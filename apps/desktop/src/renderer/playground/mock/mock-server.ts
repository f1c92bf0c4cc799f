/*
 * Holds the sessions of one window and turns calls into session events, all sent through the emit
 * function from the constructor. A message starts a scripted turn that runs in the background and
 * asks, before each event, whether it is still the current one. A permission question pauses that
 * turn until answer is called with the question's id.
 */
import type { Message } from '@velto/core/index';
import type { SessionCommand, SessionEvent } from '@velto/shared/protocol/sessions';
import type { Session } from '../../../shared/types.ts';
import { playTurn, type Emit } from './mock-turn.ts';

const RATE_LIMIT = {
  code: 'rate_limited',
  title: 'Rate limit reached',
  message: 'Anthropic asks to wait a minute.',
  canRetry: true,
  details: ['Status: 429', 'Request: req_01'],
};

/**
 * Gives undefined for commands that have no event here; command then emits nothing.
 */
function eventOf(sessionId: string, command: SessionCommand): SessionEvent | undefined {
  switch (command.type) {
    case 'flag':
      return { type: 'session_flagged', sessionId };
    case 'unflag':
      return { type: 'session_unflagged', sessionId };
    case 'archive':
      return { type: 'session_archived', sessionId };
    case 'unarchive':
      return { type: 'session_unarchived', sessionId };
    case 'rename':
      return { type: 'name_changed', sessionId, name: command.name };
    case 'setSessionStatus':
      return { type: 'session_status_changed', sessionId, sessionStatus: command.state };
    case 'setLabels':
      return { type: 'labels_changed', sessionId, labels: command.labels };
    case 'setSources':
      return { type: 'sources_changed', sessionId, enabledSourceSlugs: command.sourceSlugs };
    case 'setConnection':
      return { type: 'connection_changed', sessionId, connectionSlug: command.connectionSlug };
    case 'updateWorkingDirectory':
      return { type: 'working_directory_changed', sessionId, workingDirectory: command.dir };
    default:
      return undefined;
  }
}

/** Chats that answer commands with their events, and a message with a whole turn. */
export class MockServer {
  readonly #sessions: Map<string, Session>;
  readonly #emit: Emit;
  /** The message that each chat is answering. A turn ends as soon as its own is no longer here. */
  readonly #running = new Map<string, Message>();
  /**
   * The resolve function of each open question, by request id. Calling it lets the turn go on.
   */
  readonly #answers = new Map<string, (isAllowed: boolean) => void>();

  constructor(sessions: Session[], emit: Emit) {
    this.#sessions = new Map(sessions.map((session) => [session.id, session]));
    this.#emit = emit;
  }

  /**
   * Copies with the messages left out; get returns the stored session with its messages, or null
   * for an unknown id.
   */
  list = () => [...this.#sessions.values()].map((session) => ({ ...session, messages: [] }));
  get = (id: string) => this.#sessions.get(id) ?? null;
  remove = (id: string) => void this.#sessions.delete(id);

  create(workspaceId: string): Session {
    const session = {
      id: crypto.randomUUID(),
      workspaceId,
      workspaceName: '',
      lastMessageAt: Date.now(),
      messages: [],
      isProcessing: false,
      messageCount: 0,
    };
    this.#sessions.set(session.id, session);
    return session;
  }

  send(sessionId: string, text: string, optimisticMessageId?: string): void {
    const message: Message = { id: `u-${Date.now()}`, role: 'user', content: text, timestamp: Date.now() };
    // Replacing the entry also ends a turn that this chat was still playing, because that turn's
    // message is no longer the one stored.
    this.#running.set(sessionId, message);
    this.#emit({ type: 'user_message', sessionId, message, status: 'accepted', optimisticMessageId });
    // Any text with 'error' in lower case gets the rate limit error in place of a turn.
    if (text.includes('error')) return this.#emit({ type: 'typed_error', sessionId, error: RATE_LIMIT });
    // Compares the objects, not their ids: ids come from the clock, so two messages within one
    // millisecond would share one. After stop the entry is undefined, which differs too.
    const isStopped = () => this.#running.get(sessionId) !== message;
    void playTurn({
      sessionId,
      emit: this.#emit,
      isStopped,
      // A stopped turn gets false at once, without a question being shown.
      askPermission: async (command) => !isStopped() && this.#ask(sessionId, command),
    });
  }

  stop(sessionId: string): void {
    const message: Message = {
      id: `i-${Date.now()}`,
      role: 'info',
      content: 'Response interrupted',
      timestamp: Date.now(),
    };
    // Emitted directly, so it gets through although the turn itself falls silent.
    this.#emit({ type: 'interrupted', sessionId, message });
    this.#running.delete(sessionId);
  }

  answer(requestId: string, isAllowed: boolean): boolean {
    this.#answers.get(requestId)?.(isAllowed);
    // True only if the question was still open; a second answer to it finds nothing and gives
    // false.
    return this.#answers.delete(requestId);
  }

  command(sessionId: string, command: SessionCommand): void {
    const event = eventOf(sessionId, command);
    if (event) this.#emit(event);
  }

  #ask(sessionId: string, command: string): Promise<boolean> {
    const requestId = `p-${Date.now()}`;
    const request = { requestId, sessionId, toolName: 'Bash', type: 'bash' as const, command, description: '' };
    this.#emit({ type: 'permission_request', sessionId, request });
    // Settles through answer alone; there is no timeout.
    return new Promise((resolve) => this.#answers.set(requestId, resolve));
  }
}
