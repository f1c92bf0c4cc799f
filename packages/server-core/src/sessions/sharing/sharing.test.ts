/*
 * Runs the session engine against a local HTTP server that plays the share viewer, then checks
 * what was uploaded, what the sessions record and what the caller is told. `shares` holds the raw
 * bodies by id, and `refusals` makes one HTTP method fail with a chosen status. Both start empty
 * before each test, together with a fresh config folder, and ids count up from share1, so a test
 * can tell by the id which upload it looks at.
 */
import { createDecipheriv, pbkdf2Sync } from 'node:crypto';
import { symlinkSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { DEFAULT_VIEWER_URL } from '@velto/shared/branding';
import { loadSession } from '@velto/shared/sessions/storage';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { startEngine, type Script, type TestEngine } from '../engine-fixture.ts';
import type { SharePayloadV1, StoredShareBlob } from './share-body.ts';
import { MAX_FILE_BYTES } from './shared-files.ts';
import { ShareViewer } from './viewer.ts';

/**
 * Answers a message with its own text, so each question leaves two messages in the session, and a
 * preview block in a question comes back in an assistant message.
 */
const echo: Script = ({ message }) => [{ type: 'text_complete', text: `Re ${message}` }, { type: 'complete' }];

let engine: TestEngine;
let viewer: Server;
let shares: Map<string, string>;
/** By method: the status that the viewer refuses with. */
let refusals: Record<string, number>;

beforeEach(async () => {
  freshConfigFolder();
  shares = new Map();
  refusals = {};
  let count = 0;
  viewer = createServer(async (request, response) => {
    const body = await text(request);
    const refusal = refusals[request.method!];
    // Refused before the store is touched, so a refused DELETE leaves the share where a later
    // attempt finds it.
    if (refusal) return void response.writeHead(refusal).end();
    // `/s/api/share1` splits into '', 's', 'api' and 'share1', so index 3 is the id. A POST goes
    // to `/s/api`, has nothing there and draws the next number.
    const id = request.url!.split('/')[3] ?? `share${++count}`;
    if (request.method === 'DELETE') shares.delete(id);
    else shares.set(id, body);
    response.end(JSON.stringify({ id }));
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens; the
  // engine needs it for its viewer address.
  await new Promise<void>((resolve) => viewer.listen(0, '127.0.0.1', resolve));
  engine = await startEngine(echo, undefined, `http://127.0.0.1:${(viewer.address() as AddressInfo).port}`);
});
afterEach(async () => {
  await engine.close();
  // Connections kept alive by fetch would otherwise hold the server open after the test.
  viewer.close().closeAllConnections();
});

async function chat(message = 'Hello'): Promise<string> {
  const { id } = await engine.manager.createSession(engine.workspaceId, { name: 'Chat' });
  await engine.ask(id, message);
  return id;
}
const root = () => engine.manager.getWorkspaces()[0]!.rootPath;
/**
 * Reads the record from disk, so it also proves that the change was saved and not just made in
 * memory.
 */
const storedShareOf = (id: string) => loadSession(root(), id)?.sharedId;
const uploaded = <T>(id = 'share1') => JSON.parse(shares.get(id)!) as T;

/** As a viewer would, by the published standards alone. */
function decrypt({ envelope }: StoredShareBlob, pin: string): SharePayloadV1 {
  const bytes = (base64: string) => Buffer.from(base64, 'base64');
  const key = pbkdf2Sync(pin, bytes(envelope.salt), envelope.iterations, 32, 'sha256');
  const sealed = bytes(envelope.ciphertext);
  // The last 16 bytes of the ciphertext are the authentication tag, which Node takes separately.
  // With a wrong PIN or changed data, `final()` throws.
  const cipher = createDecipheriv(envelope.enc, key, bytes(envelope.iv)).setAuthTag(sealed.subarray(-16));
  return JSON.parse(Buffer.concat([cipher.update(sealed.subarray(0, -16)), cipher.final()]).toString());
}

it('uploads only the chosen messages, and only as ciphertext', async () => {
  const id = await chat('Private');
  await engine.ask(id, 'Public');
  // The last message is the answer 'Re Public', so neither its question nor the earlier exchange
  // may appear in the payload.
  const messageIds = [(await engine.manager.getSession(id))!.messages.at(-1)!.id];
  const { url } = await engine.manager.shareToViewer(id, { mode: 'single', messageIds, pin: 'secret' });
  expect(url).toMatch(/\/s\/share1$/);
  expect(Object.keys(uploaded())).toEqual(['protected', 'envelope']);
  const payload = decrypt(uploaded(), 'secret');
  expect(payload).toMatchObject({ v: 1, mode: 'single', session: { messages: [{ content: 'Re Public' }] } });
  expect(JSON.stringify(payload)).not.toContain('Private');
  expect(loadSession(root(), id)).toMatchObject({ sharedUrl: url, shareMode: 'single', sharedMessageIds: messageIds });
  // A selection without ids chooses no message. The error thrown while building the body comes
  // back as an answer, because the operation catches it.
  expect(await engine.manager.shareToViewer(id, { mode: 'selection' })).toMatchObject({ error: 'Nothing to share' });
}, 30_000);

it('takes along the files of previews, but none that is private, unknown or too large', async () => {
  const path = (name: string) => join(root(), name);
  for (const name of ['small.png', 'secrets.md', 'notes.txt']) writeFileSync(path(name), name);
  // One byte over the limit for a single file, so this tests the boundary itself.
  writeFileSync(path('large.png'), Buffer.alloc(MAX_FILE_BYTES + 1));
  symlinkSync(path('notes.txt'), path('link.png'));
  // In the order in which the message names them, which the upload keeps. `secrets.md` has a type
  // that previews can show and is small, so only the path check can turn it away. `link.png` looks
  // like a picture but leads to a .txt file, and the type is taken from the real path.
  const omitted = ['large.png', 'secrets.md', 'notes.txt', 'link.png', 'missing.png'].map(path);
  // A relative path is no candidate at all, so it turns up neither among the files nor among the
  // omitted.
  const items = [...omitted, 'relative.png', path('small.png')].map((src) => ({ src }));
  // The second block holds broken JSON, which must yield no paths and must not spoil the first.
  const id = await chat(`\`\`\`image-preview\n${JSON.stringify({ items })}\n\`\`\`\n\`\`\`pdf-preview\n{\n\`\`\``);
  await engine.manager.shareToViewer(id);
  const { files, filesOmitted } = uploaded<SharePayloadV1>();
  expect(files).toEqual({ [path('small.png')]: { mime: 'image/png', data: btoa('small.png') } });
  expect(filesOmitted).toEqual(omitted);

  // The first message is the user's. It holds the same preview text, but only assistant and plan
  // messages are searched for files, so nothing goes along.
  const [asked] = loadSession(root(), id)!.messages;
  await engine.manager.updateShare(id, { messageIds: [asked!.id] });
  expect(uploaded<SharePayloadV1>().files).toBeUndefined();
});

it('updates a share in place, closes a link that was replaced, and says when it cannot', async () => {
  const id = await chat();
  const { url } = await engine.manager.shareToViewer(id);
  await engine.ask(id, 'More');
  expect(await engine.manager.updateShare(id)).toEqual({ success: true, url });
  // Two questions and two answers. Without files, PIN or selection the body is the plain session,
  // so its messages lie at the top level.
  expect(uploaded<{ messages: unknown[] }>().messages).toHaveLength(4);
  await engine.manager.shareToViewer(id);
  // Sharing again makes share2 and then revokes share1, which no session holds any more.
  expect([...shares.keys()]).toEqual(['share2']);
  // The third share succeeds as share3 although share2 cannot be closed; that failure reaches the
  // user as a notice only.
  refusals.DELETE = 500;
  await engine.manager.shareToViewer(id);
  expect((await engine.heard('info', id)).message).toMatch(/still open.*share2/);
  expect(await engine.manager.revokeShare(id)).toMatchObject({ success: false, error: 'Failed to revoke share' });
  // The viewer is asked first, so a refused revocation leaves the session's record as it was.
  expect(storedShareOf(id)).toBe('share3');
});

it('keeps the link of a chain while a session holds it, and revokes it for all', async () => {
  const ids = [await chat('a'), await chat('b'), await chat('c')];
  await engine.manager.shareChainToViewer([...ids, 'unknown']);
  // Three sessions with two messages each; the unknown id is skipped and does not fail the chain.
  expect(uploaded<{ messages: unknown[] }>().messages).toHaveLength(6);
  await engine.manager.deleteSession(ids[0]!);
  // Two sessions still hold the link, so deleting the first must not end it.
  expect(shares.size).toBe(1);
  await engine.manager.revokeShare(ids[1]!);
  expect([shares.size, storedShareOf(ids[1]!), storedShareOf(ids[2]!)]).toEqual([0, undefined, undefined]);
  await engine.manager.shareToViewer(ids[2]!);
  await engine.manager.deleteSession(ids[2]!);
  expect(shares.size).toBe(0);
});

it('ends the link of a deleted session later, where the viewer could not be reached', async () => {
  const id = await chat();
  await engine.manager.shareToViewer(id);
  refusals.DELETE = 503;
  await engine.manager.deleteSession(id);
  // Still refused, so the link has to stay on the list for the next attempt to find it.
  await engine.manager.engine.sharing.closeOpenLinks();
  expect(shares.size).toBe(1);
  refusals = {};
  await engine.manager.engine.sharing.closeOpenLinks();
  expect(shares.size).toBe(0);
});

it('answers failures in words, and is not busy afterwards', async () => {
  const { manager } = engine;
  const id = await chat();
  expect((await manager.updateShare(id)).error).toBe('Session not shared');
  refusals.POST = 413;
  expect((await manager.shareToViewer(id)).error).toBe('Session file is too large to share');
  expect((await manager.shareChainToViewer([id])).error).toBe('This conversation is too large to share');
  refusals.POST = 500;
  expect((await manager.shareToViewer(id)).error).toBe('Failed to upload session');
  // The last event has to end the operation even when the upload failed, or the session would go
  // on looking busy.
  expect(engine.events(id).at(-1)).toMatchObject({ type: 'async_operation', isOngoing: false });
  expect(manager.checkSharing()).toEqual({ success: true });
  expect(() => new ShareViewer(DEFAULT_VIEWER_URL).assertSetUp()).toThrow(
    'Public links need a viewer service. VELTO_VIEWER_URL gives its address.',
  );
});
