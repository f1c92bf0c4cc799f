import type { ContentBadge, Message } from '@velto/core/index';
import { namesChat } from '@velto/core/message-rules';
import { isWordlessCommand } from '@velto/core/wordless-command';
import { plainWords } from '@velto/shared/sessions/format/preview';
import { setTimeout as wait } from 'node:timers/promises';
import { selectSpreadMessages } from '@velto/shared/agent/conversation/session-titles';
import { resolveTitleLanguageName } from '@velto/shared/config/preferences/preferences';
import type { Reach } from '@velto/shared/permissions/reach';
import type { RefreshTitleResult } from '@velto/shared/protocol/sessions';
import { messageOf } from '@velto/shared/utils/message-of';
import { say, tell, tellFailure } from '@velto/shared/i18n/say';
import type { SessionAgent } from '../agent.ts';
import type { SessionParts } from '../agents/session-parts.ts';
import { resolveContext } from '../records/backend-context.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession, QueuedSend } from '../types.ts';

const AGENT_POLL_MS = 100;
const AGENT_POLLS = 10;
/** A slow title keeps the next one waiting no longer. */
const PATIENCE_MS = 1000;
/** Only these need the user: the account cannot be used as it is. */
const PROVIDER_FAILURE = /quota|insufficient|\b(401|429)\b/;

/** What a title can be made of. A mention that is shown with a name keeps that name. */
function sanitizeForTitle(message: string, badges: ContentBadge[] = []): string {
  const named = badges.filter(({ rawText, label }) => rawText && label);
  // A skill's badge may spell the workspace otherwise than the message does.
  const spelled = ({ rawText, start, end }: ContentBadge) =>
    message.includes(rawText) ? rawText : message.slice(start, end);
  return plainWords(named.reduce((text, badge) => text.replace(spelled(badge), () => badge.label), message));
}

/** "/model opus" and its like say nothing of what a chat is about. */
const isQuestion = ({ role, content }: Message): boolean => role === 'user' && !isWordlessCommand(content);

/** Names sessions after what is said in them. */
export class SessionTitles {
  readonly #engine: SessionParts;
  #next = Promise.resolve();

  constructor(engine: SessionParts) {
    this.#engine = engine;
  }

  /** Runs beside the first turn with a question. */
  startForFirstMessage(session: ManagedSession, { message, options }: QueuedSend): void {
    if (session.name || session.hidden || options?.hidden || isWordlessCommand(message)) return;
    const text = sanitizeForTitle(message, options?.badges);
    // A picture alone has no words.
    const first = session.messages.find((sent) => isQuestion(sent) && sanitizeForTitle(sent.content, sent.badges));
    if (text && first?.content === message) this.#generateInTurn(session, text);
  }

  /** Many chats can begin at once, and a program for each title beside those of their agents would hold up everybody. */
  #generateInTurn(session: ManagedSession, text: string): void {
    const generated = this.#next.then(() => (session.isDeleted ? undefined : this.generate(session, text)));
    this.#next = this.#next.then(() => Promise.race([generated, wait(PATIENCE_MS, undefined, { ref: false })]));
  }

  async generate(session: ManagedSession, message: string): Promise<void> {
    try {
      const agent = await this.#agentOfFirstTurn(session);
      const title = await this.#withAgent(session, agent, (titler) =>
        titler.generateTitle(message, { language: resolveTitleLanguageName() }),
      );
      // The user may have named or deleted the session meanwhile.
      if (session.name || session.isDeleted) return;
      if (!title) return sessionLogger().warn(`No title was generated for session ${session.id}`);
      await this.rename(session, title, session.permissionMode ?? 'ask');
      sessionLogger().info(`Generated title for session ${session.id}: ${title}`);
    } catch (error) {
      sessionLogger().error(`Failed to generate a title for session ${session.id}:`, error);
      const text = messageOf(error);
      if (PROVIDER_FAILURE.test(text)) this.#reportProviderFailure(session, text);
    }
  }

  /** The first turn is building an agent at this moment. The answer comes first: a title costs a process of its own. */
  async #agentOfFirstTurn(session: ManagedSession): Promise<SessionAgent | null> {
    for (let poll = 0; poll < AGENT_POLLS && !session.turn?.hasOutput; poll++) await wait(AGENT_POLL_MS);
    return session.agent;
  }

  async #withAgent<T>(
    session: ManagedSession,
    agent: SessionAgent | null,
    use: (agent: SessionAgent) => Promise<T>,
  ): Promise<T> {
    if (agent) return use(agent);
    const temporary = await this.#engine.agents.createTemporary(session, 'title').catch((cause: unknown) => {
      throw new Error('Failed to create agent for title generation', { cause });
    });
    try {
      return await use(temporary);
    } finally {
      temporary.dispose();
    }
  }

  /** No error: the turn beside the title is still running, and an error would end it on screen. */
  #reportProviderFailure(session: ManagedSession, text: string): void {
    const notice = tell({ message: say('engine.notice.apiError', { reason: text.slice(0, 200) }) });
    this.#engine.events.emit(session, 'info', { ...notice, level: 'warning' });
  }

  /** What a model made of a conversation is no word of the user: that may have had a page or a mail in it. */
  async rename(session: ManagedSession, name: string, byAgent?: Reach): Promise<void> {
    const changes = { name, ...this.#engine.properties.agentWordsWith(session, { name }, byAgent) };
    Object.assign(session, changes);
    this.#engine.events.emit(session, 'title_generated', { title: name });
    await this.#engine.history.save(session, changes);
    this.#engine.signals.raise('sessionChanged', session);
  }

  /** Names the session anew, after how the conversation went on. `words` are the user's, where messages hold more. */
  async refresh(sessionId: string, words?: string[]): Promise<RefreshTitleResult> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) return { success: false, error: 'Session not found' };
    this.#engine.history.ensureLoaded(session);
    const questions = session.messages.filter(isQuestion);
    // A run's words only where the chat has no others.
    const telling = questions.some(namesChat) ? questions.filter(namesChat) : questions;
    const messages = selectSpreadMessages(words ?? telling.map(({ content }) => content));
    if (!messages.length) return tellFailure(say('engine.title.noMessages'));
    const reply = session.messages.findLast(({ role, isIntermediate }) => role === 'assistant' && !isIntermediate);
    if (!session.agent && !resolveContext(session).connection) {
      return { success: false, error: 'No agent available' };
    }
    return this.#engine.properties.duringOperation(session, () => this.#regenerate(session, messages, reply?.content));
  }

  async #regenerate(session: ManagedSession, messages: string[], reply = ''): Promise<RefreshTitleResult> {
    const { events } = this.#engine;
    events.emit(session, 'title_regenerating', { isRegenerating: true });
    const fail = (error: string): RefreshTitleResult => {
      events.emit(session, 'title_regenerating', { isRegenerating: false });
      return { success: false, error };
    };
    try {
      const language = resolveTitleLanguageName();
      const { name } = session;
      const generated = await this.#withAgent(session, session.agent, (agent) =>
        agent.regenerateTitle(messages, reply, { language }),
      );
      // The user may have named the session meanwhile.
      const title = session.name === name ? generated : session.name;
      if (!title) return fail('Failed to generate title');
      await this.rename(session, title, session.permissionMode ?? 'ask');
      return { success: true, title };
    } catch (error) {
      sessionLogger().error(`Failed to refresh the title of session ${session.id}:`, error);
      return fail(messageOf(error));
    }
  }
}
