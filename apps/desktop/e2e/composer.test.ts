import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { missingFrom, pathOfDocument } from '@velto/test-kit/documents/words';
import { expect, test } from 'vitest';
import { button, composer, draftOf, said, send, setUpDesktop, turnEnded } from './support/index.ts';

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

const desktop = setUpDesktop();
const draft = () => expect.poll(() => draftOf(desktop.page));
const option = (name: string | RegExp) => desktop.page.getByRole('listbox').getByRole('option', { name });
const attachments = () => desktop.page.getByRole('list', { name: 'Attached files' }).last();
const sentToModel = () => JSON.stringify(desktop.model.requests.map(({ body }) => body));

function workIn(workingDirectory: string): void {
  const workspaces = join(desktop.home.configDir, 'workspaces');
  const file = join(workspaces, readdirSync(workspaces)[0]!, 'config.json');
  const config = JSON.parse(readFileSync(file, 'utf8'));
  writeFileSync(file, JSON.stringify({ ...config, defaults: { ...config.defaults, workingDirectory } }));
}

const giveFile = (how: 'paste' | 'drop', name: string, type: string, base64: string) =>
  composer(desktop.page).evaluate(
    (field, file) => {
      const data = new DataTransfer();
      data.items.add(new File([Uint8Array.from(atob(file.base64), (byte) => byte.charCodeAt(0))], file.name, file));
      const init = { bubbles: true, cancelable: true, clipboardData: data, dataTransfer: data };
      field.dispatchEvent(file.how === 'paste' ? new ClipboardEvent('paste', init) : new DragEvent('drop', init));
    },
    { how, name, type, base64 },
  );

test('a file is mentioned as a chip, which goes and comes back as one', async () => {
  const { page, home } = desktop;
  const project = join(home.path, 'project');
  mkdirSync(join(project, 'src'), { recursive: true });
  writeFileSync(join(project, 'src', 'ledger.ts'), '');
  await composer(page).waitFor();
  workIn(project);
  await page.reload();
  await page.getByRole('button', { name: /: project$/ }).waitFor();
  await page.locator('.cm-content').click();
  await page.keyboard.type('read @ledg');
  const row = await option(/ledger\.ts/).getAttribute('id');
  expect(await composer(page).getAttribute('aria-activedescendant')).toBe(row);
  await page.keyboard.press('Enter');
  await draft().toBe('Read [file:src/ledger.ts] ');
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Backspace');
  await draft().toBe('Read ');
  await composer(page).fill('Read [file:src/ledger.ts]');
  expect(await composer(page).innerText()).toMatch(/^Read\s+src\/ledger\.ts\s*$/);
});

test("the workspace's folder is taken off a chat before its first word", async () => {
  const { page } = desktop;
  await page.getByRole('button', { name: /: project$/ }).click();
  await button(page, 'Reset').click();
  await page.getByRole('button', { name: /: Work in a folder$/ }).waitFor();
});

test('text, a pasted picture and a dropped PDF outlive a crash and reach the model', async () => {
  await giveFile('paste', 'image.png', 'image/png', PICTURE);
  await attachments().getByRole('img').waitFor();
  await giveFile('drop', 'terms.pdf', 'application/pdf', btoa('%PDF-1.4\n%%EOF'));
  await expect.poll(() => readFileSync(join(desktop.home.configDir, 'drafts.json'), 'utf8')).toContain('terms.pdf');
  await desktop.restart('kill');
  await draft().toBe('Read [file:src/ledger.ts]');
  await attachments().getByRole('img', { name: 'pasted-image-1.png' }).waitFor();
  await attachments().getByText('terms.pdf').waitFor();
  desktop.answer({ text: 'I have all three.' });
  await composer(desktop.page).press('Enter');
  await said(desktop.page, 'I have all three.').waitFor();
  await turnEnded(desktop.page);
  for (const name of ['ledger.ts', 'pasted-image-1.png', 'terms.pdf']) expect(sentToModel()).toContain(name);
});

test('a document goes with its text, and one that cannot be read says why it stays behind', async () => {
  const { page } = desktop;
  const lease = readFileSync(pathOfDocument('lease.docx'), 'base64');
  await giveFile('drop', 'lease.docx', '', lease);
  await giveFile('drop', 'torn.docx', '', lease.slice(0, 2000));
  await attachments().getByText('torn.docx').waitFor();
  await giveFile('drop', 'setup.exe', '', btoa('MZ\0'));
  await page.getByText("torn.docx can't be sent: the file is damaged").waitFor();
  await page.getByText("The model can't read setup.exe.").waitFor();
  desktop.answer({ text: 'I have one of them.' });
  await composer(page).press('Enter');
  await said(page, 'I have one of them.').waitFor();
  await turnEnded(page);
  await page.getByText('torn.docx, because the file is damaged').waitFor();
  await page.getByRole('button', { name: 'setup.exe Not read by the model' }).waitFor();
  const [, copy = ''] = /Markdown version: ([^\]]+)/.exec(sentToModel()) ?? [];
  expect(missingFrom('lease.docx', readFileSync(copy, 'utf8'))).toEqual([]);
});

test("a click into the field counts also where a button's tooltip covers it", async () => {
  const { page } = desktop;
  await button(page, 'Attach files').hover();
  const { x, y, width, height } = (await page.getByText('Attach files', { exact: true }).boundingBox())!;
  await page.mouse.click(x + width / 2, y + height / 2);
  await page.keyboard.type('Hello');
  await draft().toBe('Hello');
  await composer(page).fill('');
});

test('a slash command sets the mode, and the picked model answers', async () => {
  const { page } = desktop;
  await composer(page).pressSequentially('/exec');
  await option('Execute').click();
  await page.getByRole('button', { name: /Execute/ }).waitFor();
  await draft().toBe('');
  await page.getByRole('button', { name: /^Model:/ }).click();
  await page.getByRole('menuitemradio', { name: /Haiku/ }).first().click();
  await page.getByRole('button', { name: /^Model: .*Haiku/ }).waitFor();
  await expect.poll(() => composer(page).evaluate((field) => field === document.activeElement)).toBe(true);
  await desktop.chat('And now?', 'A quick one.');
  expect(desktop.model.requests.findLast(({ body }) => (body.tools as unknown[])?.length)?.body.model).toContain(
    'haiku',
  );
});

test('an input method composes undisturbed', async () => {
  const { page } = desktop;
  const keyboard = await page.context().newCDPSession(page);
  await composer(page).focus();
  for (const text of ['n', 'に', 'にほん']) {
    await keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  }
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 });
  await keyboard.send('Input.insertText', { text: '日本' });
  await draft().toBe('日本');
  await composer(page).fill('');
});

test('a question is answered, and a plan is accepted with what stands in the composer', async () => {
  const { page, home } = desktop;
  const planPath = join(home.path, 'project', 'plan.md');
  writeFileSync(planPath, 'First the ledger.');
  const input = { question: 'Which?', options: ['Old', 'Fresh'], allowFreeText: true };
  desktop.answer({ tools: [{ name: 'mcp__session__AskUser', input }] });
  await send(page, 'Make a plan');
  const ownAnswer = page.getByRole('region', { name: 'Question' }).getByRole('textbox');
  await ownAnswer.fill('Let me see');
  await turnEnded(page);
  await page.reload();
  await expect.poll(() => ownAnswer.inputValue()).toBe('Let me see');
  desktop.answer({ tools: [{ name: 'mcp__session__SubmitPlan', input: { planPath } }] });
  await page.getByRole('button', { name: /Fresh/ }).click();
  await button(page, 'Accept plan').waitFor();
  await turnEnded(page);
  await composer(page).fill('Keep it small');
  writeFileSync(planPath, 'First the matches.');
  await button(page, 'Accept plan').click();
  await expect.poll(sentToModel).toContain('Keep it small');
  expect(sentToModel()).toContain('First the ledger.');
  await draft().toBe('');
  await turnEnded(page);
});

test('what is typed after a use of the composer’s buttons or a look beside it is part of the message', async () => {
  const { page } = desktop;
  await composer(page).fill('');
  const chooser = page.waitForEvent('filechooser');
  await button(page, 'Attach files').click();
  await page.getByRole('menuitem', { name: 'From this computer' }).click();
  await (await chooser).setFiles({ name: 'a.txt', mimeType: 'text/plain', buffer: Buffer.from('A') });
  const remove = page.getByRole('button', { name: 'Remove a.txt' });
  await remove.waitFor();
  await page.keyboard.type('One');
  await remove.click();
  await page.keyboard.type(' two');
  await page.getByRole('button', { name: /: project$/ }).click();
  await page.getByText('Choose folder').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.type(' and');
  await button(page, 'Velto menu').click();
  await page.getByRole('menu').waitFor();
  await page.mouse.click(700, 300);
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await page.keyboard.type(' ');
  await button(page, 'Chat info').click();
  await page.getByRole('dialog', { name: 'Chat info' }).waitFor();
  await page.mouse.click(700, 300);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.locator('[data-editor] :focus').waitFor();
  await button(page, 'Dictate').focus();
  await page.keyboard.type('three');
  await page.getByRole('log').click();
  await page.keyboard.type(' four');
  await page.keyboard.press('Escape');
  await page.keyboard.type(' Five');
  await draft().toBe('One two and three four Five');
  await composer(page).fill('');
});

test('Stop gives a queued message back', async () => {
  const { page } = desktop;
  desktop.answer({ tools: [{ name: 'Bash', input: { command: 'tail -f /dev/null' } }] });
  await send(page, 'Take your time');
  await said(page, 'tail -f /dev/null').waitFor();
  await send(page, 'One more thing');
  await said(page, 'Waiting for the current answer').waitFor();
  await button(page, 'Stop').click();
  await draft().toContain('One more thing');
});

test('a draft and its files are back after a switch of workspace', async () => {
  const { page, home } = desktop;
  await turnEnded(page);
  await page.evaluate(
    async (path) => {
      await desktopAPI.createWorkspace(path, 'Garden');
      dispatchEvent(new Event('focus'));
    },
    join(home.path, 'garden'),
  );
  await giveFile('paste', 'image.png', 'image/png', PICTURE);
  await attachments().getByRole('img').waitFor();
  await composer(page).fill('Not sent yet');
  for (const name of [/Garden/, /My Workspace/]) {
    await page.getByRole('button', { name: /^Switch workspace/ }).click();
    await Promise.all([page.waitForEvent('load'), page.getByRole('menuitem', { name }).first().click()]);
  }
  await draft().toBe('Not sent yet');
  await attachments().getByRole('img').waitFor();
});

test('a message whose files are still on their way outlives a crash', async () => {
  await composer(desktop.page).waitFor();
  await desktop.page.evaluate(() => {
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (data) {
      if (!String(data).includes('file:storeAttachment')) send.call(this, data);
    };
  });
  await composer(desktop.page).fill('Never lost');
  await giveFile('paste', 'image.png', 'image/png', PICTURE);
  await attachments().getByRole('img').first().waitFor();
  await composer(desktop.page).press('Enter');
  await said(desktop.page, 'Never lost').waitFor();
  await composer(desktop.page).fill('typed since');
  await expect.poll(() => readFileSync(join(desktop.home.configDir, 'drafts.json'), 'utf8')).toContain('typed since');
  await desktop.restart('kill');
  await draft().toBe('Never lost\n\ntyped since');
  await attachments().getByRole('img').first().waitFor();
});
