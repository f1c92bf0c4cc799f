import { extname } from 'node:path';
import {
  AttachmentTooLargeError,
  explainDrop,
  MAX_ATTACHMENT_BYTES,
  saveAttachment,
} from '@velto/messaging-gateway/adapters/download-attachment';
import { extensionOf } from '@velto/messaging-gateway/adapters/extension-of';
import type { IncomingEvent } from '@velto/messaging-gateway/adapters/whatsapp/protocol';
import { createKeyedMutex } from '@velto/shared/utils/keyed-mutex';
import { mediaOf, textOf, type Origin } from './incoming.ts';
import type { LibraryMessage, WhatsAppLibrary } from './library.ts';

const REMEMBERED_IDS = 1000;
const DOWNLOAD_TIMEOUT_MS = 120_000;

interface InboxOwner {
  deliver(event: IncomingEvent): void;
  reply(channelId: string, text: string): Promise<unknown>;
}

/** Hands each message on once, with its file, and in the order of its chat. */
export class Inbox {
  readonly #library: WhatsAppLibrary;
  readonly #owner: InboxOwner;
  readonly #seen = new Set<string>();
  readonly #inOrder = createKeyedMutex();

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
        this.#owner.deliver({ ...event, attachments: media && [await this.#download(message, media)] });
      } catch (error) {
        await this.#owner.reply(origin.channelId, explainDrop(error));
      }
    });
  }

  #isNew({ channelId, messageId }: Origin): boolean {
    const key = `${channelId} ${messageId}`;
    if (this.#seen.has(key)) return false;
    this.#seen.add(key);
    if (this.#seen.size > REMEMBERED_IDS) this.#seen.delete(this.#seen.values().next().value!);
    return true;
  }

  async #download(message: LibraryMessage, media: NonNullable<ReturnType<typeof mediaOf>>) {
    if (Number(media.fileLength) > MAX_ATTACHMENT_BYTES) throw new AttachmentTooLargeError();
    const mimeType = media.mimetype ?? undefined;
    const name = media.fileName || `${media.type}-${Date.now()}`;
    const fileName = extname(name) ? name : name + extensionOf(mimeType);
    const options = { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) };
    const stream = await this.#library.downloadMediaMessage(message, 'stream', { options });
    return { type: media.type, fileName, mimeType, ...(await saveAttachment(stream, fileName)) };
  }
}
