import { hash } from 'node:crypto';
import { beginsWithWordlessCommand } from '@velto/core/wordless-command';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import { createKeyedMutex } from '@velto/shared/utils/keyed-mutex';
import { messageOf } from '@velto/shared/utils/message-of';
import type { ChatAdapter, IncomingAttachment, IncomingMessage } from '../adapters/contract.ts';
import { discardDownloads, explainDrop, LOST_MESSAGE } from '../adapters/download-attachment.ts';
import { quote } from '../adapters/with-forwarded.ts';
import { chatOf, reply } from '../chat.ts';
import type { GatewayContext } from '../context.ts';
import { readAnswer } from '../prompts/questions.ts';
import { deliver } from '../sessions.ts';
import type { ChannelBinding } from '../stores/binding-store.ts';
import { evaluateBindingAccess } from './access.ts';
import { resolveAttachments } from './attachments.ts';
import type { Commands } from './commands.ts';
import { Rejections } from './rejections.ts';
import { UnreadMessages } from './unread-messages.ts';

const NOTHING_TO_READ = 'I can read text, pictures and files only, so this did not reach the agent.';

/**
 * The same when a platform sends the message again, since a crash came before it heard that it had arrived. Another bot
 * counts its messages from the beginning, also in a chat that an earlier one has served.
 */
const storedIdOf = ({ platform, channelId, messageId, timestamp }: IncomingMessage): string | undefined =>
  messageId ? `msg-${hash('sha256', `${platform}/${channelId}/${messageId}/${timestamp}`).slice(0, 24)}` : undefined;

interface Output {
  hasAskedSince(binding: ChannelBinding, timestamp: number): boolean;
  earlierTextIn(binding: ChannelBinding, messageId: string): string | undefined;
  /** Called before the next message of the chat, which could else answer a question that nobody has seen. */
  onRouted(message: IncomingMessage): void;
}

/** Takes each message of a chat to the commands or to the chat's session. */
export class Router {
  readonly #context: GatewayContext;
  readonly #commands: Commands;
  readonly #output: Output;
  readonly #rejections: Rejections;
  readonly #inOrder = createKeyedMutex();
  readonly #unread = new UnreadMessages();
  /** By message, what tells its sender that it is lost. */
  readonly #downloads = new Map<IncomingMessage, () => Promise<void>>();
  #isStopped = false;

  constructor(context: GatewayContext, commands: Commands, output: Output) {
    this.#context = context;
    this.#output = output;
    this.#commands = commands;
    this.#rejections = new Rejections(context);
  }

  /** One message of a chat after the other, or a text would overtake the "/new" or the photo before it. */
  async route(adapter: ChatAdapter, message: IncomingMessage): Promise<void> {
    try {
      await this.#inOrder(JSON.stringify(chatOf(message)), () => {
        this.#noteHeard(message);
        return this.#route(adapter, message).finally(() => this.#output.onRouted(message));
      });
      // The message may have bound the chat.
      this.#noteHeard(message);
    } finally {
      await discardDownloads(message.attachments);
    }
  }

  /** Lets no more through. What a platform has handed over it does not repeat, so its senders are told. */
  async stop(): Promise<void> {
    this.#isStopped = true;
    await Promise.allSettled([...this.#downloads.values()].map((tellSender) => tellSender()));
  }

  onSessionEvent(event: SessionEvent): void {
    this.#unread.onSessionEvent(event);
  }

  #noteHeard(message: IncomingMessage): void {
    const { bindings, lastHeard } = this.#context;
    if (bindings.findByChannel(message)) lastHeard.note(message.channelId, message.timestamp);
  }

  async #route(adapter: ChatAdapter, message: IncomingMessage): Promise<void> {
    if (await this.#commands.handleCommand(adapter, message)) return;
    const { bindings, config } = this.#context;
    const binding = bindings.findByChannel(message);
    if (!binding) return this.#commands.handleUnbound(adapter, message);
    const verdict = evaluateBindingAccess(message, config.get(), binding.config);
    if (verdict) return this.#rejections.execute(adapter, message, verdict, binding);
    if (this.#isStopped) return reply(adapter, message, LOST_MESSAGE);
    if (message.download) return this.#routeWithFiles(adapter, binding, message, message.download);
    // A sticker, a voice message or a mere mention would count as an answer, and withdraw what the agent has asked.
    if (!message.text.trim() && !message.attachments?.length) return reply(adapter, message, NOTHING_TO_READ);

    try {
      await this.#sendToSession(adapter, binding, message);
    } catch (error) {
      this.#logFailure(binding, error);
      await reply(adapter, message, `Failed to send message to session: ${messageOf(error)}`);
    }
  }

  /** The message is judged once more when its files are here: the chat may have been unbound or locked meanwhile. */
  async #routeWithFiles(
    adapter: ChatAdapter,
    { id: bindingId }: ChannelBinding,
    message: IncomingMessage,
    download: () => Promise<IncomingAttachment[]>,
  ): Promise<void> {
    const { awaitingFiles, log } = this.#context;
    const settle = () => awaitingFiles.delete(bindingId);
    let attachments: IncomingAttachment[];
    awaitingFiles.add(bindingId);
    this.#downloads.set(message, () => reply(adapter, message, LOST_MESSAGE).then(settle));
    try {
      attachments = await download();
      if (attachments.length === 0 && !message.text.trim()) throw new Error('none of the files arrived');
    } catch (error) {
      const fields = { event: 'attachment_download_failed', ...chatOf(message), error: messageOf(error) };
      log.warn('attachment download failed', fields);
      settle();
      return reply(adapter, message, explainDrop(error));
    } finally {
      this.#downloads.delete(message);
    }
    try {
      if (this.#isStopped) return;
      await this.#route(adapter, { ...message, attachments, download: undefined });
      settle();
    } finally {
      await discardDownloads(attachments);
    }
  }

  async #sendToSession(adapter: ChatAdapter, binding: ChannelBinding, message: IncomingMessage): Promise<void> {
    const { sessions, log } = this.#context;
    const { attachments, repliesTo = '' } = message;
    const { sessionId } = binding;
    // A "yes" to what the agent asked earlier must not become one to what it has asked since.
    const answered = this.#output.earlierTextIn(binding, repliesTo);
    const isCommand = message.text.trimStart().startsWith('/');
    const text = answered && !isCommand ? `${quote(answered)}\n\n${message.text}` : message.text;
    const isEarlier = answered !== undefined || this.#output.hasAskedSince(binding, message.timestamp);
    const files = await resolveAttachments(this.#context, sessionId, attachments);
    const attachmentCount = files.attachments?.length ?? 0;
    const fields = { ...chatOf(binding), sessionId, bindingId: binding.id, attachmentCount };
    log.info('routing inbound chat message to session', { event: 'message_routed', ...fields });

    // Who writes "/clear" wants to begin afresh. An answer may begin with a slash, too, as a path does.
    const mayAnswer = !isEarlier && attachmentCount === 0 && text.trim() !== '' && !beginsWithWordlessCommand(text);
    const question = mayAnswer && sessions.getOpenQuestion(sessionId);
    if (question) return sessions.answerQuestion(sessionId, readAnswer(text, question.options ?? []));
    const logFailure = (error: unknown) => this.#logFailure(binding, error);
    const tell = (notice: string) => void reply(adapter, message, notice).catch(logFailure);
    this.#unread.add(sessionId, { text: message.text, reply: tell });
    const options = { messageId: storedIdOf(message), ...(isEarlier && { seenRequestId: '' }) };
    await deliver(sessions, sessionId, { text, ...files, options }, logFailure);
  }

  #logFailure(binding: ChannelBinding, error: unknown): void {
    const fields = { ...chatOf(binding), sessionId: binding.sessionId, bindingId: binding.id, error: messageOf(error) };
    this.#context.log.error('failed to route inbound chat message', { event: 'message_route_failed', ...fields });
  }
}
