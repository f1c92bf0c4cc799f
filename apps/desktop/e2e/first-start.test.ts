import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { button, composer, said, send, setUpDesktop, turnEnded } from './support/index.ts';

const HELLO = 'Hello from the fake model.';
const TOKEN = `head.${btoa(JSON.stringify({ 'https://api.openai.com/auth': { chatgpt_account_id: 'one' } }))}.sign`;
const TOKENS = { access_token: TOKEN, refresh_token: 'refresh', id_token: TOKEN, expires_in: 86_400 };
const PAGE = 'https://example.com/device';
const DEVICE = { device_code: 'device', user_code: 'WXYZ-1234', interval: 0.05, expires_in: 900 };
const CURSOR_LINES = [{ type: 'assistant', message: { content: [{ text: HELLO }] } }, { type: 'result' }];

const desktop = setUpDesktop({
  connected: false,
  internet: true,
  prepare({ path }) {
    const script = `#!/bin/sh\ncat <<'END'\n${CURSOR_LINES.map((line) => JSON.stringify(line)).join('\n')}\nEND\n`;
    mkdirSync(join(path, '.local/bin'), { recursive: true });
    writeFileSync(join(path, '.local/bin/cursor-agent'), script, { mode: 0o755 });
    desktop.model.respond(() => ({ text: HELLO }));
  },
});
const internet = () => desktop.internet!;
const serve = (address: string, body: unknown) => internet().pages.set(address, () => ({ body }));
const card = (name: string) => desktop.page.getByRole('button', { name: new RegExp(`^${name}`) });
const field = (name: string) => desktop.page.getByLabel(name, { exact: true });
const connections = () => desktop.page.evaluate<{ slug: string }[]>('desktopAPI.listLlmConnectionsWithStatus()');

async function enter(name: string, text: string) {
  await field(name).fill(text);
  await field(name).press('Enter');
}

async function choose(name: string, option: string) {
  await field(name).click();
  await desktop.page.getByRole('option', { name: option, exact: true }).click();
}

/** Ends the wizard, has a chat, and leaves the application as it was before its first start. */
async function expectAnswer(connection: object) {
  await desktop.page.getByRole('heading', { name: 'You’re all set' }).waitFor();
  await desktop.page.keyboard.press('Enter');
  expect(await connections()).toMatchObject([connection]);
  await send(desktop.page, 'Hello');
  await said(desktop.page, HELLO).waitFor();
  await turnEnded(desktop.page);
  await desktop.page.evaluate(`(async () => {
    for (const { id } of await desktopAPI.getSessions()) await desktopAPI.deleteSession(id);
    for (const { slug } of await desktopAPI.listLlmConnectionsWithStatus()) await desktopAPI.deleteLlmConnection(slug);
  })()`);
  await desktop.page.reload();
  await button(desktop.page, 'Get started').click();
}

test('a wrong key is not saved; the right key answers', async () => {
  await button(desktop.page, 'Get started').click();
  await card('API key').click();
  desktop.model.script({ status: 401 });
  await enter('API key', 'sk-ant-api03-wrong');
  await desktop.page.getByRole('alert').getByText(/key/i).waitFor();
  expect(await connections()).toEqual([]);
  await enter('API key', 'sk-ant-api03-right');
  await expectAnswer({ providerType: 'anthropic', authType: 'api_key' });
});

test('the key of another provider, first without a network', async () => {
  await card('API key').click();
  await choose('Provider', 'OpenAI EU');
  await desktop.page.getByText('Best model').waitFor();
  internet().isOffline = true;
  await enter('API key', 'sk-openai');
  await desktop.page.getByRole('alert').waitFor();
  internet().isOffline = false;
  await enter('API key', 'sk-openai');
  await expectAnswer({ piAuthProvider: 'openai', modelSelectionMode: 'userDefined3Tier' });
  expect(internet().requests).toContainEqual({ address: 'eu.api.openai.com/v1/responses', secret: 'sk-openai' });
});

test('a deployment at Azure', async () => {
  await card('API key').click();
  await choose('Provider', 'Azure OpenAI');
  await field('Base URL').fill('https://team.openai.com/openai/v1');
  await field('Model').fill('our-deployment');
  await enter('API key', 'azure-key');
  await expectAnswer({ piAuthProvider: 'azure', defaultModel: 'pi/our-deployment' });
  expect(internet().requests.at(-1)?.address).toBe('team.openai.com/openai/v1/responses');
});

test('a custom endpoint', async () => {
  await card('API key').click();
  await choose('Provider', 'Custom');
  await field('Base URL').fill('https://api.openai.com/own/v1');
  await field('Model').fill('big, small');
  await enter('API key', 'sk-own');
  await expectAnswer({ providerType: 'pi_compat', models: ['big', 'small'] });
});

test('a local model', async () => {
  await card('Local model').click();
  await enter('Endpoint', desktop.model.url);
  await expectAnswer({ authType: 'none', defaultModel: 'qwen3-coder' });
});

test('a sign-in with a pasted code', async () => {
  serve('platform.claude.com/v1/oauth/token', TOKENS);
  await card('Claude').click();
  await enter('Authorization code', 'the-code');
  await expectAnswer({ slug: 'claude-max', authType: 'oauth' });
});

test('a sign-in whose consent page was closed can be begun again at once', async () => {
  serve('auth.openai.com/oauth/token', TOKENS);
  const consentPages = () =>
    internet()
      .openedPages()
      .filter((page) => page.startsWith('https://auth.openai.com'));
  await card('ChatGPT').click();
  await expect.poll(consentPages).toHaveLength(1);
  await button(desktop.page, 'Back').click();
  const isPortOpen = () => fetch('http://localhost:1455').then(Boolean, () => false);
  await expect.poll(isPortOpen).toBe(false);
  await card('ChatGPT').click();
  await expect.poll(consentPages).toHaveLength(2);
  const state = new URL(consentPages()[1]!).searchParams.get('state');
  await fetch(`http://localhost:1455/auth/callback?code=the-code&state=${state}`);
  await expectAnswer({ slug: 'chatgpt-plus' });
});

test.each([
  ['Grok', 'grok-x', 'auth.x.ai/oauth2/device/code', 'auth.x.ai/oauth2/token'],
  ['Kimi', 'kimi-code', 'auth.kimi.com/api/oauth/device_authorization', 'auth.kimi.com/api/oauth/token'],
  ['GitHub Copilot', 'github-copilot', 'github.com/login/device/code', 'github.com/login/oauth/access_token'],
])('the device code of %s', async (name, slug, codeAddress, tokenAddress) => {
  serve(codeAddress, { ...DEVICE, verification_uri: PAGE, verification_uri_complete: PAGE });
  serve('api.github.com/copilot_internal/v2/token', { token: 'copilot', expires_at: Date.now() / 1000 + 86_400 });
  serve('api.individual.githubcopilot.com/models', { data: [] });
  const status = slug === 'github-copilot' ? 200 : 400;
  internet().pages.set(tokenAddress, () => ({ status, body: { error: 'authorization_pending' } }));
  internet().isOffline = true;
  await card(name).click();
  await desktop.page.getByText('Cannot connect to the sign-in server').waitFor();
  internet().isOffline = false;
  await button(desktop.page, 'Retry').click();
  await desktop.page.getByText(DEVICE.user_code).waitFor();
  await desktop.page.getByRole('link', { name: PAGE }).waitFor();
  serve(tokenAddress, TOKENS);
  await expectAnswer({ slug });
});

test('"set up later" outlasts a reload, and the start page leads back to the cards', async () => {
  await button(desktop.page, 'Set up later').click();
  await composer(desktop.page).waitFor();
  await desktop.page.reload();
  await button(desktop.page, 'Connect a model').click();
  await card('Cursor').click();
  await expectAnswer({ providerType: 'cursor' });
});

test('the wizard leaves once a connection was made elsewhere', async () => {
  await desktop.page.evaluate(`desktopAPI.setupLlmConnection({ slug: 'anthropic-api', credential: 'sk-ant-api03-x' })`);
  await button(desktop.page, 'Velto menu').waitFor();
});
