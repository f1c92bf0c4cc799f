// Stands in for the WhatsApp add-on inside the real worker. All that the library would hear from WhatsApp, it hears
// from the fake of `fake-whatsapp.ts`.
import { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { readFrames } from '@velto/messaging-gateway/adapters/whatsapp/protocol';
import type { LibrarySocket, WhatsAppLibrary } from '@velto/messaging-whatsapp-worker/library';

const FAKE_ACCOUNT = { id: '1:7@s.whatsapp.net', name: 'Person 1' };

export function createLibrary(port: number): WhatsAppLibrary {
  return {
    makeWASocket: (config) => makeSocket(port, config),
    async useMultiFileAuthState(folder) {
      const file = join(folder, 'creds.json');
      // That the file exists is enough to count as linked; its content isn't read.
      const creds = existsSync(file) ? { account: {} } : {};
      return { state: { creds } };
    },
    BufferJSON: { replacer: (_name, value) => value },
    fetchLatestBaileysVersion: async () => ({ version: [2, 0, 0] }),
    normalizeMessageContent: (content) => content ?? undefined,
    async downloadMediaMessage({ message }) {
      // `sendFile` of the fake puts the content into the message as a plain string, so there is
      // nothing to fetch.
      const { content } = message!.documentMessage as { content: string };
      return new Blob([content]).stream();
    },
  };
}

type Config = Parameters<WhatsAppLibrary['makeWASocket']>[0];

function makeSocket(port: number, { auth: { creds }, getMessage }: Config): LibrarySocket {
  const ev = new EventEmitter();
  const socket = connect(port, '127.0.0.1');
  const write = (frame: object) => socket.write(`${JSON.stringify(frame)}\n`);
  // This has to be the first frame: by it the fake opens the connection or sends a QR code, then
  // repeats unconfirmed messages. Node holds the write until the socket is connected.
  write({ isLinked: creds.account !== undefined });
  readFrames<{ name: string; event: object }>(socket, ({ name, event }) => {
    // `creds` is the object the caller passed in. It is updated before the event goes on, so a
    // listener that saves it finds `account` there.
    if (name === 'creds.update') Object.assign(creds, event);
    // The fake puts one message into each such event and strikes its oldest unconfirmed one for
    // each confirmation.
    if (name === 'messages.upsert') write({ hasReceived: true });
    ev.emit(name, event);
  });
  // `close` follows an `error` too, so a lost connection is reported from there and the error
  // needs no handling of its own.
  socket.on('error', () => {}).on('close', () => ev.emit('connection.update', { connection: 'close' }));
  return {
    user: FAKE_ACCOUNT,
    ev,
    async sendMessage(chatId, content, { messageId }) {
      const file = 'document' in content ? { name: content.fileName, content: `${content.document}` } : undefined;
      const text = 'text' in content ? content.text : (content.caption ?? '');
      const message = { id: messageId, text, buttons: [], file };
      // The phone could not decrypt the first copy, and shows what it gets when it asks again.
      setImmediate(() => void getMessage({ id: messageId }).then((again) => write({ chatId, message: again })));
      return { message };
    },
    requestPairingCode: async (phoneNumber) => `CODE${phoneNumber.slice(-4)}`,
    end: () => socket.end(),
  };
}
