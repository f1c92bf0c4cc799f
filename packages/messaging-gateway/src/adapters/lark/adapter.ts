/*
 * Connects a Lark bot to the gateway: events come in over the library's WebSocket, and messages,
 * edits and cards go out as requests through LarkApi. Incoming events are turned into messages or
 * presses and handed to the base class or the button handler. Since Lark edits a message only in
 * its original form, each text or card that is sent leaves a record of its form, which later edits
 * and the clearing of buttons rely on. Initialize must come before sending, and destroy drops the
 * client, the socket and the records.
 */
import type { Agent } from 'node:http';
import { EventDispatcher, WSClient } from '@larksuiteoapi/node-sdk';
import { messageOf } from '@velto/shared/utils/message-of';
import { EngineError } from '@velto/shared/i18n/say';
import { silentLogger } from '../../logger.ts';
import type {
  AdapterCapabilities,
  AdapterConfig,
  AdapterStatus,
  BotAdapter,
  BotInfo,
  InlineButton,
  SendOptions,
  SentMessageRef,
} from '../contract.ts';
import { handledSoon } from '../handled-soon.ts';
import { RecentMap } from '../../recent-map.ts';
import { CONNECT_TIMEOUT_MS, SocketAdapter } from '../socket/socket-adapter.ts';
import { applyProxy, isLarkEditExpiredError, LarkApi, noLibraryLog, type LarkApp, type SentMessage } from './api.ts';
import { findAppIdProblem, parseLarkCredentials, resolveLarkDomain } from './credentials.ts';
import { readMessage, readPress, type CardAction, type MessageEvent } from './events.ts';
import {
  buildClearedCard,
  buildLarkCard,
  formatForLarkPost,
  LARK_MAX_BUTTONS,
  toLarkText,
  wrapAsTrivialPost,
  type LarkFormatted,
} from './format.ts';

/**
 * The name alone decides: "photo.JPG" goes out as an image, "scan.tiff" as a file.
 */
const IMAGE_NAME = /\.(jpe?g|png|gif|webp|bmp)$/i;
/** Without it, a socket that died while the machine slept is never noticed. */
const PONG_TIMEOUT_SECONDS = 30;

/** Lark edits a message only in the form it was sent in, and a card only as a whole. */
type SentForm = { type: 'text' | 'post' } | { type: 'interactive'; text: string };

/**
 * Wraps plain text as well, so that a message sent as a post can be edited to text without
 * formatting.
 */
const toPost = (formatted: LarkFormatted) =>
  formatted.kind === 'post' ? formatted.post : wrapAsTrivialPost(formatted.text);

export class LarkAdapter extends SocketAdapter implements BotAdapter {
  readonly platform = 'lark';
  readonly capabilities: AdapterCapabilities = {
    messageEditing: true,
    maxEdits: 20,
    inlineButtons: true,
    maxButtons: LARK_MAX_BUTTONS,
    maxMessageLength: 30_000,
    markdown: 'lark-post',
    webhookSupport: false,
  };

  /**
   * Keyed by message id. For a card it also holds the current text, because clearing the buttons
   * means sending the whole card again.
   */
  readonly #sentForms = new RecentMap<SentForm>();
  #client?: LarkApi;
  #socket?: WSClient;

  /**
   * The credentials are parsed and the app id is checked before a socket or client exists, so bad
   * input fails without a connection attempt.
   */
  async initialize({ token, logger = silentLogger, endpoints, proxyFor }: AdapterConfig): Promise<void> {
    this.log = logger;
    const { appId, appSecret, domain } = parseLarkCredentials(token);
    const problem = findAppIdProblem(appId);
    if (problem) throw new EngineError(problem);

    const app = { appId, appSecret, domain: resolveLarkDomain(domain, endpoints) };
    // The proxy is set on the library's shared HTTP defaults, so it applies to the requests of
    // LarkApi too; the returned agent serves the socket.
    const socket = this.#createSocket(app, applyProxy(app.domain, proxyFor?.(app.domain)));
    // The socket asks for the secret only when it opens.
    this.#client = new LarkApi(app, (error) => this.report({ state: 'error', error }));
    this.#socket = socket;
    await this.open('Lark', () => socket.start({ eventDispatcher: this.#createDispatcher() }));
    this.log.info('[lark] connected', { event: 'lark_connected', domain });
  }

  async destroy(): Promise<void> {
    this.end();
    // Lark shares events out among an app's connections, so one that lingers would take half of them.
    this.#socket?.close({ force: true });
    // From here on, sending throws in #api, and a message event that still comes in is ignored.
    this.#socket = undefined;
    this.#client = undefined;
    this.#sentForms.clear();
  }

  async getBotInfo(): Promise<BotInfo | undefined> {
    // The name is optional to the caller, so a failed request counts as no name.
    const name = await this.#client?.getBotName().catch(() => undefined);
    return name ? { name } : undefined;
  }

  async sendText(chatId: string, text: string, { isDraft }: SendOptions = {}): Promise<SentMessageRef> {
    const formatted = formatForLarkPost(text);
    // A draft goes out as a post even when its text is plain: a later edit may bring formatting,
    // and a message sent as text could not take it.
    const isPlain = formatted.kind === 'text' && !isDraft;
    const type = isPlain ? 'text' : 'post';
    const content = isPlain ? toLarkText(formatted.text) : toPost(formatted);
    const { messageId, timestamp } = await this.#api().send(chatId, type, content);
    this.#sentForms.set(messageId, { type });
    return this.sent(chatId, messageId, timestamp);
  }

  async editMessage(_chatId: string, messageId: string, text: string): Promise<void> {
    // A message without a record is edited as text.
    const type = this.#sentForms.get(messageId)?.type ?? 'text';
    if (type === 'text') return this.#api().update(messageId, type, toLarkText(text));
    if (type === 'interactive') {
      // The new text replaces the old one in the record; otherwise clearing the buttons later
      // would bring back the text from before this edit. The card is rebuilt from the text alone,
      // without the list of buttons.
      this.#sentForms.set(messageId, { type, text });
      return this.#api().patchCard(messageId, buildClearedCard(text));
    }
    return this.#api().update(messageId, type, toPost(formatForLarkPost(text)));
  }

  async sendButtons(chatId: string, text: string, buttons: InlineButton[]): Promise<SentMessageRef> {
    if (buttons.length > LARK_MAX_BUTTONS) {
      const fields = { event: 'lark_button_cap', requested: buttons.length, cap: LARK_MAX_BUTTONS };
      this.log.warn('[lark] too many buttons; truncating to cap', fields);
    }
    const api = this.#api();
    // The card needs its own message id inside it, which Lark gives only after sending. So it is
    // sent with the id "pending" first and then patched with the real one.
    const { messageId, timestamp } = await this.#sendCard(api, chatId, text, buttons);
    // LarkApi gives an empty id when the answer names none; there is then nothing to patch or to
    // record.
    if (!messageId) return this.sent(chatId);

    // Recorded before the patch, so that the buttons can still be cleared if the patch fails.
    this.#sentForms.set(messageId, { type: 'interactive', text });
    // A failed patch does not reject, because the card is already in the chat and the caller needs
    // its reference.
    await api.patchCard(messageId, buildLarkCard(text, buttons, { messageId })).catch((error: unknown) => {
      if (isLarkEditExpiredError(error)) return;
      const fields = { event: 'lark_card_patch_failed', messageId, error: messageOf(error) };
      this.log.warn('[lark] failed to patch card with real messageId', fields);
    });
    return this.sent(chatId, messageId, timestamp);
  }

  async clearButtons(_chatId: string, messageId: string): Promise<void> {
    const form = this.#sentForms.get(messageId);
    // Of a card from before a restart the text is not known, and dead buttons are better than a wiped message.
    if (form?.type !== 'interactive') return;
    // Clearing is a best effort: failures end in a warning at most, and a message that can no
    // longer be edited passes silently.
    await this.#client?.patchCard(messageId, buildClearedCard(form.text)).catch((error: unknown) => {
      if (!isLarkEditExpiredError(error)) this.warnOfUnclearedButtons(messageId, error);
    });
  }

  async sendTyping(): Promise<void> {}

  async sendFile(chatId: string, file: Buffer, name: string, caption?: string): Promise<SentMessageRef> {
    const api = this.#api();
    // Lark takes files in two steps: the upload gives a key, and the message then refers to that
    // key.
    const { messageId, timestamp } = IMAGE_NAME.test(name)
      ? await api.send(chatId, 'image', { image_key: await api.uploadImage(file) })
      : await api.send(chatId, 'file', { file_key: await api.uploadFile(file, name), file_name: name });
    if (caption) {
      // The caption is a second message. If it fails, the file has still arrived, so this is only
      // logged, and the returned reference is that of the file in either case.
      await this.sendText(chatId, caption).catch((error: unknown) => {
        const fields = { event: 'lark_caption_failed', messageId, error: messageOf(error) };
        this.log.warn('[lark] caption follow-up failed', fields);
      });
    }
    return this.sent(chatId, messageId, timestamp);
  }

  /**
   * Sending and editing go through this and fail loudly without a client, while clearing buttons
   * and asking for the name quietly do nothing.
   */
  #api(): LarkApi {
    if (!this.#client) throw new Error('Lark adapter is not connected');
    return this.#client;
  }

  async #sendCard(api: LarkApi, chatId: string, text: string, buttons: InlineButton[]): Promise<SentMessage> {
    const card = buildLarkCard(text, buttons, { messageId: 'pending' });
    const fields = { chatId, buttonCount: buttons.length };
    try {
      const sent = await api.send(chatId, 'interactive', card);
      this.log.info('[lark] sent card', { event: 'lark_send_card_ok', ...fields, messageId: sent.messageId });
      return sent;
    } catch (error) {
      // The size is logged with the error and the error is thrown on, so the caller learns that no
      // card was sent.
      const failure = { error: messageOf(error), payloadSize: JSON.stringify(card).length };
      this.log.error('[lark] failed to send card', { event: 'lark_send_card_failed', ...fields, ...failure });
      throw error;
    }
  }

  #createSocket(app: LarkApp, agent?: Agent): WSClient {
    // Builds a callback that logs a socket event and passes the matching status on; ready and
    // reconnected both end in "connected".
    const reporter = (name: string, status: AdapterStatus) => () => {
      this.log.info(`[lark] ws ${name}`, { event: `lark_ws_${name}` });
      this.report(status);
    };
    return new WSClient({
      ...app,
      agent,
      logger: noLibraryLog,
      handshakeTimeoutMs: CONNECT_TIMEOUT_MS,
      wsConfig: { pingTimeout: PONG_TIMEOUT_SECONDS },
      onReady: reporter('ready', { state: 'connected' }),
      onReconnecting: reporter('reconnecting', { state: 'connecting' }),
      onReconnected: reporter('reconnected', { state: 'connected' }),
      // The library's own logger is silenced, so socket failures show up only through this
      // callback.
      onError: (failure) => {
        const error = messageOf(failure);
        this.log.error('[lark] ws error', { event: 'lark_ws_error', error });
        this.report({ state: 'error', error });
      },
    });
  }

  /** The handlers return soon: Lark sends an event again that is not answered within three seconds. */
  #createDispatcher(): EventDispatcher {
    return new EventDispatcher({ logger: noLibraryLog }).register({
      'im.message.receive_v1': (event) => handledSoon(this.inBackground('message', this.#handleMessage(event))),
      'card.action.trigger': (event: CardAction) => {
        // A press is answered at once with an empty object while its handling goes on in the
        // background; a message, by contrast, holds its answer back for up to two seconds.
        void this.inBackground('interaction', this.#handleCardAction(event));
        return {};
      },
    });
  }

  async #handleMessage(event: MessageEvent): Promise<void> {
    // The client is needed for reading the event, and is gone once the adapter is destroyed.
    if (this.#client) await this.receive(readMessage(event, this.#client, this.log));
  }

  async #handleCardAction(event: CardAction): Promise<void> {
    // An event id that was seen before gives no press, so a press delivered twice acts once.
    const press = this.isRepeated(event.event_id) ? undefined : readPress(event, this.log);
    if (press) await this.buttonHandler?.(press);
  }
}
