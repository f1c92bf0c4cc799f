/*
 * Follows things that come from outside into the lists of one desktop: entries of a catalog, files
 * written into the workspace, a connector with its sign-in. The home gets its own `catalog.json`
 * before the tests act, and some steps then change files below `root` directly, which the app has
 * to notice by itself. The tests share that home: the skill 'herons' that one test creates is
 * rewritten and edited by the next.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { CATALOG_AUTOMATIONS } from '@velto/shared/catalog/built-in/automations';
import { CATALOG_FLOWS } from '@velto/shared/catalog/built-in/flows';
import { startOAuthMcpServer } from '@velto/test-kit/web/oauth-mcp-server';
import { seedUsedHome } from '@velto/test-kit/used-home';
import { afterAll, expect, test, vi } from 'vitest';
import { fakeOpeners, openedIn, setUpDesktop } from './support/index.ts';

/**
 * Both are set by `prepare`, so only code inside a test may read them.
 */
let root: string;
let workspaceId: string;
/**
 * Has to run before the desktop is set up, because its `url` goes into the catalog.
 */
const tracker = await startOAuthMcpServer();
const desktop = setUpDesktop({
  prepare(home) {
    fakeOpeners(home);
    ({ workspaceRoot: root, workspaceId } = seedUsedHome(home, { chats: 1, longChats: [] }));
    const mcp = { transport: 'http', url: tracker.url, authType: 'oauth' };
    const names = { id: 'tracker', slug: 'tracker', name: 'Tracker', provider: 'tracker' };
    const tools = [{ ...names, tagline: 'Issues', category: 'Work', mcp }];
    const entries = { skills: [], tools, automations: CATALOG_AUTOMATIONS, flows: CATALOG_FLOWS };
    const catalog = { version: 1e6, updatedAt: '2026-01-01T00:00:00Z', ...entries };
    writeFileSync(join(home.configDir, 'catalog.json'), JSON.stringify(catalog));
  },
});
afterAll(() => tracker.close());

const button = (name: string | RegExp) => desktop.page.getByRole('button', { name, exact: true }).first();
const open = (name: string) => desktop.page.getByRole('navigation').getByRole('button', { name, exact: true }).click();
const row = (name: string) => desktop.page.getByRole('option', { name });

async function add(name: string): Promise<void> {
  await button(`Add ${name}`).click();
  await button('Add').click();
  // Either sign of success will do. `first` is needed because both can be there at once, and
  // waiting for two elements fails.
  await button(`Added ${name}`)
    .or(desktop.page.getByText(`Added ${name}`))
    .first()
    .waitFor();
}

test('a flow and an automation join their lists, and the catalog knows them afterwards', async () => {
  const { page } = desktop;
  await button(/^Experience level/).click();
  await page.getByRole('menuitemradio', { name: 'Adds tasks' }).click();
  await open('Flows');
  await button('Select from catalog').click();
  await add('Research report');
  await row('Research report').waitFor();
  await open('Automations');
  await button('Add automation').click();
  await page.getByRole('menuitem', { name: 'Select from catalog' }).click();
  await add('Weekly review');
  await row('Weekly review').waitFor();
  await page.reload();
  // After the reload the page can know this only from what was stored.
  await button('Added Weekly review').waitFor();
});

test('skills that are selected together are filed together', async () => {
  const { page } = desktop;
  for (const name of ['herons', 'storks']) {
    mkdirSync(join(root, 'skills', name), { recursive: true });
    writeFileSync(
      join(root, 'skills', name, 'SKILL.md'),
      `---\nname: ${name}\ndescription: Counts ${name}\n---\nCount`,
    );
  }
  await open('Skills');
  await button('New folder').click();
  await page.getByRole('dialog').getByRole('textbox').fill('Birds');
  await page.keyboard.press('Enter');
  await page.getByText('Birds').waitFor();
  await row('herons').click();
  await row('storks').click({ modifiers: ['ControlOrMeta'] });
  // A right click on one of two selected rows has to keep both, or the folder would count 1.
  await row('storks').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Folders' }).press('Enter');
  await page.getByRole('menuitemradio', { name: 'Birds' }).press('Enter');
  await button('Birds 2').waitFor();
});

test('a word that is typed into a wrapped text leaves its lines as they are', async () => {
  const { page } = desktop;
  const text = 'Every spring we count\nthe nests by boat and\nnever on foot.\n';
  const path = join(root, 'skills', 'herons', 'SKILL.md');
  writeFileSync(path, `---\nname: herons\ndescription: Counts herons\n---\n${text}`);
  await open('Skills');
  await row('herons').click();
  await page.getByRole('button', { name: 'Edit', exact: true }).last().click();
  await button('Edit manually').click();
  const line = page.locator('.ProseMirror p');
  // Near the top, since a click in the middle of the paragraph would put the cursor, and Home
  // after it, into a lower line.
  await line.click({ position: { x: 2, y: 5 } });
  await page.keyboard.press('Home');
  await page.keyboard.type('Now ');
  await button('Save').click();
  await line.waitFor({ state: 'detached' });
  // The three lines are one paragraph in the editor. Their line breaks have to come back as they
  // were, and only 'Now ' may be new.
  expect(readFileSync(path, 'utf8')).toContain(`---\nNow ${text}`);
});

test('the list says why automations do not run as their file shows them, until that is mended', async () => {
  await open('Automations');
  const path = join(root, 'automations.json');
  const sound = readFileSync(path, 'utf8');
  const file = JSON.parse(sound);
  // Sound JSON with an unfit entry: the alert names the place, where 0 is the first entry under
  // `Stop`. The slip written next is no JSON at all.
  writeFileSync(path, JSON.stringify({ ...file, automations: { ...file.automations, Stop: [{ actions: [] }] } }));
  const alert = desktop.page.getByRole('alert');
  await alert.getByText('automations.Stop.0.actions').waitFor();
  writeFileSync(path, '{ slip');
  await alert.getByText('JSON').waitFor();
  writeFileSync(path, sound);
  await alert.waitFor({ state: 'detached' });
});

test('a connector with a sign-in sends the user to its consent page, and then shows its tools', async () => {
  await open('Connectors');
  await button('Browse the catalog').click();
  await add('Tracker');
  // Waits until the app has handed an address to the opener, and then answers for the user with a
  // plain request.
  const consentPage = await vi.waitUntil(() => /http\S+/.exec(openedIn(desktop.home))?.[0]);
  await fetch(await tracker.consent(consentPage));
  await row('Tracker').click();
  await desktop.page.getByText('list_issues').waitFor();
});

test('a joined emoji in a skin colour becomes the face of a colleague whole', async () => {
  const { page } = desktop;
  const { id } = await page.evaluate<{ id: string }>(
    `desktopAPI.createColleague('${workspaceId}', { name: 'Ada', role: '' })`,
  );
  await open('Colleagues');
  await row('Ada').click();
  await page.getByLabel('Emoji').fill('🙂');
  await page.keyboard.insertText('👩🏽‍💻');
  await page.keyboard.press('Enter');
  const stored = () => readFileSync(join(root, 'colleagues', id, 'colleague.json'), 'utf8');
  // The quotes belong to the check: the value has to be this emoji alone, with nothing of the old
  // one. It is made of four code points, so taking just the first or last would tear it.
  await expect.poll(stored).toContain('"👩🏽‍💻"');
});

test('a new colleague takes its name at once, follows its file, and loses no words when it is deleted elsewhere', async () => {
  const { page } = desktop;
  const call = <T>(method: string, ...more: string[]) =>
    page.evaluate<T>(`desktopAPI.${method}(...${JSON.stringify([workspaceId, ...more])})`);
  // The second click must not create another colleague; one would keep the name 'New colleague',
  // which is counted below.
  await button('Add a colleague').dblclick();
  await page.locator('input[aria-label=Name]:focus').waitFor();
  await page.keyboard.type('Grace Hopper');
  await page.keyboard.press('Enter');
  await row('Grace Hopper').waitFor();
  expect(await row('New colleague').count()).toBe(0);

  const colleagues = await call<{ id: string; name: string }[]>('listColleagues');
  const { id } = colleagues.find(({ name }) => name === 'Grace Hopper')!;
  const file = join(root, 'colleagues', id, 'colleague.json');
  // Keeps the other fields of the file and changes the instructions alone.
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), instructions: 'Ask first.' }));
  const instructions = page.getByRole('textbox', { name: 'Instructions' });
  await expect.poll(() => instructions.inputValue(), { timeout: 40_000 }).toBe('Ask first.');
  await instructions.press('ControlOrMeta+End');
  // In one go, or the words could be saved before.
  await page.evaluate(`document.execCommand('insertText', false, ' Then act.');
    desktopAPI.deleteColleague('${workspaceId}', '${id}')`);
  // The words typed last were not saved yet when the colleague was deleted, so they have to turn
  // up in a notification.
  await page.getByRole('region', { name: 'Notifications' }).getByText('Ask first. Then act.').waitFor();
});
