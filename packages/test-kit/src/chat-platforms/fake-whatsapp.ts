import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo, type Socket } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { readFrames } from '@velto/messaging-gateway/adapters/whatsapp/protocol';
import type { FakeBotMessage, FakeChatPlatform } from './fake-chat-platform.ts';

const OWNER = 1;
const RESTART_REQUIRED = 515;

type DeviceFrame = { isLinked: boolean } | { hasReceived: true } | { chatId: string; message: FakeBotMessage };

const chatOf = (person: number) => `${person}@s.whatsapp.net`;

/** Installs a stand-in for the add-on in the configuration folder, which the real worker then loads. */
export async function startFakeWhatsApp(configDir: string): Promise<FakeWhatsApp> {
  const whatsapp = new FakeWhatsApp();
  const port = await whatsapp.listen();
  const folder = join(configDir, 'addons/node_modules/baileys');
  const source = pathToFileURL(join(import.meta.dirname, 'fake-whatsapp-library.ts'));
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ version: '0.0.0' }));
  const load = `require(require('node:url').fileURLToPath(${JSON.stringify(source)}))`;
  writeFileSync(join(folder, 'index.js'), `module.exports = ${load}.createLibrary(${port});`);
  return whatsapp;
}

/** WhatsApp with one account, that of person 1: their chat with the bot is the one with themselves. */
export class FakeWhatsApp implements FakeChatPlatform {
  readonly endpoint = '';
  readonly #server = createServer((socket) => {
    this.#device = socket.on('error', () => {});
    this.#isOpen = false;
    readFrames<DeviceFrame>(socket, (frame) => this.#onFrame(frame));
  });
  readonly #sent: { chatId: string; message: FakeBotMessage }[] = [];
  /** Repeated for the next connection, until the device has confirmed them. */
  readonly #unconfirmed: object[] = [];
  #device?: Socket;
  #isOpen = false;
  #lastId = 0;

  async listen(): Promise<number> {
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
    return (this.#server.address() as AddressInfo).port;
  }

  /** The phone confirms the link of the device that shows its code. */
  scan(): void {
    this.#tell('creds.update', { account: {} });
    this.disconnect(RESTART_REQUIRED);
  }

  /** Ends the device's connection with one of WhatsApp's codes; 401 is a link removed on the phone. */
  disconnect(statusCode: number): void {
    this.#isOpen = false;
    this.#tell('connection.update', { connection: 'close', lastDisconnect: { error: { output: { statusCode } } } });
    this.#device?.end();
  }

  say(person: number, text: string): void {
    this.post(person, { conversation: text });
  }

  sendFile(person: number, fileName: string, content: string, caption: string): void {
    this.post(person, { documentMessage: { fileName, caption, content, fileLength: content.length } });
  }

  /** A message of any kind, with the fields of the library. */
  post(person: number, message: object, id = `M${++this.#lastId}`): void {
    this.#deliver({ key: { id, remoteJid: chatOf(person), fromMe: person === OWNER }, message });
  }

  received(person: number): FakeBotMessage[] {
    return this.#sent.filter(({ chatId }) => chatId === chatOf(person)).map(({ message }) => message);
  }

  async close(): Promise<void> {
    const closed = once(this.#server.close(), 'close');
    this.#device?.destroy();
    await closed;
  }

  #onFrame(frame: DeviceFrame): void {
    if ('hasReceived' in frame) return void this.#unconfirmed.shift();
    if ('message' in frame) {
      this.#sent.push(frame);
      // A device hears its own messages too.
      const key = { id: frame.message.id, remoteJid: frame.chatId, fromMe: true };
      return this.#deliver({ key, message: { conversation: frame.message.text } });
    }
    this.#isOpen = frame.isLinked;
    this.#tell('connection.update', frame.isLinked ? { connection: 'open' } : { qr: 'fake-qr' });
    for (const message of this.#unconfirmed.splice(0)) this.#deliver(message);
  }

  #deliver(message: object): void {
    this.#unconfirmed.push(message);
    if (this.#isOpen) this.#tell('messages.upsert', { messages: [message] });
  }

  #tell(name: string, event: object): void {
    this.#device?.write(`${JSON.stringify({ name, event })}\n`);
  }
}
