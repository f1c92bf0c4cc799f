import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { send, setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop();

const button = (name: string) => desktop.page.getByRole('button', { name, exact: true });
const entry = (name: string) => desktop.page.getByRole('navigation').getByRole('button', { name });
const bash = (command: string) => ({ tools: [{ name: 'Bash', input: { command } }] });
const call = <T>(method: string, ...args: unknown[]) =>
  desktop.page.evaluate<T>(`desktopAPI.${method}(...${JSON.stringify(args)})`);
const dialog = () => desktop.page.getByRole('dialog');
const step = (name: string) => desktop.page.getByRole('listitem', { name });

/** As the system's dialog does: `setInputFiles` would hand the page a copy without a path. */
async function pickFile(path: string): Promise<void> {
  const cdp = await desktop.page.context().newCDPSession(desktop.page);
  const { result } = await cdp.send('Runtime.evaluate', { expression: 'document.querySelector("input[type=file]")' });
  await cdp.send('DOM.setFileInputFiles', { objectId: result.objectId, files: [path] });
}

test('a flow is built, run with a parameter, and read while it streams', async () => {
  const { page } = desktop;
  await page.getByRole('button', { name: /^Experience level/ }).click();
  await page.getByRole('menuitemradio').last().click();
  await entry('Flows').click();
  await button('New flow').first().click();
  await page.getByLabel('Name this flow').fill('Weekly report');
  expect(await button('Save').isDisabled()).toBe(true);
  await page.locator('[contenteditable=true]').fill('Collect the news');
  await button('Add step').click();
  await page.locator('[contenteditable=true]').nth(1).fill('Write it up');
  await button('Delete step').last().click();
  await dialog().getByRole('button', { name: 'Cancel' }).click();
  // Leaving the page loses nothing, nor does the end of the window.
  await entry('Automations').click();
  await page.reload();
  await entry('Flows').click();
  await button('New flow').first().click();
  await page.getByText('After Step 1').waitFor();
  await button('Save').click();
  await button('Run').waitFor();

  const [workspace] = await page.evaluate<{ id: string; rootPath: string }[]>('desktopAPI.getWorkspaces()');
  const file = join(workspace!.rootPath, 'flows/weekly-report/flow.yaml');
  writeFileSync(
    file,
    `${readFileSync(file, 'utf8').replace('the news', '${params.week}')}params: [{ name: week, required: true }]\n`,
  );
  await page.getByText('week → —').waitFor();
  const news = { file_path: join(desktop.home.path, 'news.txt'), content: 'Rain' };
  desktop.answer(
    { tools: [{ name: 'Write', input: news }] },
    { text: 'Three things happened.' },
    { text: 'The report begins and never ends', stallAfter: 4 },
  );
  await button('Run').click();
  await dialog().getByLabel('week').fill('W31');
  await dialog().getByRole('button', { name: 'Run' }).click();
  await step('Step 1').getByText('Three things happened.').waitFor();
  await step('Step 2').getByText('The report').waitFor();
  await step('Step 1').getByRole('button', { name: 'Read the transcript' }).click();
  await dialog().getByText('Collect W31').waitFor();
  await dialog().getByRole('button', { name: '1 file changed' }).click();
  await page.getByText('Rain').first().waitFor();
  await dialog().last().getByRole('button', { name: 'Close' }).click();
  await page.getByText('Rain').first().waitFor({ state: 'detached' });
  await dialog().getByRole('button', { name: 'Close' }).click();
  await button('Stop').click();

  await button('Run again').dblclick();
  await page.getByText('Completed').first().waitFor();
  expect(await call<unknown[]>('listFlowRuns', workspace!.id, 'weekly-report')).toHaveLength(2);
});

test('a schedule for it is made, tested, and shows in its history', async () => {
  const { page } = desktop;
  await entry('Automations').click();
  await button('Add automation').first().click();
  await page.getByRole('menuitem', { name: 'Run a flow automatically' }).click();
  await dialog().getByRole('textbox').first().fill('W32');
  await dialog().getByLabel('Hour').fill('75');
  expect(await button('Create').isDisabled()).toBe(true);
  await button('Monthly on 1st').click();
  await button('Create').click();
  await page.getByRole('option', { name: 'Monthly on day 1 at 00:00' }).click();
  await button('Run test').click();
  await page.getByText('Test started').waitFor();
  await button('Open run').first().click();
  await page.getByText('W32').waitFor();
  await button('Run again').waitFor();
});

test('a step keeps the path of its file, and a run that a chat starts has a pill and can ask', async () => {
  const { page, home, model } = desktop;
  const [checklist, go, made] = [join(home.path, 'checklist.md'), join(home.path, 'go'), join(home.path, 'made')];
  writeFileSync(checklist, '- be brief');
  await entry('Flows').click();
  await button('New flow').first().click();
  await page.getByLabel('Name this flow').fill('Review');
  await page.locator('[contenteditable=true]').fill('Check it');
  await pickFile(checklist);
  await page.getByText('checklist.md').waitFor();
  await button('Save').click();
  await button('Run').waitFor();

  const [workspace] = await call<{ id: string }[]>('getWorkspaces');
  await call('createSession', workspace!.id, { name: 'Caller', permissionMode: 'allow-all' });
  await page.reload();
  await button('All chats').click();
  await page.getByRole('option', { name: 'Caller' }).click();
  desktop.answer(
    { tools: [{ name: 'mcp__session__run_flow', input: { flow: 'review', wait: true } }] },
    bash(`touch ${go}.waits; until [ -e ${go} ]; do sleep 0.1; done`),
    bash(`touch ${made}`),
  );
  await send(page, 'Run the review');
  await page.getByRole('button', { name: 'review 0/1' }).click();
  await expect.poll(() => JSON.stringify(model.requests.map(({ body }) => body))).toContain(`- ${checklist}`);

  // No flow can be written to ask, so its session is switched over while its first command waits.
  const [run] = await call<{ runId: string }[]>('listFlowRuns', workspace!.id, 'review');
  const { steps } = await call<{ steps: { sessionId: string }[] }>('getFlowRun', workspace!.id, 'review', run!.runId);
  await expect.poll(() => existsSync(`${go}.waits`)).toBe(true);
  await call('sessionCommand', steps[0]!.sessionId, { type: 'setPermissionMode', mode: 'ask' });
  writeFileSync(go, '');
  await step('Step 1').getByText(`touch ${made}`).waitFor();
  await button('All chats').click();
  await page.reload();
  await expect.poll(() => entry('Flows').innerText()).toMatch(/^Flows\s+1$/);
  await page.getByRole('option', { name: 'Caller' }).click();
  await page.getByRole('button', { name: 'review 0/1' }).click();
  await step('Step 1').getByText(`touch ${made}`).waitFor();
  await button('Allow').click();
  await button('Run again').waitFor();
  expect(existsSync(made)).toBe(true);
});

test('a poll trigger is made in its dialog and connects', async () => {
  const { page } = desktop;
  const feed = createServer((_request, response) => response.end('{"type":"news"}'));
  await new Promise<void>((resolve) => feed.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void feed.close());
  await button('Workspace').click();
  await page.getByText('Events from outside').click();
  await button('Add trigger').first().click();
  await dialog().getByText('Poll', { exact: true }).click();
  await dialog().getByLabel('ID', { exact: true }).fill('news');
  await dialog()
    .getByLabel('Address')
    .fill(`http://127.0.0.1:${(feed.address() as AddressInfo).port}/`);
  await button('Save').click();
  await page.getByText('Connected', { exact: true }).waitFor();
  await page.getByRole('switch', { name: 'news' }).click();
  await page.getByText('Not connected').waitFor();
});
