import { extname } from 'node:path';
import {
  AttachmentTooLargeError,
  downloadEach,
  explainDrop,
  LOST_MESSAGE,
  MAX_ATTACHMENT_BYTES,
  saveAttachment,
} from '@velto/messaging-gateway/adapters/download-attachment';
import { extensionOf } from '@velto/messaging-gateway/adapters/extension-of';
import { MessageParts } from '@velto/messaging-gateway/adapters/message-parts';
import type { IncomingEvent } from '@velto/messaging-gateway/adapters/whatsapp/protocol';
import { createKeyedMutex } from '@velto/shared/utils/keyed-mutex';
import { mediaOf, textOf, type Origin } from './incoming.ts';
import type { LibraryMessage, WhatsAppLibrary } from './library.ts';

const REMEMBERED_IDS = 1000;
const DOWNLOAD_TIMEOUT_MS = 120_000;
/** A phone sends each file of an album as soon as it is uploaded, and the library tells of no album. */
const ALBUM_PAUSE_MS = 2000;

interface SentFile {
  message: LibraryMessage;
  media: NonNullable<ReturnType<typeof mediaOf>>;
}

interface InboxOwner {
  deliver(event: IncomingEvent): void;
  reply(channelId: string, text: string): Promise<unknown>;
}

/** Hands each message on once, with its files, and in the order of its chat. */
export class Inbox {
  readonly #library: WhatsAppLibrary;
  readonly #owner: InboxOwner;
  readonly #seen = new Set<string>();
  readonly #inOrder = createKeyedMutex();
  readonly #albums = new MessageParts<SentFile>(ALBUM_PAUSE_MS);
  /** Messages whose files are still to come, each with its chat. */
  readonly #awaitingFiles = new Map<Promise<SentFile[]>, string>();

  constructor(library: WhatsAppLibrary, owner: InboxOwner) {
    this.#library = library;
    this.#owner = owner;
  }

  async take(message: LibraryMessage, origin: Origin): Promise<void> {
    const content = this.#library.normalizeMessageContent(message.message) ?? {};
    const text = textOf(content);
    const media = mediaOf(content);
    // Before it counts as seen: one that could not be decrypted comes empty first, and again under the same id.
    if ((!text && !media) || !this.#isNew(origin)) return;

    const files = media && this.#albums.take(`${origin.channelId} ${origin.senderId}`, { message, media });
    if (media && !files) return;
    if (files) this.#awaitingFiles.set(files, origin.channelId);
    const timestamp = Number(message.messageTimestamp) * 1000 || Date.now();
    const event: IncomingEvent = {
      type: 'incoming',
      ...origin,
      senderName: message.pushName ?? undefined,
      repliesTo: content.extendedTextMessage?.contextInfo?.stanzaId ?? undefined,
      text,
      timestamp,
    };
    await this.#inOrder(origin.channelId, async () => {
      try {
        const whole = files ? { ...event, ...(await this.#fetch(await files)) } : event;
        if (!files || this.#awaitingFiles.has(files)) this.#owner.deliver(whole);
      } catch (error) {
        await this.#owner.reply(origin.channelId, explainDrop(error));
      } finally {
        if (files) this.#awaitingFiles.delete(files);
      }
    });
  }

  /** WhatsApp repeats nothing that a device has received, so who has sent a file has to be told that it is lost. */
  async giveUpFiles(): Promise<void> {
    const chats = new Set(this.#awaitingFiles.values());
    this.#awaitingFiles.clear();
    await Promise.allSettled([...chats].map((chat) => this.#owner.reply(chat, LOST_MESSAGE)));
  }

  #isNew({ channelId, messageId }: Origin): boolean {
    const key = `${channelId} ${messageId}`;
    if (this.#seen.has(key)) return false;
    this.#seen.add(key);
    if (this.#seen.size > REMEMBERED_IDS) this.#seen.delete(this.#seen.values().next().value!);
    return true;
  }

  async #fetch(files: SentFile[]): Promise<Pick<IncomingEvent, 'text' | 'attachments'>> {
    const captions = files.map(({ media }) => media.caption).filter(Boolean);
    return { text: captions.join('\n'), attachments: await downloadEach(files, (file) => this.#download(file)) };
  }

  async #download({ message, media }: SentFile) {
    if (Number(media.fileLength) > MAX_ATTACHMENT_BYTES) throw new AttachmentTooLargeError();
    const mimeType = media.mimetype ?? undefined;
    const name = media.fileName || `${media.type}-${Date.now()}`;
    const fileName = extname(name) ? name : name + extensionOf(mimeType);
    const options = { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) };
    const stream = await this.#library.downloadMediaMessage(message, 'stream', { options });
    return { type: media.type, fileName, mimeType, ...(await saveAttachment(stream, fileName)) };
  }
}
