/*
 * Tests the file dialog, a connector that needs a secret, and the saving of project texts in one
 * window, in order. Before the application starts, the setup plants files in a seeded chat and a
 * catalog with a small tool server. The tests then compare what the window shows with what lies in
 * the workspace folder. To make saving fail on purpose, they put a folder where a file belongs or
 * change what the page sends.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { seedUsedHome } from '@velto/test-kit/used-home';
import { expect, test } from 'vitest';
import { setUpDesktop } from './support/index.ts';

const KEY = 'planted-key-51c7';
const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
/**
 * A small MCP server that reads one JSON message per line and picks the result by method. Unknown
 * methods get an empty result, and messages without an id are notifications and get no reply. All
 * three results are built for each message, so VAULT_KEY has to be set even for the first one. The
 * tool tells the length of the key and not the key, which proves its arrival without showing it.
 */
const SERVER = `require('readline').createInterface(process.stdin).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  const result = {
    initialize: { protocolVersion: params?.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'v', version: '1' } },
    'tools/list': { tools: [{ name: 'get_length', inputSchema: { type: 'object' } }] },
    'tools/call': { content: [{ type: 'text', text: 'The key has ' + process.env.VAULT_KEY.length + ' letters' }] },
  }[method];
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: result ?? {} }));
})`;

/**
 * This and the id below are filled in by prepare, so they can be used inside tests but not while
 * the module loads.
 */
let root: string;
let workspaceId: string;
const desktop = setUpDesktop({
  prepare(home) {
    const used = seedUsedHome(home, { chats: 1, longChats: [] });
    ({ workspaceRoot: root, workspaceId } = used);
    // Written in an order that differs from the alphabet, so that a preview going from a to b
    // follows the table and not the time of writing.
    for (const name of ['b', 'a', 'c'])
      writeFileSync(join(root, 'sessions', used.chatIds[0]!, `${name}.md`), `Text of ${name}`);
    writeFileSync(join(root, 'sessions', used.chatIds[0]!, 'dot.png'), PICTURE, 'base64');
    const program = join(home.path, 'vault.cjs');
    writeFileSync(program, SERVER);
    // Runs the server with the same Node binary as the tests, so nothing has to be found on the
    // path.
    const mcp = { transport: 'stdio', command: process.execPath, args: [program], env: { VAULT_KEY: '' } };
    const vault = {
      id: 'vault',
      slug: 'vault',
      name: 'Vault',
      provider: 'vault',
      tagline: 'Keeps things',
      category: 'Work',
      mcp,
    };
    const catalog = { version: 1e6, updatedAt: '2026-01-01T00:00:00Z', skills: [], automations: [], tools: [vault] };
    writeFileSync(join(home.configDir, 'catalog.json'), JSON.stringify(catalog));
  },
});

const button = (name: string | RegExp) => desktop.page.getByRole('button', { name, exact: true });
const field = (name: string) => desktop.page.getByLabel(name, { exact: true });
const entry = (name: string) => desktop.page.getByRole('navigation').getByRole('button', { name, exact: true });
const call = <T>(method: string, ...args: unknown[]) =>
  desktop.page.evaluate<T>(`desktopAPI.${method}(...${JSON.stringify(args)})`);
/**
 * Reads the file anew at each call: stored('sources', 'vault') gives the contents of
 * sources/vault/config.json in the workspace.
 */
const stored = (...path: string[]) => JSON.parse(readFileSync(join(root, ...path, 'config.json'), 'utf8'));
const poll = <T>(read: () => T) => expect.poll(read);

test('files are dragged into a folder together, and previewed in the order of the table', async () => {
  const { page } = desktop;
  await button('Files').first().click();
  await button('Name').click();
  await button('New folder').click();
  await field('Folder name').fill('Kept');
  await page.keyboard.press('Enter');
  // One file is chosen by Control and click, the other by its checkbox; both ways have to add to
  // the same selection.
  await button(/^a\.md/).click({ modifiers: ['Control'] });
  await field('b.md').check();
  const dragToFolder = async () => {
    await button(/^a\.md/).hover();
    await page.mouse.down();
    const { x, y } = (await button(/^Kept/).boundingBox())!;
    // Moves in several small steps, as a drag is recognised from the movement. The offset ends
    // inside the folder's row and not on its corner.
    await page.mouse.move(x + 20, y + 10, { steps: 6 });
    // The label and the highlighted folder show that the drag is under way and has its target.
    // Letting go earlier could drop the files nowhere.
    await page.getByText('2 items').waitFor();
    await page.locator('button.ring-accent').waitFor();
  };
  await dragToFolder();
  // Escape calls the drag off while the button is still down, so letting go afterwards must move
  // nothing and the folder stays at 0. The selection survives, and the second drag takes both
  // files.
  await page.keyboard.press('Escape');
  await page.getByText('2 items').waitFor({ state: 'detached' });
  await page.mouse.up();
  await button('Kept 0').waitFor();
  await dragToFolder();
  await page.mouse.up();
  await button('Kept 2').waitFor();
  await button(/^a\.md/).click();
  await page.getByText('Text of a').waitFor();
  await page.keyboard.press('ArrowRight');
  await page.getByText('Text of b').waitFor();
  await page.keyboard.press('Escape');
  await page.getByText('Text of b').waitFor({ state: 'detached' });
  await button('Grid').click();
  await button('dot.png').locator('img[src^="thumbnail:"]').waitFor();
  await button('Close').click();
});

test('a composer picks its attachment from the grouped files', async () => {
  const { page } = desktop;
  await button('Attach files').click();
  await page.getByRole('menuitem', { name: 'From Files' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Group by' }).click();
  await page.getByRole('menuitemradio', { name: 'Type' }).click();
  // A click on the heading folds the group and the next one unfolds it. The three items include
  // the two files that now lie in the folder.
  await button('Document 3 items').click();
  await button(/^c\.md/).waitFor({ state: 'detached' });
  await button('Document 3 items').click();
  await button(/^c\.md/).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByRole('main').getByText('c.md').waitFor();
});

test('a connector with a secret is added at the second try, works in a chat and leaves no secret', async () => {
  const { page } = desktop;
  await page.reload();
  await button(/^Experience level/).click();
  await page.getByRole('menuitemradio', { name: 'Adds projects' }).click();
  await entry('Connectors').click();
  await button('Browse the catalog').first().click();
  await button('Add Vault').first().click();
  await field('VAULT_KEY').fill(KEY);
  // A folder in the store's place makes saving fail.
  const store = join(desktop.home.configDir, 'credentials.enc');
  // The real store is set aside and later put back unchanged, which keeps its size fit for
  // comparison.
  renameSync(store, `${store}.away`);
  mkdirSync(store);
  await button('Add').click();
  await page.getByText('Couldn’t add Vault').first().waitFor();
  rmdirSync(store);
  renameSync(`${store}.away`, store);
  // The store is encrypted, so its size has to speak for its content: larger once the secret is
  // in, and the same as here once the connector is deleted.
  const sizeWithout = statSync(store).size;
  // The form is still open with the key in it, so the second try needs no typing.
  await button('Add').click();
  await page.getByText('Added Vault').first().waitFor();
  // Looks for everything that begins with 'vault', since a remnant of the failed try would show up
  // as a second folder.
  expect(readdirSync(join(root, 'sources')).filter((name) => name.startsWith('vault'))).toEqual(['vault']);
  expect(stored('sources', 'vault').mcp.env).toEqual({ VAULT_KEY: '' });
  expect(statSync(store).size).toBeGreaterThan(sizeWithout);

  const { id } = await call<{ id: string }>('createSession', workspaceId, {
    permissionMode: 'allow-all',
    enabledSourceSlugs: ['vault'],
  });
  desktop.answer({ tools: [{ name: 'Read', input: { file_path: join(root, 'sources', 'vault', 'guide.md') } }] });
  desktop.answer({ tools: [{ name: 'mcp__vault__get_length', input: {} }] });
  await call('sendMessage', id, 'Ask [source:vault]');
  // The tool's result goes back to the model with the next request. The key has 16 characters, so
  // finding 'The key has 16 letters' there proves that the secret went from the store into the
  // server's process.
  await poll(() => JSON.stringify(desktop.model.requests)).toContain(`The key has ${KEY.length} letters`);

  await page.getByRole('option', { name: 'Vault' }).click();
  await field('Cost per call').fill('0.005');
  await page.keyboard.press('Enter');
  await poll(() => stored('sources', 'vault').costPerCallUsd).toBe(0.005);
  await page.getByRole('option', { name: 'Vault' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await button('Delete').click();
  await poll(() => statSync(store).size).toBe(sizeWithout);
});

test('a text is saved however its field is left', async () => {
  const { page } = desktop;
  await page.keyboard.press('Escape');
  for (const name of ['Garden', 'House']) await call('createProject', workspaceId, { name });
  // Opening another project also takes away the page of the current one, and with it the field
  // that was just typed in.
  const openSettings = async (name: string) => {
    await page.getByRole('option', { name }).click();
    await page.getByRole('heading', { name }).first().waitFor();
    await page.getByRole('tab', { name: 'Settings' }).click();
  };
  await entry('Projects').click();
  await openSettings('Garden');
  await field('Description').fill('Beans');
  // The first field is left by Tab and the second by opening another project, without a key or
  // click that would end the typing first.
  await page.keyboard.press('Tab');
  await field('Details').fill('Water daily');
  await openSettings('House');
  await poll(() => stored('projects', 'garden')).toMatchObject({ description: 'Beans', details: 'Water daily' });
  // A folder in the file's place makes saving fail, after the field has gone.
  const config = join(root, 'projects', 'house', 'config.json');
  // Kept in memory, because the file is deleted below and has to return with the same content.
  const text = readFileSync(config);
  await field('Description').fill('Red roof');
  rmSync(config);
  mkdirSync(config);
  await openSettings('Garden');
  // The field is gone, so the notice itself has to hold the text that could not be saved.
  await page.locator('[data-slot=toast]').getByText('Red roof').waitFor();
  // The folder must go before the file can come back under the same name, and both before 'Retry',
  // which would fail again otherwise.
  rmdirSync(config);
  writeFileSync(config, text);
  await button('Retry').click();
  await poll(() => stored('projects', 'house').description).toBe('Red roof');
  await openSettings('House');
  // A window whose text can't be saved stays. Were its file in the way again, the project would soon be gone as well.
  await page.evaluate(`{
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (text) {
      send.call(this, String(text).replace('"projects:update"', '"projects:unheardOf"'));
    };
    window.endRefusal = () => void (WebSocket.prototype.send = send);
  }`);
  // The changed send gives the saving of a project an unknown name and lets other messages
  // through, so this text is refused while the connection works on.
  await field('Details').fill('Paint it');
  await call('closeWindow');
  await page.getByRole('dialog', { name: 'Discard your changes?' }).waitFor();
  await button('Cancel').click();
  await page.evaluate('endRefusal()');
  // Lets the page run its handling of beforeunload, unlike a plain close. With the refusal ended,
  // the waiting text can still be saved on the way out.
  await page.close({ runBeforeUnload: true });
  await poll(() => stored('projects', 'house').details).toBe('Paint it');
});
