/*
 * Connects a bot to Slack over two channels: a web client for all calls, and a socket that
 * delivers envelopes. Outgoing text is converted to Slack's markup and passes through one call
 * wrapper, which needs `initialize` to have run and turns failures into reports and retry hints.
 * Incoming envelopes are acknowledged, read into contract messages or presses, and handled in the
 * background. The text of messages with buttons is remembered, because removing the buttons later
 * means sending that text again.
 */
import { WebAPIRateLimitedError, WebClient, type ConversationsHistoryResponse, type KnownBlock } from '@slack/web-api';
import { messageOf } from '@velto/shared/utils/message-of';
import { reasonOf, say } from '@velto/shared/i18n/say';
import { silentLogger } from '../../logger.ts';
import { FILLER } from '../socket/button-layout.ts';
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
import { handledSoon } from '../handled-soon.ts';
import { downloadOf } from '../socket/linked-files.ts';
import { RecentMap } from '../../recent-map.ts';
import { SocketAdapter } from '../socket/socket-adapter.ts';
import { clientOptions } from './client-options.ts';
import { parseSlackCredentials } from './credentials.ts';
import {
  readFiles,
  readMessage,
  readPress,
  readSlashCommand,
  timeOf,
  type Interaction,
  type MessageEvent,
  type SlashCommand,
} from './events.ts';
import {
  buildButtonBlocks,
  SLACK_MAX_BUTTONS,
  SLACK_MAX_EDIT,
  SLACK_MAX_MESSAGE,
  toSlackMrkdwn,
  withoutPreviews,
} from './format.ts';
import { isLastingRefusal, SlackSocket, type Envelope } from './socket.ts';

/** For a preview Slack would fetch whatever address a model wrote. */
const NO_PREVIEWS = { unfurl_links: false, unfurl_media: false };

const PAGE_SIZE = 200;

/** A timestamp names a message only within its channel. */
const keyOf = (channelId: string, messageId: string) => `${channelId}/${messageId}`;

export class SlackAdapter extends SocketAdapter implements BotAdapter {
  readonly platform = 'slack';
  readonly capabilities: AdapterCapabilities = {
    messageEditing: true,
    inlineButtons: true,
    maxButtons: SLACK_MAX_BUTTONS,
    maxMessageLength: SLACK_MAX_MESSAGE,
    markdown: 'slack',
    webhookSupport: false,
  };

  /** Slack takes buttons off a message only together with a new text. */
  readonly #sentText = new RecentMap<string>();
  /**
   * Set by `initialize` and unset by `destroy`. Calls made outside that span throw in `#call`, and
   * events are ignored by `#read`.
   */
  #web?: WebClient;
  #socket?: SlackSocket;
  #botUserId?: string;
  #botName?: string;

  async initialize({ token, logger = silentLogger, endpoints, proxyFor, lastHeard }: AdapterConfig): Promise<void> {
    this.log = logger;
    this.lastHeard = lastHeard;
    const { botToken, appToken } = parseSlackCredentials(token);
    const web = new WebClient(botToken, clientOptions(endpoints));
    const socket = new SlackSocket({
      appToken,
      endpoints,
      proxyFor,
      onEnvelope: (envelope) => this.#receive(envelope),
      onStatus: (status) => this.report(status),
    });
    // Both are stored before the connection opens, because an envelope may arrive while it does
    // and `#read` needs the client's token.
    this.#web = web;
    this.#socket = socket;
    await this.open('Slack', async () => {
      const identity = await web.auth.test().catch((error: unknown) => {
        throw new Error(`Slack auth.test failed: ${messageOf(error)}`);
      });
      // The bot's own id has to be known before the socket opens, since `readMessage` is given it
      // for every event.
      this.#botUserId = identity.user_id;
      this.#botName = identity.user;
      await socket.open();
    });
    this.log.info('[slack] connected', { event: 'slack_connected', identity: this.#botName });
  }

  async destroy(): Promise<void> {
    this.end();
    const socket = this.#socket;
    // The fields are emptied before the socket's close is awaited, so nothing new goes out
    // meanwhile. A failing close is swallowed, and a second `destroy` finds nothing to close.
    this.#web = undefined;
    this.#socket = undefined;
    this.#sentText.clear();
    await socket?.close().catch(() => {});
  }

  getBotInfo(): BotInfo | undefined {
    return this.#botName ? { name: this.#botName } : undefined;
  }

  sendText(channelId: string, text: string): Promise<SentMessageRef> {
    return this.#post(channelId, toSlackMrkdwn(text) || FILLER);
  }

  async sendButtons(channelId: string, markdown: string, buttons: InlineButton[]): Promise<SentMessageRef> {
    const text = toSlackMrkdwn(markdown) || FILLER;
    const sent = await this.#post(channelId, text, buildButtonBlocks(text, buttons));
    // Keeps the converted text, not the Markdown, so `clearButtons` can send it again without
    // converting twice.
    this.#sentText.set(keyOf(channelId, sent.messageId), text);
    return sent;
  }

  async editMessage(channel: string, ts: string, markdown: string): Promise<void> {
    const text = toSlackMrkdwn(markdown) || FILLER;
    // `#update` replaces the blocks too, so an edit also takes the buttons off. The remembered
    // text is dropped only after that succeeds; if the edit fails, `clearButtons` can still work.
    await this.#update(channel, ts, text);
    this.#sentText.delete(keyOf(channel, ts));
  }

  async clearButtons(channel: string, ts: string): Promise<void> {
    const text = this.#sentText.get(keyOf(channel, ts));
    // Dead buttons are better than a message whose text is wiped.
    if (!text) return;
    try {
      await this.#update(channel, ts, text);
    } catch (error) {
      this.warnOfUnclearedButtons(ts, error);
    }
  }

  async sendTyping(): Promise<void> {}

  async sendFile(channelId: string, file: Buffer, filename: string, caption?: string): Promise<SentMessageRef> {
    // An empty caption becomes undefined, so no comment is sent. The addresses are treated in the
    // text itself, as this call does not get `NO_PREVIEWS`.
    const comment = withoutPreviews(toSlackMrkdwn(caption)) || undefined;
    await this.#call((web) => web.files.uploadV2({ channel_id: channelId, file, filename, initial_comment: comment }));
    return this.sent(channelId);
  }

  /** Slack repeats an event for some minutes only. */
  protected override async fetchMissed({ channelId: channel, timestamp }: HeardChat): Promise<IncomingMessage[]> {
    // Our timestamps are in milliseconds and Slack's in seconds: 1700000000000 becomes 1700000000.
    const heard = timestamp / 1000;
    const events: MessageEvent[] = [];
    await this.#call(async (web) => {
      const list = (method: string, more?: object): AsyncIterable<ConversationsHistoryResponse> =>
        web.paginate(method, { channel, limit: PAGE_SIZE, ...more });
      // Newest first, and one page in any case: a thread that was answered may have begun long before.
      for await (const { messages = [] } of list('conversations.history')) {
        events.push(...(messages as MessageEvent[]));
        // Stops once the oldest message of a page is no newer than the last one heard. An empty
        // page gives NaN, which compares as false, so paging goes on.
        if (Number(messages.at(-1)?.ts) <= heard) break;
      }
      // A message without replies has no `latest_reply`; that gives NaN and drops out here. An old
      // thread stays in if its last reply is new.
      const answered = events.filter(({ latest_reply }) => Number(latest_reply) > heard);
      for (const { ts } of answered) {
        const replies = list('conversations.replies', { ts, oldest: String(heard) });
        for await (const { messages = [] } of replies) events.push(...(messages as MessageEvent[]));
      }
    });
    // Spread over each event below so that it names its channel and the kind of it. An id that
    // starts with "D" is a direct conversation.
    const place = { channel, channel_type: channel.startsWith('D') ? 'im' : 'channel' };
    // The pages reach further back than needed, so what was already heard is filtered out, and the
    // rest is put oldest first. `flatMap` with an empty array skips the events that `#read`
    // refuses.
    return events
      .filter(({ ts }) => (timeOf(ts) ?? 0) > timestamp)
      .sort((a, b) => Number(a.ts) - Number(b.ts))
      .flatMap((event) => this.#read({ ...event, ...place }) ?? []);
  }

  async #post(channel: string, text: string, blocks?: KnownBlock[]): Promise<SentMessageRef> {
    const content = blocks ? { text, blocks } : { text, mrkdwn: true };
    const { ts } = await this.#call((web) => web.chat.postMessage({ channel, ...content, ...NO_PREVIEWS }));
    return this.sent(channel, ts, timeOf(ts));
  }

  async #update(channel: string, ts: string, text: string): Promise<void> {
    const named = withoutPreviews(text);
    // Text over the edit limit goes out whole in blocks, while `text` carries only its beginning.
    // Shorter text sends an empty list, which removes any blocks the message had, buttons
    // included.
    const blocks = named.length > SLACK_MAX_EDIT ? buildButtonBlocks(named, []) : [];
    await this.#call((web) => web.chat.update({ channel, ts, text: named.slice(0, SLACK_MAX_EDIT), blocks }));
  }

  /**
   * Every web request passes through here. Errors always reach the caller; a rate limit is
   * replaced by one that carries the wait in milliseconds, so a `retryAfter` of 30 becomes 30000.
   */
  async #call<Result>(request: (web: WebClient) => Promise<Result>): Promise<Result> {
    if (!this.#web) throw new Error('Slack adapter is not connected');
    try {
      return await request(this.#web);
    } catch (error) {
      // The socket has a token of its own, and stays open.
      if (isLastingRefusal(error)) this.report({ state: 'error', error: reasonOf(error) });
      if (!(error instanceof WebAPIRateLimitedError)) throw error;
      throw Object.assign(new Error('Slack: 429 Too Many Requests'), { retryAfterMs: error.retryAfter * 1000 });
    }
  }

  /**
   * Events are acknowledged only after `handledSoon` resolves, all other envelopes at once. A
   * failed acknowledgement is ignored, so it cannot become an unhandled rejection.
   */
  #receive({ type, body, ack }: Envelope): void {
    const acknowledge = () => void ack().catch(() => {});
    if (type === 'events_api') {
      const handling = this.inBackground('message', this.#handleEvent(body as { event?: MessageEvent }));
      return void handledSoon(handling).then(acknowledge);
    }
    // Slack shows until then that it waits.
    acknowledge();
    if (type === 'interactive') void this.inBackground('interaction', this.#handlePress(body as Interaction));
    if (type === 'slash_commands')
      void this.inBackground('message', this.receive(readSlashCommand(body as SlashCommand)));
  }

  async #handleEvent({ event = {} }: { event?: MessageEvent }): Promise<void> {
    if (event.type === 'app_uninstalled')
      this.report({ state: 'error', error: say('engine.messaging.slackUninstalled') });
    const message = this.#read(event);
    if (message) await this.receive(message);
  }

  /**
   * Shared by live events and `fetchMissed`, so both give the same kind of message. The bot token
   * is passed along for reading the files.
   */
  #read(event: MessageEvent): IncomingMessage | undefined {
    const message = readMessage(event, this.#botUserId);
    if (!message || !this.#web?.token) return undefined;
    const files = readFiles(event, this.#web.token, this.#web.slackApiUrl);
    return { ...message, download: downloadOf(files) };
  }

  async #handlePress(interaction: Interaction): Promise<void> {
    const press = readPress(interaction);
    if (!press) return;
    // A message from before a restart is known only by what the press tells of it.
    const key = keyOf(press.channelId, press.messageId);
    const text = interaction.message?.text;
    // Text that this process sent itself is not overwritten. It is stored before the handler runs,
    // so a handler that clears the buttons finds it.
    if (text && !this.#sentText.has(key)) this.#sentText.set(key, text);
    await this.buttonHandler?.(press);
  }
}
