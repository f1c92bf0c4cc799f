/*
 * Keeps a chat platform in memory that meets the gateway's adapter contract. What a person writes
 * or presses goes straight to the handler that the gateway registered, and what the gateway sends
 * passes `#admit` and lands in `shown`. An entry's place in `shown` is its message id, so edits
 * and button removal find it by index. One connection flag decides whether sends and edits go
 * through; `initialize` sets it, while `destroy` and a status other than "connected" clear it.
 * `fakePlatforms` wraps such adapters in loaders and gives each new one to the test.
 */
import type {
  AdapterCapabilities,
  AdapterConfig,
  AdapterStatus,
  ButtonPress,
  ForumAdapter,
  HeardChat,
  IncomingMessage,
  InlineButton,
  SendOptions,
  TelegramChatInfo,
} from '@velto/messaging-gateway/adapters/contract';
import type { PlatformLoaders } from '@velto/messaging-gateway/adapters/platforms';
import { PLATFORM_IDS, type PlatformId, type WhatsAppUiEvent } from '@velto/shared/protocol/messaging';

/** A message of the bot as the chat shows it now. */
interface ShownMessage {
  messageId: string;
  channelId: string;
  threadId?: number;
  text: string;
  buttons: InlineButton[];
}

/** A chat platform in memory. Unless told otherwise, "ann" writes in the chat "home". */
export class FakeChatAdapter implements ForumAdapter {
  readonly platform: PlatformId;
  readonly capabilities: AdapterCapabilities;
  readonly shown: ShownMessage[] = [];
  isDestroyed = false;
  chatInfo: TelegramChatInfo | null = { type: 'supergroup', isForum: true, title: 'Team' };
  acceptedSupergroupChatId?: string;
  /** Runs before every send and edit, and may hold it up or throw. */
  beforeCall?: (call: 'send' | 'edit') => void | Promise<void>;
  beforeConnect?: () => void | Promise<void>;
  lastHeard: () => HeardChat[] = () => [];
  emitEvent?: (event: WhatsAppUiEvent) => void;
  #isConnected = false;
  #topics = 0;
  #written = 0;
  #onMessage?: (message: IncomingMessage) => Promise<void>;
  #onPress?: (press: ButtonPress) => Promise<void>;
  #onStatus?: (status: AdapterStatus) => void;

  constructor(platform: PlatformId) {
    this.platform = platform;
    // For "whatsapp" there are no edits and no buttons, with a maximum of 0; each other platform
    // has both, with up to 10 buttons.
    const isRich = platform !== 'whatsapp';
    this.capabilities = {
      messageEditing: isRich,
      inlineButtons: isRich,
      maxButtons: isRich ? 10 : 0,
      maxMessageLength: 2000,
      markdown: 'discord',
      webhookSupport: false,
    };
  }

  // The people's side.

  async write(text: string, fields: Partial<IncomingMessage> = {}): Promise<void> {
    const messageId = `in-${++this.#written}`;
    // `fields` comes last and so overrides any default, such as the sender. Without a handler the
    // message is lost; with one, `write` waits for it and passes on its failure.
    await this.#onMessage?.({ ...this.#origin, messageId, text, isGroup: false, timestamp: Date.now(), ...fields });
  }

  async press(buttonId: string, fields: Partial<ButtonPress> = {}): Promise<void> {
    await this.#onPress?.({ ...this.#origin, buttonId, ...fields });
  }

  texts(channelId = 'home'): string[] {
    return this.shown.filter((message) => message.channelId === channelId).map(({ text }) => text);
  }

  buttonIds(): string[] {
    return this.shown.flatMap(({ buttons }) => buttons.map(({ id }) => id));
  }

  /**
   * The flag changes before the handler runs, so a handler that asks `isConnected` gets the new
   * answer.
   */
  setStatus(status: AdapterStatus): void {
    this.#isConnected = status.state === 'connected';
    this.#onStatus?.(status);
  }

  get #origin() {
    return { platform: this.platform, channelId: 'home', messageId: 'in', senderId: 'ann' };
  }

  // The gateway's side.

  async initialize({ lastHeard }: Partial<AdapterConfig> = {}): Promise<void> {
    if (lastHeard) this.lastHeard = lastHeard;
    // A hook that throws or never ends leaves the adapter unconnected.
    await this.beforeConnect?.();
    this.#isConnected = true;
  }

  async destroy(): Promise<void> {
    this.#isConnected = false;
    this.isDestroyed = true;
  }

  isConnected = () => this.#isConnected;
  onMessage = (handler: (message: IncomingMessage) => Promise<void>) => void (this.#onMessage = handler);
  onButtonPress = (handler: (press: ButtonPress) => Promise<void>) => void (this.#onPress = handler);
  onStatus = (handler: (status: AdapterStatus) => void) => void (this.#onStatus = handler);
  onEvent = (listener: (event: WhatsAppUiEvent) => void) => void (this.emitEvent = listener);
  getBotInfo = () => ({ username: 'velto_bot' });
  getChatInfo = async () => this.chatInfo;
  setAcceptedSupergroupChatId = (chatId?: string) => void (this.acceptedSupergroupChatId = chatId);
  createForumTopic = async () => ({ threadId: ++this.#topics });
  sendTyping = async () => {};
  /**
   * Both end in `sendButtons`, so the same checks hold for them. Of a file only a line such as
   * "a.txt: 5 bytes" is kept.
   */
  sendText = (channelId: string, text: string, options?: SendOptions) => this.sendButtons(channelId, text, [], options);
  sendFile = (channelId: string, file: Buffer, name: string) =>
    this.sendText(channelId, `${name}: ${file.length} bytes`);

  async sendButtons(channelId: string, text: string, buttons: InlineButton[], options?: SendOptions) {
    await this.#admit('send', text);
    // The first message gets "0", the next "1". Nothing may be removed from `shown` or reordered.
    // The length is read after the wait and used without another, so two sends at once can't get
    // the same id.
    const messageId = String(this.shown.length);
    this.shown.push({ messageId, channelId, threadId: options?.threadId, text, buttons });
    return { platform: this.platform, channelId, messageId, timestamp: Date.now() };
  }

  async editMessage(_channelId: string, messageId: string, text: string): Promise<void> {
    await this.#admit('edit', text);
    this.shown[Number(messageId)]!.text = text;
  }

  async clearButtons(_channelId: string, messageId: string): Promise<void> {
    // This skips `#admit`: it works without a connection and doesn't run `beforeCall`. An unknown
    // id throws.
    this.shown[Number(messageId)]!.buttons = [];
  }

  /**
   * The hook runs first, so a connection lost while it holds the call still makes the call fail. A
   * text of 2000 characters passes, one of 2001 throws.
   */
  async #admit(call: 'send' | 'edit', text: string): Promise<void> {
    await this.beforeCall?.(call);
    if (!this.#isConnected) throw new Error('fetch failed');
    if (text.length > this.capabilities.maxMessageLength) throw new Error('message is too long');
  }
}

/** Platforms that take every credential but "wrong", and hand each adapter that is made to `onAdapter`. */
export function fakePlatforms(onAdapter: (adapter: FakeChatAdapter) => void): PlatformLoaders {
  const load = (platform: PlatformId) => async () => ({
    testCredentials: async (given: unknown) =>
      given === 'wrong' ? { success: false, error: 'Unauthorized' } : { success: true },
    createAdapter() {
      const adapter = new FakeChatAdapter(platform);
      // The test has the adapter before the gateway does, in time to set `beforeConnect` ahead of
      // `initialize`.
      onAdapter(adapter);
      return adapter;
    },
  });
  return Object.fromEntries(PLATFORM_IDS.map((platform) => [platform, load(platform)])) as unknown as PlatformLoaders;
}
