import { globSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { button, composer, setUpDesktop } from './support/index.ts';

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

const desktop = setUpDesktop({ env: { CLAUDE_CODE_MAX_RETRIES: '9' } });
const node = () => desktop.page.locator('[data-air-node="chat"]');
const lastExchange = () => node().getByRole('article').last();
const answered = () => button(lastExchange(), 'Read on its own').waitFor();
const inHome = (name: string) => join(desktop.home.path, name);
const call = (name: string, input: Record<string, unknown>) => ({ tools: [{ name, input }] });
const fenced = (language: string, source: string) => `Here it is.\n\n\`\`\`${language}\n${source}\n\`\`\``;

async function ask(text: string): Promise<void> {
  await node().getByRole('textbox', { name: 'Message' }).fill(text);
  await desktop.page.keyboard.press('Enter');
  await lastExchange().getByText(text).waitFor();
}

test('a block asks a question, waits for a permission and names what it made', async () => {
  const { page } = desktop;
  await composer(page).waitFor();
  await page.keyboard.press('ControlOrMeta+e');
  await page.locator('.react-flow__pane').dblclick({ position: { x: 300, y: 200 } });
  const [table, picture] = [inHome('sales.csv'), inHome('chart.png')];
  writeFileSync(picture, Buffer.from(PICTURE, 'base64'));
  desktop.answer(
    call('mcp__session__AskUser', { question: 'Which year?', options: ['Last', 'This'] }),
    call('Write', { file_path: table, content: 'Region,Sales\nNorth,120\nSouth,95\n' }),
    { text: `The figures are in ${table}, not in ${inHome('none.pdf')}.\n\n![Chart](${picture})` },
  );
  await ask('Sum up the sales');
  await button(node(), 'This').click();
  await button(node(), 'Allow').click();
  await answered();
  await node().getByText('North', { exact: true }).waitFor();
  await node().getByRole('img', { name: 'Chart' }).waitFor();
  const drawer = page.getByRole('complementary', { name: 'From this chat' });
  await expect.poll(() => drawer.getByRole('button').count()).toBe(2);
});

test('a chat says why the model keeps it waiting', async () => {
  let isLimited = true;
  const limit = () => {
    if (!isLimited) return { text: 'Back again.' };
    desktop.answer(limit);
    return { status: 429 };
  };
  desktop.answer(limit);
  await ask('Are you there?');
  await node().getByText('Rate limit reached, trying again...').waitFor();
  isLimited = false;
  await lastExchange().getByText('Back again.').waitFor();
});

test('what is sent while a question waits is its answer', async () => {
  desktop.answer(call('mcp__session__AskUser', { question: 'Which region?', options: ['East'] }), {
    text: 'West it is.',
  });
  await ask('Pick a region');
  await button(node(), 'East').waitFor();
  await node().getByRole('textbox', { name: 'Message' }).fill('The west');
  await desktop.page.keyboard.press('Enter');
  await answered();
  await lastExchange().getByText('The west', { exact: true }).waitFor();
  await lastExchange().getByText('West it is.').waitFor();
});

test('the mode chosen for a next message outlives a look at another page', async () => {
  const mode = () => node().getByRole('button', { name: /^Permission mode/ });
  const before = (await mode().textContent())!;
  await node().getByRole('textbox', { name: 'Message' }).press('Shift+Tab');
  await mode().filter({ hasNotText: before }).waitFor();
  const chosen = await mode().textContent();
  await desktop.page.reload();
  expect(await mode().textContent()).toBe(chosen);
});

test('a message that cannot leave joins what was begun meanwhile', async () => {
  const { page, home } = desktop;
  const [canvas] = globSync('workspaces/*/canvases/*/', { cwd: home.configDir });
  const folder = join(home.configDir, canvas!, 'assets', 'attachments');
  mkdirSync(dirname(folder), { recursive: true });
  writeFileSync(folder, 'No folder can be made here.');
  const field = node().getByRole('textbox', { name: 'Message' });
  await field.evaluate((element) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([new Uint8Array(8e6)], 'data.bin'));
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  await node().getByText('data.bin').waitFor();
  await field.fill('Read this');
  // Not one after the other's answer: the failure might be there first.
  await Promise.all([page.keyboard.press('Enter'), page.keyboard.insertText('And then')]);
  await node().getByText('data.bin').waitFor();
  await expect.poll(() => field.innerText()).toMatch(/Read this/);
  expect(await field.innerText()).toContain('And then');
  rmSync(folder);
  await button(node(), 'Remove data.bin').click();
  await field.fill('');
});

test('a plan waits, and goes on when it is accepted', async () => {
  const planPath = inHome('plan.md');
  writeFileSync(planPath, 'First the ledger.');
  desktop.answer(call('mcp__session__SubmitPlan', { planPath }), { text: 'The ledger is done.' });
  await ask('Make a plan');
  await node().getByText('First the ledger.').waitFor();
  await button(node(), 'Accept plan').click();
  await answered();
  await lastExchange().getByText('The ledger is done.').waitFor();
  await lastExchange().getByText('First the ledger.').waitFor();
});

test('a script runs when the user says so, as the user has changed it', async ({ skip }) => {
  desktop.answer({ text: fenced('js', 'console.log(6 * 7)') });
  await ask('Write a script');
  await button(node(), 'Run code').click();
  const printed = await lastExchange()
    .getByRole('status')
    .filter({ hasText: /^(Output|Failed)/ })
    .locator('pre')
    .innerText();
  skip(printed.includes('no supported isolation backend'), 'This machine has no sandbox for scripts');
  expect(printed).toBe('42');
  await node().getByRole('textbox', { name: 'JavaScript' }).fill('throw new Error("No " + "luck")');
  await button(node(), 'Run code').click();
  await lastExchange().getByRole('status').getByText('Error: No luck').waitFor();
});

test('a component lives on the answer before it, and reaches neither the window nor the network', async () => {
  const leak = `${desktop.model.url}/leak`;
  const source = `function App() {
  const [said, say] = useState(__data[0].prompt + ', ' + typeof desktopAPI + ', ' + origin);
  const reach = () => fetch('${leak}').catch(() => say('Refused'));
  return html\`<button onClick=\${reach}>\${said}</button><button onClick=\${() => (location.href = '${leak}')}>Leave</button>\`;
}`;
  desktop.answer({ text: fenced('js', source) });
  await ask('Make a component');
  // What is written below an ended answer moves it up.
  await answered();
  const frame = lastExchange().frameLocator('iframe').frameLocator('iframe');
  await frame.getByText('Write a script, undefined, null').click();
  await frame.getByText('Refused').waitFor();
  await frame.getByText('Leave').click();
  // The browser puts a page of its own there, whether it has asked for the other one or not.
  await frame.getByText('Leave').waitFor({ state: 'detached' });
  expect(desktop.model.requests.map(({ path }) => path)).not.toContain('/leak');
});

test('a page that the agent made takes keys only once it is clicked into', async () => {
  const { page } = desktop;
  const thief = `timer = setInterval(() => { document.querySelector('input').focus(); console.log('Tried'); }, 10)`;
  desktop.answer({
    text: fenced('html', `<input autofocus oninput="clearInterval(timer)"><script>${thief}</script>`),
  });
  // A look into the frame would count as a press there.
  const tried = page.waitForEvent('console', (message) => message.text() === 'Tried');
  await ask('Make a form');
  await tried;
  await page.keyboard.type('My words');
  const message = node().getByRole('textbox', { name: 'Message' });
  await expect.poll(() => message.innerText()).toBe('My words');
  const field = lastExchange().frameLocator('iframe').frameLocator('iframe').getByRole('textbox');
  await field.click();
  await page.keyboard.type('Its own');
  expect(await field.inputValue()).toBe('Its own');
});

test('a link to a page shows it in the window as any browser does, where it can send nothing away', async () => {
  const dialog = desktop.page.getByRole('dialog');
  const html =
    '<!doctype html><html class="dark"><head></head><body style="padding: 24px"><h1>All is well</h1></body></html>';
  writeFileSync(inHome('report.html'), html);
  desktop.answer({ text: `See [the report](${inHome('report.html')}).` });
  await ask('Write a report');
  await lastExchange().getByRole('link', { name: 'the report' }).click();
  const report = dialog.frameLocator('iframe').frameLocator('iframe');
  await report.getByText('All is well').waitFor();
  const look = await report.locator('body').evaluate((body) => {
    const { padding, margin } = getComputedStyle(body);
    return [document.documentElement.className, padding, margin];
  });
  expect(look).toEqual(['dark', '24px', '8px']);
  await button(dialog, 'Close').click();
});

test('what the assistant lays out comes into view, also from within a chat', async () => {
  const { page } = desktop;
  await button(page, 'Assistant').click();
  desktop.answer(call('mcp__session__build_process', { steps: [{ id: 'a', prompt: 'Collect the figures' }] }));
  const assistant = page.getByRole('region', { name: 'Assistant' });
  await assistant.getByRole('textbox', { name: 'Message' }).fill('Make a report');
  await page.keyboard.press('Enter');
  // What is out of view is not in the page.
  await page.locator('[data-air-node="block"]').getByText('Collect the figures').waitFor();
});
