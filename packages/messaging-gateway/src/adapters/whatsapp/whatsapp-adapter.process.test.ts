import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { WhatsAppUiEvent } from '@velto/shared/protocol/messaging';
import { SUBPROCESSES } from '@velto/shared/subprocesses';
import { startFakeWhatsApp, type FakeWhatsApp } from '@velto/test-kit/chat-platforms/fake-whatsapp';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { until } from '@velto/test-kit/waiting';
import type { IncomingMessage, WhatsAppAdapterConfig } from '../contract.ts';
import { WhatsAppAdapter } from './whatsapp-adapter.ts';

const WORKER = join(import.meta.dirname, '../../../../..', SUBPROCESSES['messaging-whatsapp-worker']);
const ME = '1@s.whatsapp.net';

let home: TestHome;
let authStateDir: string;
let adapter: WhatsAppAdapter;
let events: WhatsAppUiEvent[];
let messages: IncomingMessage[];

const start = (config: Partial<WhatsAppAdapterConfig> = {}) =>
  adapter.initialize({ workerEntry: WORKER, authStateDir, selfChatMode: true, ...config });
const heard = (event: Partial<WhatsAppUiEvent>) => until(() => expect(events.at(-1)).toMatchObject(event));

beforeEach(() => {
  home = makeTestHome();
  home.enter();
  authStateDir = join(home.path, 'auth');
  [adapter, events, messages] = [new WhatsAppAdapter(), [], []];
  adapter.onEvent((event) => events.push(event));
  adapter.onMessage(async (message) => void messages.push(message));
});

afterEach(async () => {
  vi.unstubAllEnvs();
  await adapter.destroy();
  home.dispose();
});

it('names the command that installs the add-on', async () => {
  await start();
  await heard({
    type: 'unavailable',
    message: expect.stringContaining(`--prefix "${join(home.configDir, 'addons')}"`),
  });
});

describe('with the add-on', () => {
  let whatsapp: FakeWhatsApp;
  beforeEach(async () => void (whatsapp = await startFakeWhatsApp(home.configDir)));
  afterEach(() => adapter.destroy().then(() => whatsapp.close()));

  async function link() {
    await start();
    await heard({ type: 'qr' });
    await expect(adapter.sendText(ME, 'early')).rejects.toThrow('not connected');
    whatsapp.scan();
    await heard({ type: 'connected', jid: ME, name: 'Person 1' });
  }

  it('passes on what the user writes to themselves, once and in order', async () => {
    await link();
    await adapter.sendButtons(ME, 'Which?', [{ id: 'a', label: 'One' }]);
    await adapter.sendFile(ME, Buffer.from('# Plan'), 'plan.md');
    whatsapp.say(2, 'from a friend');
    whatsapp.sendFile(1, '../notes.txt', 'the notes', 'read');
    whatsapp.sendFile(1, 'more.txt', 'and more', 'both');
    for (const text of ['a\u2028b', 'repeated']) whatsapp.post(1, { conversation: text }, 'same');
    whatsapp.post(1, { extendedTextMessage: { text: 'last', contextInfo: { stanzaId: 'M1' } } });
    await until(() => expect(messages.map(({ text }) => text)).toEqual(['read\nboth', 'a\u2028b', 'last']));
    expect(messages[2]!.repliesTo).toBe('M1');
    const paths = messages[0]!.attachments!.map(({ localPath }) => localPath!);
    expect(paths.map((path) => readFileSync(path, 'utf8'))).toEqual(['the notes', 'and more']);
    paths.forEach((path) => rmSync(path));
    whatsapp.post(1, { documentMessage: { fileLength: 2 ** 30 } });
    await until(() =>
      expect(whatsapp.received(1)).toMatchObject([
        { text: 'Which?\n\n1. One' },
        { file: { name: 'plan.md', content: '# Plan' } },
        { text: 'Attachment too large (>20MB). Not forwarded.' },
      ]),
    );
  });

  it('comes back after a cut, and forgets a link that was removed', async () => {
    await link();
    expect(statSync(authStateDir).mode & 0o077).toBe(0);
    whatsapp.disconnect(428);
    await until(() => expect(events.map(({ type }) => type)).toEqual(['qr', 'connected', 'disconnected', 'connected']));
    whatsapp.disconnect(401);
    await heard({ type: 'disconnected', loggedOut: true });
    await until(() => expect(existsSync(authStateDir)).toBe(false));
  });

  it('asks for a pairing code instead of showing one to scan', async () => {
    await expect(adapter.requestPairingCode('49151234')).rejects.toThrow('WhatsApp adapter not started');
    await start({ pairingMode: 'code' });
    await adapter.requestPairingCode('49151234');
    await until(() => expect(events).toEqual([{ type: 'pairing_code', code: 'CODE1234' }]));
  });
});

describe('with a worker that misbehaves', () => {
  function startScript(script: string, config: Partial<WhatsAppAdapterConfig> = {}) {
    const workerEntry = join(home.path, 'worker.cjs');
    writeFileSync(workerEntry, `process.stdin.resume();\n${script}`);
    return start({ workerEntry, ...config });
  }
  const onSend = (action: string) => `process.stdin.on('data', (line) => /send_text/.test(line) && ${action});`;

  it.each([
    ['exits', onSend('process.exit(1)'), 0, 'worker exited with code 1'],
    ['is killed', onSend('process.kill(process.pid, 9)'), 0, 'worker exited with code null (signal SIGKILL)'],
    ['refuses', onSend(`console.log('{"type":"send_result","id":"1","ok":false}')`), 0, 'Send failed'],
    ['is silent', '', 20, 'after 20ms'],
  ])('fails a send when it %s', async (_, script, sendTimeoutMs, error) => {
    await startScript(`${script}\nprocess.stdin.on('data', (line) => /shutdown/.test(line) && process.exit());`, {
      sendTimeoutMs,
    });
    await expect(adapter.sendText(ME, 'hello')).rejects.toThrow(error);
  });

  it('gets no keys, is read past a broken line, and is killed when it will not end', async () => {
    vi.stubEnv('ANTHROPIC_API_KEY', 'secret');
    await startScript(`
      process.stdout.write('broken\\n\\n {"type":"conn');
      setImmediate(() => console.log('ected","name":"' + process.env.ANTHROPIC_API_KEY + '"}'));`);
    await heard({ type: 'connected', name: 'undefined' });
    const failure = adapter.sendText(ME, 'hello').catch(String);
    await adapter.destroy();
    expect(await failure).toContain('adapter destroyed');
    await heard({ type: 'error', message: 'Worker exited with code null' });
  });

  it('fails to start when the program is missing', async () => {
    await expect(start({ runtimeBin: join(home.path, 'missing') })).rejects.toThrow('ENOENT');
  });
});
