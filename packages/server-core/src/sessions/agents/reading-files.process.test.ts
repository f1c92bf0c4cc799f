/*
 * Runs a real server against a fake model and checks what the model hears when an agent reads
 * documents, oddly encoded texts and attachments. The fake model asks for one file a turn and
 * notes what it was told since its last answer, so the checks afterwards work on the list of heard
 * texts, not on the server's insides. The same story runs for two protocols, which differ in the
 * tool's name, its path field and whether PDFs are tried.
 */
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { StoredAttachment } from '@velto/core/index';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { Session } from '@velto/shared/protocol/sessions';
import { DOCUMENTS, missingFrom, pathOfDocument } from '@velto/test-kit/documents/words';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import sharp from 'sharp';
import { expect, onTestFinished, test, vi } from 'vitest';

const C = RPC_CHANNELS.sessions;

interface Block {
  type?: string;
  text?: string;
  content?: string | Block[];
}
type Message = Block & { role: string };

/**
 * A block has either its own text or content, which may be nested blocks again, as in the result
 * of a tool; an empty block gives an empty text.
 */
const textOf = ({ text, content }: Block): string =>
  text ?? (typeof content === 'string' ? content : (content ?? []).map(textOf).join('\n'));

/** What the model was told since it last spoke, and how often it has. */
function heardIn(messages: Message[] = []): { news: string; turns: number } {
  // Without an answer yet this is -1, so the slice below starts at 0 and takes the whole
  // conversation.
  const last = messages.findLastIndex(({ role }) => role === 'assistant');
  const turns = messages.filter(({ role }) => role === 'assistant').length;
  return {
    news: messages
      .slice(last + 1)
      .map(textOf)
      .join('\n'),
    turns,
  };
}

test.each([
  ['anthropic', 'Read', 'file_path', startFakeAnthropic],
  ['openai', 'read', 'path', startFakeOpenAi],
] as const)('an agent reads the files that people have, in a folder and attached: %s', async (...backend) => {
  const [protocol, tool, field, startModel] = backend;
  const home = makeTestHome();
  const folder = join(home.path, 'papers');
  mkdirSync(folder);
  // Claude shows a PDF to its model as it is.
  const names = DOCUMENTS.filter((name) => protocol === 'openai' || !name.endsWith('.pdf'));
  for (const name of names) copyFileSync(pathOfDocument(name), join(folder, name));
  // In Latin-1 the ß is one byte that is not valid UTF-8 before an "e", so the file can't pass as
  // UTF-8.
  writeFileSync(join(folder, 'old.csv'), Buffer.from('Straße;310', 'latin1'));
  // The first character becomes the byte order mark FF FE, which marks the text as little-endian
  // UTF-16.
  writeFileSync(join(folder, 'excel.txt'), Buffer.from('\uFEFFStraße\t310', 'utf16le'));
  const files = [...names, 'old.csv', 'excel.txt'];
  const heard: string[] = [];
  const model = await startModel(({ body }) => {
    const { news, turns } = heardIn(body.messages as Message[]);
    // Indexed by turn, so a request that is sent again replaces its entry. Turn 0 hears the user's
    // message and asks for files[0]; the content of that file arrives in turn 1.
    heard[turns] = news;
    const name = files[turns];
    // Past the last file there is no name, and the model ends the conversation with the text that
    // the test waits for.
    return name ? { tools: [{ name: tool, input: { [field]: join(folder, name) } }] } : { text: 'All read' };
  });
  await seedConnection(home, model.url, protocol);
  const server = await startTestServer(home);
  const first = await server.connect();
  const [{ id: workspaceId }] = (await first.invoke(RPC_CHANNELS.workspaces.GET)) as [{ id: string }];
  const client = await server.connect(workspaceId);
  // The clients go first and the home last, since the server works in that folder until it has
  // stopped.
  onTestFinished(async () => {
    for (const one of [first, client]) one.destroy();
    await server.stop();
    await model.close();
    home.dispose();
  });
  const options = { name: 'Named', permissionMode: 'safe', workingDirectory: folder };
  const { id } = (await client.invoke(C.CREATE, workspaceId, options)) as Session;
  const attach = async (type: string, name: string, mimeType: string, bytes: Buffer) => {
    const file = { type, name, mimeType, path: '', size: bytes.length, base64: bytes.toString('base64') };
    const stored = (await client.invoke(RPC_CHANNELS.file.STORE_ATTACHMENT, id, file)) as StoredAttachment;
    return { ...stored, resizedBase64: undefined };
  };
  // The count at the end looks for PNG data, so this TIFF is found there only once it has been
  // converted.
  const picture = await sharp({ create: { width: 8, height: 8, channels: 3, background: '#3366cc' } })
    .tiff()
    .toBuffer();
  const attached = [
    await attach('office', 'lease.docx', '', readFileSync(pathOfDocument('lease.docx'))),
    await attach('image', 'scan.tiff', 'image/tiff', picture),
  ];
  await client.invoke(C.SEND_MESSAGE, id, 'Read them', undefined, attached);
  const read = async () => ((await client.invoke(C.GET_MESSAGES, id)) as Session).messages;
  await vi.waitFor(async () => expect((await read()).at(-1)?.content).toBe('All read'), 100_000);

  // File number index is heard one turn later, hence index + 1. The names are kept in the
  // comparison so that a failure tells which document lost which words.
  expect(names.map((name, index) => [name, missingFrom(name, heard[index + 1] ?? '')])).toEqual(
    names.map((name) => [name, []]),
  );
  // The chat must not call what was read a failure.
  const calls = (await read()).filter(({ role }) => role === 'tool');
  expect(calls.filter(({ isError, toolResult }) => isError || !toolResult).map(({ toolInput }) => toolInput)).toEqual(
    [],
  );
  // The last two files read are old.csv and excel.txt. The dot stands for the semicolon of the one
  // and the tab of the other.
  for (const text of heard.slice(-2)) expect(text).toMatch(/Straße.310/);
  for (const { storedPath } of attached) expect(heard[0]).toContain(`[Stored at: ${storedPath}]`);
  expect(missingFrom('lease.docx', readFileSync(attached[0]!.markdownPath!, 'utf8'))).toEqual([]);
  // The beginning of a PNG. Of the other model nobody has said that it sees pictures.
  const picturesShown = JSON.stringify(model.requests.at(-1)!.body.messages).split('iVBORw0K').length - 1;
  // Splitting gives one piece more than there are pictures, hence the 1 taken off above.
  expect(picturesShown).toBe(protocol === 'anthropic' ? 1 : 0);
});
