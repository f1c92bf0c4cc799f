import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startOAuthMcpServer } from '@velto/test-kit/web/oauth-mcp-server';
import { afterAll, expect, test } from 'vitest';
import type { ClientApi } from '../src/transport/client-api.ts';
import {
  answerPermission,
  button,
  fakeOpeners,
  openedIn,
  said,
  send,
  setUpDesktop,
  turnEnded,
} from './support/index.ts';

type Bridged = typeof globalThis & { desktopAPI: ClientApi };

// One chat with an issue tracker; each step goes on where the one before it ended.
const tracker = await startOAuthMcpServer();
const desktop = setUpDesktop({ protocol: 'openai', prepare: fakeOpeners });
afterAll(() => tracker.close());

const call = (name: string, input = {}) => ({ tools: [{ name: `mcp__${name}`, input }] });
const lastRequest = () => desktop.model.requests.findLast(({ body }) => body.tools)!.body;
const lastTold = () => JSON.stringify((lastRequest().messages as unknown[]).at(-1));

async function answered(text: string): Promise<void> {
  await said(desktop.page, text).waitFor();
  await turnEnded(desktop.page);
}

async function trackerFolder(): Promise<string> {
  const [workspace] = await desktop.page.evaluate(() => (globalThis as Bridged).desktopAPI.getWorkspaces());
  return join(workspace!.rootPath, 'sources/tracker');
}

async function addTracker(): Promise<void> {
  const folder = await trackerFolder();
  const mcp = { transport: 'http', url: tracker.url, authType: 'oauth' };
  const config = { id: 'tracker', slug: 'tracker', name: 'Tracker', provider: 'tracker', enabled: true, type: 'mcp' };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ ...config, mcp }));
}

test('a chat asks for a sign-in, and its card outlives a restart', async () => {
  desktop.answer(call('session__source_oauth_trigger', { sourceSlug: 'tracker' }));
  await desktop.page.getByRole('main').waitFor();
  await addTracker();
  await send(desktop.page, 'Connect our tracker');
  await answerPermission(desktop.page, 'Allow');
  await button(desktop.page, 'Sign in with OAuth').waitFor();
  await desktop.restart();
  await button(desktop.page, 'Sign in with OAuth').waitFor();
});

test('the user signs in in the browser, and the agent reads the tracker', async () => {
  desktop.answer(call('tracker__list_issues'), { text: 'There is one issue.' });
  await button(desktop.page, 'Sign in with OAuth').click();
  const pages = () => openedIn(desktop.home).match(/http\S+/g) ?? [];
  await expect.poll(pages).toHaveLength(1);
  // The page was closed by mistake.
  await button(desktop.page, 'Open the page again').click();
  await expect.poll(pages).toHaveLength(2);
  await fetch(await tracker.consent(pages()[1]!));
  await answerPermission(desktop.page, 'Allow');
  await answered('There is one issue.');
  await said(desktop.page, 'Tracker Connected').waitFor();
  expect(lastTold()).toContain('The start is slow');
});

test.each([
  ['Deny', []],
  ['Allow', ['Herons']],
] as const)('a tool that writes asks first, showing what it would send: %s', async (answer, added) => {
  desktop.answer(call('tracker__create_issue', { title: 'Herons' }), { text: `You said: ${answer}.` });
  await send(desktop.page, 'File it in the tracker');
  await desktop.page.getByRole('region', { name: 'Permission required' }).getByText('Herons').waitFor();
  await answerPermission(desktop.page, answer);
  await answered(`You said: ${answer}.`);
  expect(tracker.issues.slice(1)).toEqual(added);
});

test('after a restart it still works', async () => {
  await desktop.restart();
  await said(desktop.page, 'You said: Allow.').waitFor();
  desktop.answer(call('tracker__list_issues'), { text: 'Now there are two.' });
  await send(desktop.page, 'Read the tracker again');
  await answerPermission(desktop.page, 'Allow');
  await answered('Now there are two.');
  expect(lastTold()).toContain('Herons');
  expect(tracker.grants).toEqual(['authorization_code']);
});

test('after a sign-out the agent is told so, and gets nothing more', async () => {
  await desktop.page.evaluate(() => (globalThis as Bridged).desktopAPI.signOutOfSource({ sourceSlug: 'tracker' }));
  desktop.answer(call('tracker__list_issues'));
  await desktop.chat('And once more', 'Please sign in again.');
  expect(JSON.stringify(lastRequest().messages).split('<sources>').at(-1)).toContain('tracker (needs auth)');
  expect(lastTold()).toContain('Ask for a sign-in with source_oauth_trigger');
});

test('the list says what is wrong with a damaged source, until it is mended', async () => {
  await desktop.page.getByText('Connectors', { exact: true }).click();
  await desktop.page.locator('[data-list-role="sources"]').getByText('Tracker').waitFor();
  writeFileSync(join(await trackerFolder(), 'config.json'), '{ "name": ');
  const problem = desktop.page.getByRole('alert').getByText('sources/tracker/config.json');
  await problem.waitFor();
  await addTracker();
  await problem.waitFor({ state: 'detached' });
});
