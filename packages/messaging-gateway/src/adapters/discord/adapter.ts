/*
 * Connects one Discord bot through discord.js and translates between its events and the gateway's
 * contract types. `initialize` registers the handlers and then logs in. From there messages pass
 * through `#read` to the inherited `receive`, and button presses are decoded and handed to
 * `buttonHandler`. Sends and edits look up their channel first, which throws while there is no
 * client. Messages written during an absence are fetched page by page and go through the same
 * `#read` as live ones.
 */
import {
  Events,
  MessageFlags,
  RESTEvents,
  SnowflakeUtil,
  type Client,
  type Interaction,
  type Message,
  type SendableChannels,
  type User,
} from 'discord.js';
import { messageOf } from '@velto/shared/utils/message-of';
import { silentLogger } from '../../logger.ts';
import { splitText } from '../../split-text.ts';
import type {
  AdapterCapabilities,
  AdapterConfig,
  BotAdapter,
  BotInfo,
  HeardChat,
  IncomingMessage,
  InlineButton,
  SentMessageRef,
} from '../contract.ts';
import { withoutAddress } from '../socket/addressed-command.ts';
import { downloadOf } from '../socket/linked-files.ts';
import { SocketAdapter } from '../socket/socket-adapter.ts';
import { withForwarded } from '../with-forwarded.ts';
import { createClient, describeClose } from './client.ts';
import { discordApiUrl, INVALID_TOKEN } from './credentials.ts';
import { buildButtonRows, chunkMessage, decodeCustomId, DISCORD_MAX_BUTTONS, DISCORD_MAX_MESSAGE } from './format.ts';

/**
 * The most messages Discord returns for one fetch. `fetchMissed` takes a full page as the sign
 * that more may follow.
 */
const PAGE_SIZE = 100;
/**
 * A zero-width space, for when `splitText` yields no chunk: Discord refuses a message with no
 * content.
 */
const EMPTY_TEXT = '\u200B';
/** For a preview Discord would fetch whatever address a model wrote. */
const flags = MessageFlags.SuppressEmbeds;

const senderOf = (user: User) => ({
  senderId: user.id,
  senderName: user.globalName ?? user.username,
  senderUsername: user.username,
  senderIsBot: user.bot,
});

export class DiscordAdapter extends SocketAdapter implements BotAdapter {
  readonly platform = 'discord';
  readonly capabilities: AdapterCapabilities = {
    messageEditing: true,
    inlineButtons: true,
    maxButtons: DISCORD_MAX_BUTTONS,
    maxMessageLength: DISCORD_MAX_MESSAGE,
    markdown: 'discord',
    webhookSupport: false,
  };

  /**
   * An abort can't be undone, so after `destroy` this adapter can't serve for another connection.
   */
  readonly #closing = new AbortController();
  #client?: Client;
  #botUsername?: string;

  async initialize({ token, logger = silentLogger, endpoints, proxyFor, lastHeard }: AdapterConfig): Promise<void> {
    this.log = logger;
    this.lastHeard = lastHeard;
    if (!token) throw new Error('Discord bot token is missing');
    const client = createClient(this.#closing.signal, endpoints, proxyFor?.(discordApiUrl(endpoints)));
    // Kept before the login, so that `destroy` can also close a client whose login failed.
    this.#client = client;
    client.on(Events.MessageCreate, (message) => this.inBackground('message', this.#handleMessage(message)));
    client.on(Events.InteractionCreate, (event) => this.inBackground('interaction', this.#handleInteraction(event)));
    // The listeners have to be there before the login, which already fires the first ready events.
    this.#watchLink(client);
    await this.open('Discord', () => client.login(token));
    this.log.info('[discord] connected', { event: 'discord_connected', identity: client.user?.tag });
  }

  async destroy(): Promise<void> {
    this.end();
    this.#closing.abort();
    const client = this.#client;
    // Cleared before the wait, so that a send beginning meanwhile fails at the channel lookup and
    // a second call finds nothing to close.
    this.#client = undefined;
    await client?.destroy().catch(() => {});
  }

  /**
   * Undefined until the link has first been reported ready.
   */
  getBotInfo(): BotInfo | undefined {
    return this.#botUsername ? { name: this.#botUsername } : undefined;
  }

  sendText(channelId: string, text: string): Promise<SentMessageRef> {
    return this.sendButtons(channelId, text, []);
  }

  /** A long text goes out whole, with the buttons under its end: what is to be approved must not be cut. */
  async sendButtons(channelId: string, text: string, buttons: InlineButton[]): Promise<SentMessageRef> {
    const channel = await this.#fetchSendableChannel(channelId);
    const chunks = splitText(text, DISCORD_MAX_MESSAGE);
    // Taken off the list, so the loop sends only what precedes it. Of three chunks, two go out
    // plain and the third carries the buttons. Its id is the one returned, so a later
    // `clearButtons` finds them.
    const last = chunks.pop() ?? EMPTY_TEXT;
    for (const content of chunks) await channel.send({ content, flags });
    const message = await channel.send({ content: last, flags, components: buildButtonRows(buttons) });
    return this.sent(channelId, message.id, message.createdTimestamp);
  }

  /**
   * One message can't grow into several by an edit, so only the first chunk is used. Errors pass
   * to the caller.
   */
  async editMessage(channelId: string, messageId: string, text: string): Promise<void> {
    const channel = await this.#fetchSendableChannel(channelId);
    await channel.messages.edit(messageId, { content: chunkMessage(text)[0], flags });
  }

  async clearButtons(channelId: string, messageId: string): Promise<void> {
    try {
      const channel = await this.#fetchSendableChannel(channelId);
      // Only `components` is given, which leaves the text as it is.
      await channel.messages.edit(messageId, { components: [] });
    } catch (error) {
      this.warnOfUnclearedButtons(messageId, error);
    }
  }

  /**
   * The channel lookup is part of the chain, so its failure is swallowed too.
   */
  async sendTyping(channelId: string): Promise<void> {
    await this.#fetchSendableChannel(channelId)
      .then((channel) => channel.sendTyping())
      .catch(() => {});
  }

  async sendFile(channelId: string, file: Buffer, name: string, caption?: string): Promise<SentMessageRef> {
    const channel = await this.#fetchSendableChannel(channelId);
    const content = caption ? chunkMessage(caption)[0] : undefined;
    const message = await channel.send({ content, flags, files: [{ attachment: file, name }] });
    return this.sent(channelId, message.id, message.createdTimestamp);
  }

  /** After a longer absence Discord begins with what comes next. */
  protected override async fetchMissed({ channelId, timestamp }: HeardChat): Promise<IncomingMessage[]> {
    const channel = await this.#fetchSendableChannel(channelId);
    const missed: Message[] = [];
    // Discord's ids grow with time, so an id made for the next millisecond serves as a cursor that
    // leaves out the message already heard.
    let after = String(SnowflakeUtil.generate({ timestamp: timestamp + 1 }));
    // With 250 missed messages the pages hold 100, 100 and 50, and the short one ends the loop.
    // With exactly 200 a third, empty page does.
    for (let isMore = true; isMore; after = missed.at(-1)?.id ?? after) {
      const page = await channel.messages.fetch({ after, limit: PAGE_SIZE });
      // A page comes newest first. Reversed, the list runs oldest to newest, and its last entry is
      // the right cursor for the next page.
      missed.push(...[...page.values()].reverse());
      isMore = page.size === PAGE_SIZE;
    }
    return missed.flatMap((message) => this.#read(message) ?? []);
  }

  #watchLink(client: Client): void {
    const logError = (error: Error) =>
      this.log.error('[discord] client error', { event: 'discord_client_error', error: messageOf(error) });
    const reportConnected = () => {
      this.#botUsername = client.user?.username;
      // A shard can be ready before the client as a whole is; then a later event reports it.
      if (client.isReady()) this.report({ state: 'connected' });
    };
    // The socket can outlive its token, and after this answer the library sends nothing more.
    client.rest.on(RESTEvents.Response, ({ data }, { status }) => {
      // Requests with `auth` false go out without the bot's token, so a 401 to one of them says
      // nothing about it.
      if (status === 401 && data.auth !== false) this.report({ state: 'error', error: INVALID_TOKEN });
    });
    client.on(Events.Error, logError).on(Events.ShardError, logError);
    client.on(Events.ClientReady, reportConnected);
    client.on(Events.ShardReady, reportConnected).on(Events.ShardResume, reportConnected);
    client.on(Events.ShardReconnecting, () => this.report({ state: 'connecting' }));
    // Fires when the library will not reconnect by itself, hence "error" and not "connecting".
    client.on(Events.ShardDisconnect, ({ code }) => this.report({ state: 'error', error: describeClose(code) }));
  }

  async #fetchSendableChannel(channelId: string): Promise<SendableChannels> {
    if (!this.#client) throw new Error('Discord adapter is not connected');
    const channel = await this.#client.channels.fetch(channelId);
    if (!channel?.isSendable()) throw new Error(`Discord channel ${channelId} is not a sendable text channel`);
    return channel;
  }

  async #handleMessage(message: Message): Promise<void> {
    const incoming = this.#read(message);
    if (incoming) await this.receive(incoming);
  }

  /** Nothing for what bots and Discord itself write. */
  #read(message: Message): IncomingMessage | undefined {
    const { author } = message;
    // The bot's own messages come back as events too; without this it would answer itself.
    if (author.bot || message.system) return undefined;
    // A forwarded message keeps its text and files in snapshots, not in its own fields, so both
    // places are read.
    const forwarded = [...message.messageSnapshots.values()];
    const attachments = [message, ...forwarded].flatMap((source) => [...source.attachments.values()]);
    const files = attachments.map(({ id, url, name, contentType, size }) => ({
      url,
      fileId: id,
      fileName: name,
      mimeType: contentType ?? undefined,
      fileSize: size,
    }));
    return {
      platform: 'discord',
      channelId: message.channelId,
      messageId: message.id,
      ...senderOf(author),
      text: withForwarded(
        withoutAddress(message.content, this.#client?.user?.id),
        forwarded.map(({ content }) => content),
      ),
      download: downloadOf(files),
      repliesTo: message.reference?.messageId,
      isGroup: message.inGuild(),
      timestamp: message.createdTimestamp,
      raw: message,
    };
  }

  async #handleInteraction(interaction: Interaction): Promise<void> {
    if (!interaction.isButton() || !this.#client) return;
    // Discord shows the user a failure unless a press is acknowledged within three seconds, so
    // this goes out before the handler runs and isn't waited for.
    interaction.deferUpdate().catch(() => {});
    const button = decodeCustomId(interaction.customId);
    if (!button) return;
    await this.buttonHandler?.({
      platform: 'discord',
      channelId: interaction.channelId ?? '',
      messageId: interaction.message.id,
      ...senderOf(interaction.user),
      ...button,
    });
  }
}
