import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import { messageOf } from '@velto/shared/utils/message-of';
import type { Said } from '@velto/core/said';
import { say, tell } from '@velto/shared/i18n/say';

const NAME = 'baileys';
const VERSION = '6.17.16';

export interface Account {
  id: string;
  /** The account's second id, which hides its number. */
  lid?: string;
  name?: string;
}

export interface Media {
  caption?: string | null;
  mimetype?: string | null;
  fileName?: string | null;
  fileLength?: unknown;
  /** Of audio: it was spoken into the phone. */
  ptt?: boolean | null;
}

export interface MessageContent {
  conversation?: string | null;
  /** `stanzaId` is the message that it answers. */
  extendedTextMessage?: { text?: string | null; contextInfo?: { stanzaId?: string | null } | null } | null;
  imageMessage?: Media | null;
  documentMessage?: Media | null;
  audioMessage?: Media | null;
  videoMessage?: Media | null;
}

export interface LibraryMessage {
  key: { id?: string | null; remoteJid?: string | null; fromMe?: boolean | null; participant?: string | null };
  message?: MessageContent | null;
  pushName?: string | null;
  /** Seconds, as a number or an object that converts to one. */
  messageTimestamp?: unknown;
}

export type LibraryError = Error & { output?: { statusCode?: number } };

export interface ConnectionUpdate {
  connection?: 'connecting' | 'open' | 'close';
  qr?: string;
  lastDisconnect?: { error?: LibraryError };
}

export type OutgoingContent =
  | { text: string; linkPreview: null }
  | { document: Buffer; fileName: string; mimetype: string; caption?: string };

interface SocketEvents {
  'creds.update': unknown;
  'connection.update': ConnectionUpdate;
  'messages.upsert': { messages: LibraryMessage[] };
}

export interface LibrarySocket {
  user?: Account;
  ev: { on<Name extends keyof SocketEvents>(name: Name, listener: (event: SocketEvents[Name]) => void): void };
  sendMessage(
    chatId: string,
    content: OutgoingContent,
    options: { messageId: string },
  ): Promise<{ message?: unknown } | undefined>;
  requestPairingCode(phoneNumber: string): Promise<string>;
  end(error: undefined): void;
}

export interface AuthState {
  /** `account` is there once a phone has confirmed the link. */
  state: { creds: { account?: unknown } };
}

interface SocketConfig extends Record<string, unknown> {
  auth: AuthState['state'];
  /** Gives the content of a message that was sent. */
  getMessage(key: LibraryMessage['key']): Promise<unknown>;
}

/** All that we use of the add-on, whose own types cannot be had here. */
export interface WhatsAppLibrary {
  makeWASocket(config: SocketConfig): LibrarySocket;
  useMultiFileAuthState(folder: string): Promise<AuthState>;
  /** How it writes keys into JSON. */
  BufferJSON: { replacer(name: string, value: unknown): unknown };
  /** Of WhatsApp's web client; old ones are turned away. It answers with its own when it cannot ask. */
  fetchLatestBaileysVersion(options: { timeout: number }): Promise<{ version: number[] }>;
  /** Unwraps disappearing messages and documents with a caption. */
  normalizeMessageContent(content: LibraryMessage['message']): MessageContent | undefined;
  downloadMediaMessage(message: LibraryMessage, as: 'stream', options: object): Promise<AsyncIterable<Uint8Array>>;
}

export function loadLibrary():
  | { library: WhatsAppLibrary; version: string }
  | { reason: string; message: string; said?: Said } {
  const addOns = join(CONFIG_DIR, 'addons');
  const folder = join(addOns, 'node_modules', NAME);
  const command = `npm install --prefix "${addOns}" ${NAME}@${VERSION}`;
  const advice = say('engine.messaging.addOnAdvice', { command });
  if (!existsSync(folder))
    return tell({ reason: 'addon_missing', message: say('engine.messaging.addOnMissing', { advice }) });
  try {
    const require = createRequire(import.meta.url);
    const { version } = require(join(folder, 'package.json')) as { version: string };
    return { library: require(folder) as WhatsAppLibrary, version };
  } catch (error) {
    const [cause = ''] = messageOf(error).split('\n');
    return tell({ reason: 'addon_broken', message: say('engine.messaging.addOnBroken', { cause, command }) });
  }
}
