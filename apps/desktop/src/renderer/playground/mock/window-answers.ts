import type { Message } from '@velto/core/index';
import type { SessionCommand, SessionEvent } from '@velto/shared/protocol/sessions';
import type { Session } from '../../../shared/types.ts';
import { loadStoredTheme } from '../../lib/theme/stored-theme.ts';
import { mockSources } from '../samples/composer.ts';
import { SAMPLE_LABELS } from '../samples/labels.ts';
import { longChat, sampleSessions } from '../samples/sessions.ts';
import { PLAYGROUND_WORKSPACE, SAMPLE_CONNECTION } from '../samples/workspace.ts';
import type { Answers, MockClient } from './mock-client.ts';
import { playTurn } from './mock-turn.ts';
import { getPiProviderModels } from './provider-models.ts';

const STATUSES = ['backlog', 'todo', 'in-progress', 'needs-review', 'done', 'cancelled'];

function startingSessions(scene: string): Session[] {
  if (scene === 'empty') return [];
  const sessions = sampleSessions();
  if (scene === 'long' && sessions[0]) sessions[0].messages = longChat(1250);
  return sessions;
}

class MockServer {
  #sessions: Map<string, Session>;
  readonly emit: (event: SessionEvent) => void;
  #stopped = new Set<string>();
  #answers = new Map<string, (isAllowed: boolean) => void>();

  constructor(scene: string, emit: (event: SessionEvent) => void) {
    this.emit = emit;
    this.#sessions = new Map(startingSessions(scene).map((session) => [session.id, session]));
  }

  list = () => [...this.#sessions.values()].map((session) => ({ ...session, messages: [] }));
  get = (id: string) => this.#sessions.get(id) ?? null;
  remove = (id: string) => void this.#sessions.delete(id);

  create(workspaceId: string): Session {
    const id = `new-${this.#sessions.size}`;
    const session = {
      id,
      workspaceId,
      workspaceName: '',
      lastMessageAt: Date.now(),
      messages: [],
      isProcessing: false,
      messageCount: 0,
    };
    this.#sessions.set(id, session);
    return session;
  }

  send(sessionId: string, text: string, optimisticMessageId?: string): void {
    const message: Message = { id: `u-${Date.now()}`, role: 'user', content: text, timestamp: Date.now() };
    this.#stopped.delete(sessionId);
    this.emit({ type: 'user_message', sessionId, message, status: 'accepted', optimisticMessageId });
    if (text.includes('error')) {
      const error = {
        code: 'rate_limited',
        title: 'Rate limit reached',
        message: 'Anthropic asks to wait a minute.',
        canRetry: true,
        details: ['Status: 429', 'Request: req_01'],
      };
      this.emit({ type: 'typed_error', sessionId, error });
      return;
    }
    void playTurn({
      sessionId,
      emit: this.emit,
      isStopped: () => this.#stopped.has(sessionId),
      askPermission: (command, description) => this.#ask(sessionId, command, description),
    });
  }

  stop(sessionId: string): void {
    const message: Message = {
      id: `i-${Date.now()}`,
      role: 'info',
      content: 'Response interrupted',
      timestamp: Date.now(),
    };
    this.emit({ type: 'interrupted', sessionId, message });
    this.#stopped.add(sessionId);
  }

  answer(requestId: string, isAllowed: boolean): boolean {
    this.#answers.get(requestId)?.(isAllowed);
    return this.#answers.delete(requestId);
  }

  command(sessionId: string, command: SessionCommand): void {
    const events: Partial<Record<SessionCommand['type'], object>> = {
      flag: { type: 'session_flagged' },
      unflag: { type: 'session_unflagged' },
      archive: { type: 'session_archived' },
      unarchive: { type: 'session_unarchived' },
      rename: { type: 'name_changed', name: 'name' in command ? command.name : '' },
      setSessionStatus: { type: 'session_status_changed', sessionStatus: 'state' in command ? command.state : '' },
    };
    const event = events[command.type];
    if (event) this.emit({ sessionId, ...event } as SessionEvent);
  }

  #ask(sessionId: string, command: string, description: string): Promise<boolean> {
    const requestId = `p-${Date.now()}`;
    const request = { requestId, sessionId, toolName: 'Bash', type: 'bash' as const, command, description };
    this.emit({ type: 'permission_request', sessionId, request });
    return new Promise((resolve) => this.#answers.set(requestId, resolve));
  }
}

/** What a window asks when it starts, and chats that play whole turns. */
export function windowAnswers(mock: MockClient, scene: string): Answers {
  const server = new MockServer(scene, (event) => mock.push('onSessionEvent', event));
  let isConnected = scene !== 'first-start';
  const done = async () => undefined;
  return {
    setDraft: done,
    setColorTheme: done,
    getColorTheme: async () => loadStoredTheme()?.colorTheme ?? 'default',
    getAppTheme: async () => null,
    loadPresetTheme: async () => null,
    openUrl: done,
    openFile: done,
    getSessions: async () => {
      if (scene === 'load-error') throw new Error('EACCES: permission denied, open sessions');
      return server.list();
    },
    getSessionMessages: async (id) => server.get(id),
    createSession: async (workspaceId) => server.create(workspaceId),
    deleteSession: async (id) => server.remove(id),
    sendMessage: async (id, text, _files, _stored, options) => {
      server.send(id, text, options?.optimisticMessageId);
      return { accepted: true, messageId: 'm' };
    },
    cancelProcessing: async (id) => server.stop(id),
    sessionCommand: async (id, command) => server.command(id, command),
    getSessionPermissionModeState: async () => null,
    respondToPermission: async (_id, requestId, isAllowed) => server.answer(requestId, isAllowed),
    searchSessionContent: async () => [],
    getAllDrafts: async () => ({}),
    listLabels: async () => SAMPLE_LABELS,
    getSources: async () => mockSources,
    getSourceProblems: async () => [],
    getSkills: async () => [],
    listColleagues: async () => [],
    getActiveAirNodes: async () => [],
    getPendingPlanExecution: async () => null,
    listViews: async () => [],
    getFolders: async () => [],
    getProjects: async () => [],
    getWorkspaces: async () => [PLAYGROUND_WORKSPACE],
    getWindowWorkspace: async () => PLAYGROUND_WORKSPACE.id,
    getWorkspaceSettings: async () => null,
    listStatuses: async () =>
      STATUSES.map((id, order) => ({ id, label: id, category: 'open', isFixed: false, isDefault: true, order })),
    getSendMessageKey: async () => 'enter',
    listLlmConnectionsWithStatus: async () => (isConnected ? [SAMPLE_CONNECTION] : []),
    testLlmConnectionSetup: async ({ apiKey }) => {
      await new Promise((resolve) => setTimeout(resolve, 600));
      return apiKey === 'wrong' ? { success: false, error: 'Invalid API key' } : { success: true };
    },
    isCursorInstalled: async () => ({ installed: true }),
    checkGitBash: async () => ({ found: true, path: null, platform: 'linux' }),
    getPiProviderModels,
    setupLlmConnection: async () => {
      isConnected = true;
      return { success: true };
    },
  };
}
