/*
 * Drives one desktop application through three ways of handing a chat on: a share behind a PIN, a
 * copy on a second server, and a branch. A small HTTP server in this process plays the viewer's
 * service and keeps the last blob sent to it, so that a test can decrypt what was really
 * published. The tests share the desktop and depend on their order: the chat with the apricot and
 * the walnut is made in the first, sent away in the second, and branched and deleted in the third.
 */
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { deriveKey } from '@velto/server-core/sessions/sharing/encrypt-share';
import type { StoredShareBlob } from '@velto/server-core/sessions/sharing/share-body';
import type { Workspace } from '@velto/shared/config/types';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { Session } from '@velto/shared/protocol/sessions';
import { startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { button, said, send, setUpDesktop, turnEnded } from './support/index.ts';

const PIN = '246810';

/** What the viewer's service holds under its only link. */
let published: StoredShareBlob | undefined;
/**
 * A request other than DELETE replaces the held blob with its JSON body, so an update overwrites
 * the first share. The reply is the same link id whatever was asked.
 */
const viewer = createServer(async (request, response) => {
  published = request.method === 'DELETE' ? undefined : ((await json(request)) as StoredShareBlob);
  response.end('{"id":"link"}');
});
// Port 0 lets the system pick a free port. The number is known once the server listens, and the
// setup below reads it from the address, so this wait has to come first.
await once(viewer.listen(0, '127.0.0.1'), 'listening');
afterAll(() => void viewer.close());

const desktop = setUpDesktop({
  env: { VELTO_VIEWER_URL: `http://127.0.0.1:${(viewer.address() as AddressInfo).port}` },
});
/**
 * The arguments travel as JSON inside an expression that the page evaluates: call('deleteSession',
 * 'x') runs desktopAPI.deleteSession(...["x"]). Pass plain data, since functions and the like do
 * not survive JSON.
 */
const call = <T>(method: string, ...args: unknown[]) =>
  desktop.page.evaluate<T>(`desktopAPI.${method}(...${JSON.stringify(args)})`);
const choose = (name: string) => desktop.page.getByRole('menuitem', { name }).click();

async function enterPin(): Promise<void> {
  const field = desktop.page.getByRole('dialog').getByRole('textbox');
  await field.fill(PIN);
  await field.press('Enter');
}

/**
 * Derives the key from the PIN with the salt and the iteration count that came in the envelope
 * itself. AES-GCM checks the text as it decrypts, so a wrong PIN or an altered ciphertext rejects
 * instead of giving garbage. Throws while nothing is published.
 */
async function readPublished(): Promise<string> {
  const { salt, iv, iterations, ciphertext } = published!.envelope;
  const key = await deriveKey(PIN, Buffer.from(salt, 'base64'), iterations);
  const cipher = { name: 'AES-GCM', iv: Buffer.from(iv, 'base64') };
  return Buffer.from(await crypto.subtle.decrypt(cipher, key, Buffer.from(ciphertext, 'base64'))).toString();
}

async function conversationSentFor(message: string, answer: string): Promise<string> {
  let sent = '';
  // The answer is a function because that is how the conversation sent to the model can be caught.
  // It must be in place before the message goes out, and it has run by the time its answer shows.
  desktop.answer((conversation) => {
    sent = conversation;
    return { text: answer };
  });
  await send(desktop.page, message);
  await said(desktop.page, answer).waitFor();
  await turnEnded(desktop.page);
  return sent;
}

/**
 * Expects a context menu to be open already, of a chat or of a skill; both offer the same entry
 * and dialog.
 */
async function sendToRemote(): Promise<void> {
  await choose('Send to workspace');
  const dialog = desktop.page.getByRole('dialog', { name: 'Send to Workspace' });
  await dialog.getByText('Far away').click();
  await button(dialog, 'Send').click();
}

test('a shared reply stays behind its PIN and stays alone when it is updated, until the link is closed', async () => {
  const { page } = desktop;
  await desktop.chat('Name a fruit', 'An apricot.');
  await button(page, 'Share this answer').click();
  await enterPin();
  await button(page, 'Shared session options').waitFor();
  // Reads what the service holds at this instant, without polling, so the wait for the options
  // button has to come before it.
  expect(await readPublished()).toContain('An apricot.');

  await desktop.chat('Name a secret', 'A walnut.');
  await button(page, 'Shared session options').click();
  await choose('Update share');
  await enterPin();
  await page.getByText('Share updated').waitFor();
  // The chat has grown by a second answer since it was shared. An update that took the whole chat
  // would bring the walnut into the blob.
  const updated = await readPublished();
  expect(updated).toContain('An apricot.');
  expect(updated).not.toContain('A walnut.');

  await button(page, 'Shared session options').click();
  await choose('Stop sharing');
  await button(page, 'Share session').waitFor();
  expect(published).toBeUndefined();
});

test('a chat and a skill arrive on another server', async () => {
  const home = makeTestHome();
  const server = await startTestServer(home);
  // The home is removed after the server has stopped, so that no running process still writes to
  // it.
  onTestFinished(() => server.stop().then(home.dispose));
  const lobby = await server.connect();
  const [target] = (await lobby.invoke(C.workspaces.GET)) as [Workspace];
  lobby.destroy();
  // Asked before the remote workspace is added, so the first entry is the desktop's own.
  const [own] = await call<[Workspace]>('getWorkspaces');
  mkdirSync(join(own.rootPath, 'skills/pickling'), { recursive: true });
  writeFileSync(
    join(own.rootPath, 'skills/pickling/SKILL.md'),
    '---\nname: Pickling\ndescription: In jars\n---\nSalt.',
  );
  const remoteServer = { url: server.url, token: server.token, remoteWorkspaceId: target.id };
  await call('createWorkspace', join(desktop.home.path, 'far'), 'Far away', remoteServer);
  const { page } = desktop;
  await page.evaluate(`localStorage.setItem('velto-experience-level', '500')`);
  await page.reload();

  // The chat's heading shows the same title, and may be there before the list.
  await said(page, 'A walnut.').waitFor();
  await page.getByRole('listbox', { name: 'Chats' }).getByText('A title').click({ button: 'right' });
  await sendToRemote();
  await page.getByText('Chats sent to Far away: 1').waitFor();
  const client = await server.connect(target.id);
  const [copy] = (await client.invoke(C.sessions.GET)) as [Session];
  const { messages } = (await client.invoke(C.sessions.GET_MESSAGES, copy.id)) as Session;
  // This chat exists on the server and not on the desktop. Both workspaces hold the walnut answer,
  // so 'Newer' is what tells them apart after 'Open' and after going back.
  await client.invoke(C.sessions.CREATE, target.id, { name: 'Newer' });
  client.destroy();
  // Compares the complete list, so a lost, doubled or reordered message fails as well.
  expect(messages.map(({ content }) => content)).toEqual(['Name a fruit', 'An apricot.', 'Name a secret', 'A walnut.']);
  await button(page, 'Open').click();
  await page.getByRole('listbox', { name: 'Chats' }).getByText('Newer').waitFor();
  await said(page, 'A walnut.').waitFor();
  await button(page, 'Chat info').click();
  await page.getByRole('dialog', { name: 'Chat info' }).waitFor();
  // That folder lies on the other machine.
  expect(await page.getByText(/^View in /).count()).toBe(0);
  await page.keyboard.press('Escape');
  await page.goBack();
  await page.getByText('Newer').waitFor({ state: 'detached' });

  await button(page.getByRole('navigation'), 'Skills').click();
  await page.getByText('Pickling').first().click({ button: 'right' });
  await sendToRemote();
  await page.getByText('Sent Pickling to Far away').waitFor();
  // The test server runs on this machine, so its workspace folder can be read directly.
  expect(readFileSync(join(target.rootPath, 'skills/pickling/SKILL.md'), 'utf8')).toContain('Salt.');
});

test('a branch knows the chat up to its reply, also after its parent is gone and a restart', async () => {
  const { page } = desktop;
  // Fetched before the branch exists, so the first entry is the parent that is deleted later.
  const [parent] = await call<[Session]>('getSessions');
  await page.getByRole('navigation').getByText('All chats').click();
  await page.getByText('A title').first().click();
  await said(page, 'An apricot.').hover();
  await button(page, 'Branch from here')
    .first()
    .click({ modifiers: ['Alt'] });
  await page.getByText('Branch of A title').first().waitFor();
  await page.getByText('A walnut.').waitFor({ state: 'detached' });
  const known = await conversationSentFor('And another', 'A quince.');
  expect(known).toContain('An apricot.');
  expect(known).not.toContain('A walnut.');

  await call('deleteSession', parent.id);
  await desktop.restart();
  // With the parent deleted and the application started anew, the history has to come from what
  // the branch itself has stored. The dot matches no line break, so both answers must stand in
  // this order within one line of the conversation text.
  expect(await conversationSentFor('One more', 'A medlar.')).toMatch(/An apricot.*A quince/);
});
