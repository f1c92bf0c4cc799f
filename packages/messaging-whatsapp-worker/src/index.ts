import { encodeMessage, readFrames } from '@velto/messaging-gateway/adapters/whatsapp/protocol';
import type {
  SendCommand,
  StartCommand,
  WhatsAppWorkerCommand,
  WhatsAppWorkerEvent,
} from '@velto/messaging-gateway/adapters/whatsapp/protocol';
import { messageOf } from '@velto/shared/utils/message-of';
import { engineError } from '@velto/shared/i18n/say';
import { Connection } from './connection.ts';
import { loadLibrary } from './library.ts';

// The library's cipher prints whole sessions, keys included, and our error stream ends in a log.
for (const level of ['log', 'info', 'debug', 'warn', 'error'] as const) console[level] = () => {};

let connection: Connection | undefined;

const emit = (event: WhatsAppWorkerEvent) => void process.stdout.write(encodeMessage(event));
const report = (error: unknown) => emit({ type: 'error', message: messageOf(error) });

function current(): Connection {
  if (!connection) throw engineError('engine.messaging.whatsAppOffline');
  return connection;
}

async function start(command: StartCommand): Promise<void> {
  const loaded = loadLibrary();
  if ('reason' in loaded) {
    emit({ type: 'unavailable', ...loaded });
    return shutDown();
  }
  emit({ type: 'ready', libraryVersion: loaded.version });
  connection = new Connection(loaded.library, command, emit);
  await connection.open();
}

async function send(command: SendCommand): Promise<void> {
  const { id } = command;
  try {
    emit({ type: 'send_result', id, ok: true, messageId: await current().send(command) });
  } catch (error) {
    emit({ type: 'send_result', id, ok: false, error: messageOf(error) });
  }
}

async function shutDown(): Promise<void> {
  try {
    await connection?.close();
  } finally {
    // Once all that was written has left.
    process.stdout.write('', () => process.exit(0));
  }
}

async function run(command: WhatsAppWorkerCommand): Promise<void> {
  switch (command.type) {
    case 'start':
      return start(command);
    case 'send_text':
    case 'send_file':
      return send(command);
    case 'submit_pairing_phone':
      return emit({ type: 'pairing_code', code: await current().requestPairingCode(command.phoneNumber) });
    case 'shutdown':
      return shutDown();
  }
}

readFrames<WhatsAppWorkerCommand>(process.stdin, (command) => void run(command).catch(report));
// The application is gone. A worker that lived on would hold the link against the next one.
process.stdin.on('end', () => void shutDown());
process.stdout.on('error', () => {});
// The library leaves rejections unhandled whenever its socket closes under a request.
process.on('unhandledRejection', (error) => process.stderr.write(`${messageOf(error)}\n`));
