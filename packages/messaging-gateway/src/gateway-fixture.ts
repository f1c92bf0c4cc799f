/*
 * Gives tests a whole messaging stack that runs without network, engine or waiting. A test creates
 * the fixture, connects or pairs a platform, writes through the fake adapter or raises session
 * events, and then looks at what the adapter showed, what the session mocks were called with and
 * what was logged. Restart and crash build a new registry over the same folder, sessions and
 * credentials, so what lived only in the old registry's memory is lost to the new one. Cleanup is
 * registered on the running test, so the fixture has to be created inside one.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CredentialId, StoredCredential } from '@velto/shared/credentials/types';
import type { PlatformId } from '@velto/shared/protocol/messaging';
import type {
  PermissionRequest,
  QuestionRequest,
  SessionEvent,
  SessionEventFields,
  SessionEventType,
} from '@velto/shared/protocol/sessions';
import { fileWorkFinished } from '@velto/shared/utils/disk/unfinished-work';
import { fakePlatforms, type FakeChatAdapter } from '@velto/test-kit/chat-platforms/fake-chat-adapter';
import { onTestFinished, vi } from 'vitest';
import { createMessagingBootstrap } from './bootstrap.ts';
import { createMessagingLogger } from './logger.ts';
import type { MessagingSessions } from './sessions.ts';

function fakeSessions() {
  // The hidden session has the latest message and no name, so code that forgets to filter it would
  // put it first in a list sorted by time.
  const list = [
    { id: 's1', name: 'First', lastMessageAt: 1 },
    { id: 's2', name: 'Second', lastMessageAt: 2 },
    { id: 'secret', lastMessageAt: 3, hidden: true },
  ];
  // The `vi.fn` members can be inspected or given another result by a test. `satisfies` checks the
  // shape and still keeps their mock types.
  return {
    getSessions: (workspaceId) => (workspaceId === 'w' ? list : []),
    createSession: vi.fn(async () => ({ id: 'new', lastMessageAt: 0 })),
    sendMessage: vi.fn<MessagingSessions['sendMessage']>(async () => {}),
    stopFromChat: vi.fn(async () => true),
    getOpenPermissionRequests: vi.fn((): PermissionRequest[] => []),
    respondToPermission: vi.fn(() => true),
    getOpenQuestion: (): QuestionRequest | undefined => undefined,
    answerQuestion: async () => {},
    acceptPlan: vi.fn(async () => {}),
    setPendingPlanExecution: async () => {},
    markPendingPlanExecutionDispatched: async () => true,
    clearPendingPlanExecution: async () => {},
  } satisfies MessagingSessions;
}

function fakeCredentials() {
  const stored = new Map<string, StoredCredential>();
  // Only these two parts of the id count: ids that differ in something else share one entry.
  const key = ({ workspaceId, name }: CredentialId) => `${workspaceId}/${name}`;
  return {
    stored,
    get: async (id: CredentialId) => stored.get(key(id)) ?? null,
    set: async (id: CredentialId, credential: StoredCredential) => void stored.set(key(id), credential),
    delete: async (id: CredentialId) => stored.delete(key(id)),
  };
}

/** A registry over fake platforms, a fake engine and a fake clock. Its workspace "w" has the sessions "s1" and "s2". */
export class TestMessaging {
  readonly folder = mkdtempSync(join(tmpdir(), 'velto-gateway-'));
  readonly sessions = fakeSessions();
  readonly credentials = fakeCredentials();
  readonly adapters: FakeChatAdapter[] = [];
  readonly logged: unknown[] = [];
  onAdapter?: (adapter: FakeChatAdapter) => void;
  /**
   * Has to stay below `folder`, `sessions` and `credentials`: fields are set from top to bottom,
   * and `#create` reads those three at once.
   */
  #messaging = this.#create();

  constructor() {
    // Only these are faked. Promises and real file work go on by themselves, while timeouts wait
    // until a test moves the clock.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
    onTestFinished(async () => {
      await this.#messaging.dispose();
      vi.useRealTimers();
      // Writes that are still under way must end before the folder is removed, or they could fail
      // or create it anew.
      await fileWorkFinished();
      rmSync(this.folder, { recursive: true, force: true });
    });
  }

  get registry() {
    return this.#messaging.registry;
  }

  file = (name: string) => join(this.folder, 'w', name);

  async connect(platform: PlatformId = 'telegram'): Promise<FakeChatAdapter> {
    const { registry } = this;
    // A table of functions, so that only the chosen platform's is called.
    await {
      telegram: () => registry.saveTelegramToken('w', '1:token'),
      discord: () => registry.saveDiscordToken('w', 'bot.token'),
      slack: () => registry.saveSlackCredentials('w', { botToken: 'xoxb-1', appToken: 'xapp-1-A1-2' }),
      lark: () => registry.saveLarkCredentials('w', { appId: 'cli_1', appSecret: 'lark-key', domain: 'lark' }),
      whatsapp: () => registry.startWhatsAppConnect('w'),
    }[platform]();
    // Counts on the registry having loaded an adapter by now, as the callback in `#create` adds
    // each new one at the end.
    return this.adapters.at(-1)!;
  }

  /** A platform on which "ann" has paired the chat "home" with "s1", and which shows nothing yet. */
  async paired(platform: PlatformId = 'telegram'): Promise<FakeChatAdapter> {
    const chat = await this.connect(platform);
    await chat.write(`/pair ${this.registry.generatePairingCode('w', 's1', platform).code}`);
    chat.shown.length = 0;
    return chat;
  }

  /** Lets a session raise an event, and its chats hear of it. */
  async emit<Type extends SessionEventType>(
    type: Type,
    fields: Partial<SessionEventFields[Type]> = {},
    sessionId = 's1',
  ): Promise<void> {
    // The cast hides missing fields: a test has to give those that the code under test reads.
    const event = { type, sessionId, ...fields } as unknown as SessionEvent;
    this.registry.onSessionEvent('w', event);
    // Moves the clock by nothing, yet runs the timers that are due and lets pending promise
    // callbacks go on.
    await vi.advanceTimersByTimeAsync(0);
  }

  /** Lets people read what has just appeared: a press that comes too soon was meant for something else. */
  passMoment(): void {
    // Shifts the date without firing timers, so timeouts that are waiting don't run because of it.
    vi.setSystemTime(Date.now() + 5000);
  }

  async restart(whileClosed?: () => void): Promise<FakeChatAdapter> {
    // The orderly end, in which the old registry can still tell its chats; `crash` leaves this
    // out.
    await this.#messaging.dispose();
    return this.#startAgain(whileClosed);
  }

  /** Nobody is told anything; what the old process still held is gone. */
  async crash(): Promise<FakeChatAdapter> {
    // The old registry is not disposed and goes on existing, so its adapters are put into an error
    // state first.
    for (const adapter of this.adapters) adapter.setStatus({ state: 'error' });
    return this.#startAgain();
  }

  async #startAgain(whileClosed?: () => void): Promise<FakeChatAdapter> {
    // Runs while no registry is in use, so a test can change files or sessions as if the
    // application were closed.
    whileClosed?.();
    this.#messaging = this.#create();
    // As an open window does, before the start reaches the workspace.
    this.registry.getConfig('w');
    this.#messaging.initializeWorkspaces(['w']);
    await vi.advanceTimersByTimeAsync(0);
    // The newest adapter, if the start loaded one. With several platforms connected it is
    // whichever was loaded last; without a new one it is still an old adapter.
    return this.adapters.at(-1)!;
  }

  #create() {
    const write = (...values: unknown[]) => void this.logged.push(values);
    return createMessagingBootstrap({
      sessionManager: this.sessions,
      credentialManager: this.credentials,
      // Storing an attachment fails in these tests, so files sent to a chat take the failure path.
      storeAttachment: () => Promise.reject(new Error('The disk is full')),
      getMessagingDir: (workspaceId) => join(this.folder, workspaceId),
      getLegacyMessagingDir: () => join(this.folder, 'legacy'),
      whatsapp: { workerEntry: 'worker' },
      logger: createMessagingLogger({ info: write, warn: write, error: write }),
      platforms: fakePlatforms((adapter) => {
        // Recorded before the hook runs, so the hook already finds the adapter in `adapters`.
        this.adapters.push(adapter);
        this.onAdapter?.(adapter);
      }),
    });
  }
}
