import type { EngineText } from '@velto/shared/i18n/say';
import type { MessagingTestResult, PlatformId, WhatsAppUiEvent } from '@velto/shared/protocol/messaging';
import type { MessagingEndpoints } from '../endpoints.ts';
import type { MessagingLogger } from '../logger.ts';

export interface AdapterCapabilities {
  messageEditing: boolean;
  /** How often one message can be edited, where there is a limit. */
  maxEdits?: number;
  inlineButtons: boolean;
  maxButtons: number;
  maxMessageLength: number;
  markdown: 'v2' | 'whatsapp' | 'discord' | 'slack' | 'lark-post';
  webhookSupport: boolean;
}

/** Who wrote or pressed, and where. Numeric ids travel as their decimal text. */
export interface ChatEvent {
  platform: PlatformId;
  channelId: string;
  /** A topic of a Telegram forum. */
  threadId?: number;
  messageId: string;
  senderId: string;
  senderName?: string;
  senderUsername?: string;
  senderIsBot?: boolean;
}

export interface IncomingMessage extends ChatEvent {
  /** The text, or the caption of a file; empty when there is none. */
  text: string;
  /** Files that are on this machine already. */
  attachments?: IncomingAttachment[];
  /**
   * Fetches its files, once the sender is let in, and completes `text` where more of it comes with them. When it fails,
   * the sender is told and the message goes no further.
   */
  download?(): Promise<IncomingAttachment[]>;
  /** The message that its sender has chosen to answer; in a thread the one that began it. */
  repliesTo?: string;
  /** Others talk here too, so the bot of an unbound chat answers commands only. */
  isGroup: boolean;
  /** When it was written, by the platform's clock. */
  timestamp: number;
  /** The platform's own record, for diagnosis only. */
  raw?: unknown;
}

export interface IncomingAttachment {
  type: 'photo' | 'document' | 'voice' | 'video' | 'audio';
  fileId: string;
  fileName?: string;
  mimeType?: string;
  fileSize?: number;
  /** The downloaded copy. The gateway deletes it when it is done with the message. */
  localPath?: string;
}

export interface ButtonPress extends ChatEvent {
  buttonId: string;
  data?: string;
}

export interface InlineButton {
  /** Comes back unchanged as `buttonId`. */
  id: string;
  label: string;
  data?: string;
}

export interface SentMessageRef {
  platform: PlatformId;
  channelId: string;
  /** Empty when the platform told none. */
  messageId: string;
  /** By the clock that dates what people write. Their messages can reach us long after they were written. */
  timestamp?: number;
}

export interface SendOptions {
  threadId?: number;
  /** An edit will put something longer in its place, with any formatting. */
  isDraft?: boolean;
}

/** A chat, and when the last message was written that has reached us from it. */
export interface HeardChat {
  channelId: string;
  timestamp: number;
}

/** The proxy through which an address is reached; nothing for a direct connection. */
export type ProxyFor = (url: string) => string | undefined;

export interface AdapterConfig {
  /** From the credential store; for Slack and Lark the JSON text of their credentials. */
  token: string;
  logger?: MessagingLogger;
  endpoints?: MessagingEndpoints;
  /** For the connections that a library does not make with Node's `fetch`, which follows the user's proxy by itself. */
  proxyFor?: ProxyFor;
  /** Telegram. */
  acceptedSupergroupChatId?: string;
  /** The bound chats, for platforms that keep little or nothing for a bot that is away. */
  lastHeard?: () => HeardChat[];
}

/** A change of the link after `initialize`. "connecting": it is lost and being made again. "error": it stays lost. */
export type AdapterStatus = { state: 'connected' } | { state: 'connecting' | 'error'; error?: string | EngineText };

/**
 * One chat platform. Calls may overlap. A send that fails throws; the gateway tries again when the error tells of a
 * rate limit ("429" or "Too Many Requests" in its message, with `retryAfterMs` where known) or of a lost connection.
 */
export interface PlatformAdapter<Config = AdapterConfig> {
  readonly platform: PlatformId;
  readonly capabilities: AdapterCapabilities;
  /** Connects, once for each adapter. The message of its error is shown to the user, so it holds no token. */
  initialize(config: Config): Promise<void>;
  /** Also called after a failed `initialize`. */
  destroy(): Promise<void>;
  isConnected(): boolean;
  /** Replaces the handler, which never waits for an agent's turn. */
  onMessage(handler: (message: IncomingMessage) => Promise<void>): void;
  onButtonPress(handler: (press: ButtonPress) => Promise<void>): void;
  onStatus?(handler: (status: AdapterStatus) => void): void;
  sendText(channelId: string, text: string, options?: SendOptions): Promise<SentMessageRef>;
  /** Throws when the platform refuses: the gateway then sends an answer anew instead of losing it. */
  editMessage(channelId: string, messageId: string, text: string, options?: SendOptions): Promise<void>;
  sendButtons(channelId: string, text: string, buttons: InlineButton[], options?: SendOptions): Promise<SentMessageRef>;
  /** Never fails. */
  sendTyping(channelId: string, options?: SendOptions): Promise<void>;
  sendFile(
    channelId: string,
    file: Buffer,
    fileName: string,
    caption?: string,
    options?: SendOptions,
  ): Promise<SentMessageRef>;
  /** Takes the buttons off a message and keeps its text. Never fails. */
  clearButtons?(channelId: string, messageId: string, options?: SendOptions): Promise<void>;
}

/** An adapter as those know it who do not start it. */
export type ChatAdapter = Omit<PlatformAdapter, 'initialize'>;

/** Telegram tells a `username`, the others a `name`. */
export interface BotInfo {
  username?: string;
  name?: string;
}

export interface BotAdapter extends PlatformAdapter {
  getBotInfo(): Promise<BotInfo | null | undefined> | BotInfo | null | undefined;
}

export interface TelegramChatInfo {
  type: string;
  isForum?: boolean;
  title?: string;
}

/** What Telegram's adapter can do besides. */
export interface ForumAdapter extends BotAdapter {
  getChatInfo(chatId: string): Promise<TelegramChatInfo | null>;
  setAcceptedSupergroupChatId(chatId: string | undefined): void;
  createForumTopic(chatId: string, name: string): Promise<{ threadId: number }>;
}

export interface WhatsAppWorkerOptions {
  workerEntry: string;
  runtimeBin?: string;
  pairingMode?: 'qr' | 'code';
}

export interface WhatsAppAdapterConfig extends WhatsAppWorkerOptions {
  authStateDir: string;
  selfChatMode?: boolean;
  responsePrefix?: string;
  sendTimeoutMs?: number;
  logger?: MessagingLogger;
}

/** WhatsApp's adapter: a device linked to the user's own account. */
export interface LinkedDeviceAdapter extends PlatformAdapter<WhatsAppAdapterConfig> {
  onEvent(listener: (event: WhatsAppUiEvent) => void): () => void;
  requestPairingCode(phoneNumber: string): Promise<void>;
}

/** What the `index.ts` of a bot platform's folder exports. */
export interface BotModule<Credentials, Adapter = BotAdapter> {
  createAdapter(): Adapter;
  /** Checks the form, then asks the platform once. Every problem is an answer, never an error. */
  testCredentials(credentials: Credentials, endpoints?: MessagingEndpoints): Promise<MessagingTestResult>;
}
