/*
 * Sends a chat from one chat server to another through a rate-limited line and checks that the
 * copy stands on its own. The chat is made by importing a filled bundle into the source, followed
 * by one real turn. The first transfer is cut off and must leave the target empty; the second must
 * bring the same messages and the same file. Only then is the source's chat deleted, and the copy
 * has to go on without it.
 */
import { deepStrictEqual, match, rejects, strictEqual } from 'node:assert';
import { randomBytes } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { ImportSessionResult, Session } from '@velto/shared/protocol/sessions';
import type { SessionBundle } from '@velto/shared/sessions/bundles/bundle';
import { sampleMessages } from '@velto/test-kit/sample-chat';
import { transferSession, type TransferHost } from '../../apps/desktop/src/main/host/session-transfer.ts';
import { startChatServer, turnsIn, type ChatServer } from '../lib/chat-server.ts';
import { openSlowLine } from '../lib/network/slow-line.ts';
import { assertSameConversation } from '../lib/watching-window.ts';

const FILE = 'attachments/report.pdf';

interface TransferTrial {
  messages: number;
  fileBytes: number;
  bytesPerSecond: number;
}

/** Sends a long chat with files to a second server over a slow line, which breaks the first time. */
export default async function run(): Promise<string[]> {
  const { seconds, megabytes } = await sendChat({ messages: 10_000, fileBytes: 3_000_000, bytesPerSecond: 400_000 });
  return [`10,000 messages with files (${megabytes.toFixed(1)} MB) arrived in ${seconds.toFixed(1)} s at 400 KB/s`];
}

/** Throws unless the copy shows the same, has the files and goes on. */
export async function sendChat(trial: TransferTrial): Promise<{ seconds: number; megabytes: number }> {
  const [source, target] = await Promise.all([startChatServer('anthropic'), startChatServer('anthropic')]);
  const line = await openSlowLine(target.server.url, trial.bytesPerSecond);
  try {
    // Random content makes a lost, doubled or swapped piece show up when the files are compared.
    const content = randomBytes(trial.fileBytes);
    const { id, megabytes } = await makeChat(source, trial.messages, content);
    const original = await source.load(id);
    // Each call is a fresh transfer of the same chat over the same line. `onProgress` decides what
    // happens when progress is reported.
    const send = (onProgress = () => {}) => transferSession(hostOf(source, target, line.url, onProgress), id, 'target');

    // Cutting the line at a progress report breaks the transfer after it has begun. The line has
    // to accept connections again afterwards, since the next `send` uses the same address.
    await rejects(send(line.cut));
    // A broken transfer may not leave a half-made session. This check has to come before the
    // second transfer, which fills the list.
    deepStrictEqual(await target.window.invoke<Session[]>(C.sessions.GET), []);

    // The clock starts here, so the broken attempt and the making of the chat do not count.
    const start = performance.now();
    const { sessionId } = await send();
    const seconds = (performance.now() - start) / 1000;
    const copy = await target.load(sessionId);
    assertSameConversation('The copy', copy.messages, original.messages);
    const file = join(copy.sessionFolderPath!, FILE);
    strictEqual(readFileSync(file).equals(content), true, 'The file differs');
    // The message came in with a path under `/elsewhere`; it now has to point to the file in the
    // copy's own folder.
    strictEqual(copy.messages[0]?.attachments?.[0]?.storedPath, file);

    // The other machine has no such folder; here both servers share a disk.
    await source.window.invoke(C.sessions.DELETE, id);
    strictEqual(existsSync(original.sessionFolderPath!), false);
    const sent = await target.ask(sessionId, 2);
    match(sent, /The gist of it/);
    // The first turn took place on the source, so `q1 a1` in the text shows that its history came
    // along with the chat.
    strictEqual(turnsIn(sent), 'q1 a1 q2');
    return { seconds, megabytes };
  } finally {
    await Promise.all([line.close(), source.close(), target.close()]);
  }
}

/** Imports the messages and the file, then has one real turn. */
async function makeChat(chat: ChatServer, length: number, content: Buffer) {
  // Exporting an empty session gives a bundle of the right form, in which only the messages and
  // files are replaced. The import returns the id to use from then on, not `emptyId`.
  const { id: emptyId } = await chat.create({ name: 'Long chat' });
  const bundle = await chat.window.invoke<SessionBundle>(C.sessions.EXPORT, emptyId);
  const storedPath = `/elsewhere/sessions/${emptyId}/${FILE}`;
  const messages = sampleMessages(length, Date.now() - 1000);
  messages[0]!.attachments = [
    { id: 'a', type: 'pdf', name: 'report.pdf', mimeType: 'application/pdf', size: content.length, storedPath },
  ];
  bundle.session.messages = messages;
  // `size` is the length of the raw bytes, not of the base64 text.
  bundle.files = [{ relativePath: FILE, contentBase64: content.toString('base64'), size: content.length }];
  const { sessionId } = await chat.window.invoke<ImportSessionResult>(
    C.sessions.IMPORT,
    chat.workspaceId,
    bundle,
    'fork',
  );
  await chat.ask(sessionId, 1);
  // Measures the bundle as JSON, where base64 makes the file a third longer: 3,000,000 bytes
  // become 4,000,000 characters. The real turn is not included.
  return { id: sessionId, megabytes: JSON.stringify(bundle).length / 1e6 };
}

/** A desktop whose window shows one remote workspace and sends to another. */
function hostOf(source: ChatServer, target: ChatServer, targetUrl: string, onProgress: () => void): TransferHost {
  const remote = ({ server, workspaceId }: ChatServer, url = server.url) => ({
    url,
    token: server.token,
    remoteWorkspaceId: workspaceId,
  });
  // The chat lives on a remote server, so the transfer should not need the local session manager.
  // If it does, this throws and the trial fails.
  const unused = () => {
    throw new Error('The session is not on this machine');
  };
  return {
    sessionManager: { getSessions: unused, exportSession: unused, exportRemoteSessionTransfer: unused },
    sourceWorkspaceId: 'source',
    // Every id but `source` leads to the target, and there the address is that of the slow line.
    // The source keeps its direct address through the default of `remote`.
    findWorkspace: (id) => ({ id, remoteServer: id === 'source' ? remote(source) : remote(target, targetUrl) }),
    onProgress,
    log: { info() {}, warn: console.warn },
  };
}
