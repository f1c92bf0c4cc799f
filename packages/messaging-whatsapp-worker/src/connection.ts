import { mkdir, rm } from 'node:fs/promises';
import { globalAgent } from 'node:https';
import { join } from 'node:path';
import type {
  SendCommand,
  StartCommand,
  WhatsAppWorkerEvent,
} from '@velto/messaging-gateway/adapters/whatsapp/protocol';
import { RecentMap } from '@velto/messaging-gateway/recent-map';
import { atomicWriteFile } from '@velto/shared/utils/disk/files';
import { messageOf } from '@velto/shared/utils/message-of';
import { withinLimit } from '@velto/shared/utils/within-limit';
import { engineError, say, tell } from '@velto/shared/i18n/say';
import { Inbox } from './inbox.ts';
import { newMessageId, originOf, withoutDevice } from './incoming.ts';
import type {
  AuthState,
  ConnectionUpdate,
  LibraryError,
  LibrarySocket,
  OutgoingContent,
  WhatsAppLibrary,
} from './library.ts';

const LOGGED_OUT = 401;
const FORBIDDEN = 403;
const CONNECTION_CLOSED = 428;
const REPLACED = 440;
/** Follows every new link. */
const RESTART_REQUIRED = 515;

const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 60_000;
const VERSION_TIMEOUT_MS = 5000;
/** The application kills a worker that takes much longer to end. */
const FAREWELL_MS = 1000;

const NOT_LINKED = say('engine.messaging.notLinked');
const THROWN_OUT = say('engine.messaging.thrownOut');

const ignore = () => {};
/** The library's own would write messages and keys to the stream of our frames. */
const silence = { level: 'silent', trace: ignore, debug: ignore, info: ignore, warn: ignore, error: ignore };
const silentLibraryLogger: object = { ...silence, child: () => silentLibraryLogger };

/** The link to one account: makes it, takes it up again after a cut, and sends through it. */
export class Connection {
  readonly #library: WhatsAppLibrary;
  readonly #settings: StartCommand;
  readonly #emit: (event: WhatsAppWorkerEvent) => void;
  readonly #inbox: Inbox;
  /** A phone that can't decrypt a message, as after a new link, asks for it again and else never shows it. */
  readonly #sent = new RecentMap<unknown>();
  readonly #readyToPair = Promise.withResolvers<void>();
  #socket?: LibrarySocket;
  #isOpen = false;
  #failures = 0;
  #timer?: NodeJS.Timeout;
  /** Writes to the folder of the link, one after the other. */
  #stored = Promise.resolve();

  constructor(library: WhatsAppLibrary, settings: StartCommand, emit: (event: WhatsAppWorkerEvent) => void) {
    this.#library = library;
    this.#settings = settings;
    this.#emit = emit;
    this.#inbox = new Inbox(library, { deliver: emit, reply: (chat, text) => this.#post(chat, this.#textOf(text)) });
  }

  async open(): Promise<void> {
    const { authStateDir } = this.#settings;
    // The files in this folder are all that is needed to read and write as the user.
    await mkdir(authStateDir, { recursive: true, mode: 0o700 });
    const auth = await this.#library.useMultiFileAuthState(authStateDir);
    await this.#connect(auth);
  }

  /** Waits for the keys to be written: half a file would cost the link. */
  async close(): Promise<void> {
    await withinLimit(FAREWELL_MS, 'The chats were not told in time', this.#inbox.giveUpFiles()).catch(ignore);
    clearTimeout(this.#timer);
    const socket = this.#socket;
    this.#socket = undefined;
    socket?.end(undefined);
    await this.#stored;
  }

  async requestPairingCode(phoneNumber: string): Promise<string> {
    await this.#readyToPair.promise;
    if (this.#isOpen) throw engineError('engine.messaging.linkedAlready');
    if (!this.#socket) throw engineError('engine.messaging.whatsAppOffline');
    return this.#socket.requestPairingCode(phoneNumber);
  }

  /** Gives the message's id. */
  send(command: SendCommand): Promise<string> {
    if (command.type === 'send_text') return this.#post(command.channelId, this.#textOf(command.text));
    const { channelId, dataBase64, filename: fileName, caption } = command;
    const document = Buffer.from(dataBase64, 'base64');
    return this.#post(channelId, { document, fileName, mimetype: 'application/octet-stream', caption });
  }

  /** Without a preview, for which this machine would fetch whatever address a model wrote. */
  #textOf(text: string): OutgoingContent {
    const { responsePrefix } = this.#settings;
    return { text: responsePrefix ? `${responsePrefix} ${text}` : text, linkPreview: null };
  }

  async #post(channelId: string, content: OutgoingContent): Promise<string> {
    if (!this.#socket || !this.#isOpen) throw engineError('engine.messaging.whatsAppOffline');
    const messageId = newMessageId();
    const sent = await this.#socket.sendMessage(channelId, content, { messageId }).catch((error: LibraryError) => {
      // The gateway sends again what failed with these words.
      throw error.output?.statusCode === CONNECTION_CLOSED ? engineError('engine.messaging.whatsAppOffline') : error;
    });
    this.#sent.set(messageId, sent?.message);
    return messageId;
  }

  async #connect(auth: AuthState): Promise<void> {
    const { version } = await this.#library.fetchLatestBaileysVersion({ timeout: VERSION_TIMEOUT_MS });
    const socket = (this.#socket = this.#library.makeWASocket({
      auth: auth.state,
      version,
      logger: silentLibraryLogger,
      // This agent follows the proxy of the environment.
      agent: globalAgent,
      // The phone stays silent for as long as a linked device is online.
      markOnlineOnConnect: false,
      getMessage: async ({ id }) => this.#sent.get(id ?? ''),
    }));
    socket.ev.on('creds.update', () => socket === this.#socket && this.#store(() => this.#saveLink(auth)));
    socket.ev.on('connection.update', (update) => socket === this.#socket && this.#onUpdate(update, auth));
    socket.ev.on('messages.upsert', ({ messages }) => {
      for (const message of messages) {
        const origin = socket.user && originOf(message, socket.user, this.#settings.selfChatMode);
        if (origin) this.#inbox.take(message, origin).catch(this.#report);
      }
    });
  }

  #onUpdate({ connection, qr, lastDisconnect }: ConnectionUpdate, auth: AuthState): void {
    if (qr || connection === 'open' || connection === 'close') this.#readyToPair.resolve();
    if (qr && this.#settings.pairingMode === 'qr') this.#emit({ type: 'qr', qr });
    if (connection === 'close') this.#onClose(lastDisconnect, auth);
    if (connection !== 'open') return;
    this.#isOpen = true;
    this.#failures = 0;
    const account = this.#socket?.user;
    this.#emit({ type: 'connected', jid: account && withoutDevice(account.id), name: account?.name });
  }

  #onClose({ error }: ConnectionUpdate['lastDisconnect'] = {}, auth: AuthState): void {
    this.#socket = undefined;
    this.#isOpen = false;
    const code = error?.output?.statusCode;
    if (code === RESTART_REQUIRED && this.#failures++ === 0) return this.#reconnect(auth, 0);
    if (code === LOGGED_OUT) {
      // With the dead keys in place, no new link could be made.
      this.#store(() => rm(this.#settings.authStateDir, { recursive: true, force: true }));
      return this.#emit({ type: 'disconnected', loggedOut: true, reason: 'The link was removed on the phone.' });
    }
    this.#emit({ type: 'disconnected', loggedOut: false, reason: error?.message });
    // Codes that nobody scans would come for ever, and two holders of one link would throw each other out.
    if (!auth.state.creds.account) return this.#emit({ type: 'error', ...tell({ message: NOT_LINKED }) });
    if (code === REPLACED || code === FORBIDDEN) return this.#emit({ type: 'error', ...tell({ message: THROWN_OUT }) });
    this.#reconnect(auth, Math.min(FIRST_RETRY_MS * 2 ** this.#failures++, LONGEST_RETRY_MS));
  }

  #reconnect(auth: AuthState, delayMs: number): void {
    this.#timer = setTimeout(() => void this.#connect(auth).catch(this.#report), delayMs);
  }

  /** The library's own way overwrites the file. Half of it, as on a full drive, would cost the link. */
  #saveLink({ state }: AuthState): Promise<void> {
    const text = JSON.stringify(state.creds, this.#library.BufferJSON.replacer);
    return atomicWriteFile(join(this.#settings.authStateDir, 'creds.json'), text, { mode: 0o600 });
  }

  #store(write: () => Promise<void>): void {
    this.#stored = this.#stored.then(write).catch(this.#report);
  }

  readonly #report = (error: unknown) => this.#emit({ type: 'error', message: messageOf(error) });
}
