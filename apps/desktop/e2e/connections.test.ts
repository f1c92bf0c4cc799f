import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeSelfSigned } from '@velto/test-kit/web/self-signed';
import { startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, onTestFinished, test } from 'vitest';
import { button, composer, send, setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop();
const field = (name: string) => desktop.page.getByLabel(name, { exact: true });
const stored = () => JSON.parse(readFileSync(join(desktop.home.configDir, 'config.json'), 'utf8')).llmConnections;

async function chooseForRow(name: string, item: string) {
  await button(desktop.page, `More: ${name}`).click();
  await desktop.page.getByRole('menuitem', { name: item }).click();
}

test('a refused key is replaced from the error itself, and the chat goes on', async () => {
  // A refusal is tried once more before it is shown.
  desktop.answer({ status: 401 }, { status: 401 });
  await send(desktop.page, 'Hello');
  await desktop.page
    .getByRole('alert')
    .getByRole('button', { name: /^Update/ })
    .click();
  await field('API key').fill('sk-ant-api03-new');
  await field('API key').press('Enter');
  await button(desktop.page, 'Get started').click();
  await desktop.chat('Hello again', 'Here I am.');
  expect(desktop.model.requests.at(-1)?.headers['x-api-key']).toBe('sk-ant-api03-new');
});

test('a connection is added and renamed, keeps its name through an edit, and is deleted', async () => {
  await desktop.page.keyboard.press('Control+,');
  await desktop.page.getByText('AI', { exact: true }).first().click();
  const localModel = desktop.page.getByRole('button', { name: /^Local model/ });
  await button(desktop.page, 'Add connection').press('Enter');
  await localModel.waitFor();
  await desktop.page.keyboard.press('Escape');
  await localModel.waitFor({ state: 'detached' });
  // The focus is on the button again.
  await desktop.page.keyboard.press('Enter');
  await localModel.click();
  await field('Endpoint').fill(desktop.model.url);
  await field('Endpoint').press('Enter');
  await button(desktop.page, 'Get started').click();

  await chooseForRow('Local Model', 'Rename');
  await desktop.page.getByRole('textbox', { name: 'Rename' }).fill('Mine');
  await button(desktop.page, 'Save').click();
  await chooseForRow('Mine', 'Edit');
  await field('Model').fill('other');
  await button(desktop.page, 'Save').click();
  await button(desktop.page, 'Get started').click();
  expect(stored()[1]).toMatchObject({ name: 'Mine', defaultModel: 'other' });

  await chooseForRow('Mine', 'Delete');
  await button(desktop.page, 'Delete').click();
  await expect.poll(stored).toHaveLength(1);
});

test('a workspace overrides a default and takes it back', async () => {
  await button(desktop.page, 'Workspace').click();
  await desktop.page.getByText('AI (override)').click();
  for (const [choice, summary] of [
    ['Maximum', 'Maximum'],
    ['Use default', 'Using the defaults'],
  ]) {
    await desktop.page.getByRole('button', { name: /^Thinking/ }).click();
    await desktop.page.getByRole('menuitemradio', { name: choice }).click();
    await desktop.page.getByRole('button', { name: `My Workspace ${summary}` }).waitFor();
  }
});

test('a workspace with a name in another script gets a folder and opens', async () => {
  await desktop.page.getByRole('button', { name: /^Switch workspace/ }).click();
  await desktop.page.getByRole('menuitem', { name: 'Add workspace' }).click();
  await desktop.page.getByRole('button', { name: /^Create new/ }).click();
  await field('Workspace name').fill('仕事');
  await field('Workspace name').press('Enter');
  await button(desktop.page, 'Switch workspace: 仕事').waitFor();
  await composer(desktop.page).waitFor();
  expect(existsSync(join(desktop.home.configDir, 'workspaces/workspace'))).toBe(true);
});

test('a workspace is made on a remote server that signed its own certificate, after a wrong token', async () => {
  const home = makeTestHome();
  const { key, cert } = makeSelfSigned(['localhost']);
  const pem = join(home.path, 'server.pem');
  writeFileSync(pem, `${key}\n${cert}`);
  const server = await startTestServer(home, { VELTO_RPC_TLS_CERT: pem, VELTO_RPC_TLS_KEY: pem });
  onTestFinished(() => server.kill().finally(home.dispose));
  await desktop.page.getByRole('button', { name: /^Switch workspace/ }).click();
  await desktop.page.getByRole('menuitem', { name: 'Add workspace' }).click();
  await desktop.page.getByRole('button', { name: /^Create new/ }).press('Control+Alt+R');
  await desktop.page.getByRole('button', { name: /^Connect to a server/ }).click();
  await field('Server address').fill(server.url);
  await field('Access token').fill('wrong');
  await button(desktop.page, 'Test connection').click();
  await desktop.page.getByRole('switch', { name: 'Trust this certificate' }).click();
  await button(desktop.page, 'Test connection').click();
  await desktop.page.getByRole('alert').getByText(/token/i).waitFor();
  await field('Access token').fill(server.token);
  await button(desktop.page, 'Test connection').click();
  await field('Choose a workspace').click();
  await desktop.page.getByRole('option', { name: 'Create new' }).click();
  await field('Workspace name').fill('Team');
  await button(desktop.page, 'Connect').click();
  await button(desktop.page, 'Switch workspace: Team').waitFor();
  expect(existsSync(join(home.configDir, 'workspaces/team'))).toBe(true);
  const line = () => desktop.page.evaluate('desktopAPI.getTransportConnectionState()');
  await expect.poll(line).toMatchObject({ mode: 'remote', status: 'connected' });
});
