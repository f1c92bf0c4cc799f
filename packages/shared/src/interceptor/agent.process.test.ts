/*
 * Runs the agent fixture once in a child process, with the preload script loaded ahead of it,
 * against two fake model servers. The tests then compare what came out on each side: the tool's
 * arguments, the requests the servers received, and what was stored on disk. They share that
 * single run, so a failure in the setup fails them all.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import type { FakeModelServer } from '@velto/test-kit/models/fake-model-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { storedTexts } from '@velto/test-kit/stored-texts';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { getLastApiError, toolMetadataStore } from '../interceptor-common.ts';

const KEY = 'key-7f3e91c2d8b64a50';
/**
 * The position in this list also picks the server and the number in the call id: 0 is Anthropic, 1
 * is OpenAI.
 */
const APIS = ['anthropic-messages', 'openai-completions'];
const INPUT = { _displayName: 'Read Notes', _intent: 'Learn what it says', path: '/notes' };

let home: TestHome;
let sessionDir: string;
let servers: FakeModelServer[];
let output: string;

beforeAll(async () => {
  home = makeTestHome();
  sessionDir = join(home.path, 'session');
  mkdirSync(sessionDir);
  writeFileSync(join(home.configDir, 'config.json'), JSON.stringify({ extendedPromptCache: true }));
  servers = [await startFakeAnthropic(), await startFakeOpenAi()];
  for (const [index, server] of servers.entries()) {
    const call = { name: 'mcp__files__read', input: INPUT, id: `process-call-${index}` };
    // Answers are used up in order: the tool call and `Done` serve the first prompt, the 401
    // serves the second.
    server.script({ tools: [call] }, { text: 'Done' }, { status: 401, errorMessage: `Wrong key: ${KEY}` });
  }
  const args = ['--require', join(import.meta.dirname, 'preload.js')];
  const env = {
    ...home.env,
    AGENT_KEY: KEY,
    AGENT_MODELS: JSON.stringify(APIS.map((api, index) => ({ api, baseUrl: servers[index]!.url }))),
    VELTO_SESSION_DIR: sessionDir,
    VELTO_DEBUG: '1',
  };
  // Node takes options only ahead of the script's path; `--require` after it would be handed to
  // the script instead.
  args.push(join(import.meta.dirname, 'agent-process-fixture.ts'));
  output = (await promisify(execFile)(process.execPath, args, { cwd: home.path, env })).stdout;
});

afterAll(async () => {
  await Promise.all(servers.map((server) => server.close()));
  home.dispose();
});

it("gives the agent's tools their own arguments only", () => {
  expect(JSON.parse(output)).toMatchObject({ toolInputs: [{ path: '/notes' }, { path: '/notes' }] });
});

it.each(APIS)('%s: the model is asked for both fields, and sees what it said', (api) => {
  const [first, second] = servers[APIS.indexOf(api)]!.requests;
  // New names are appended to those already required, so `path` stays first.
  expect(JSON.stringify(first!.body.tools)).toContain('"required":["path","_displayName","_intent"]');
  const said = JSON.stringify(INPUT);
  const history = JSON.stringify(second!.body.messages);
  // Anthropic carries a call's input as an object, OpenAI as a string of JSON, whose quotes are
  // therefore escaped once more. The comparison is textual, so the order of the members in `INPUT`
  // counts too.
  expect(history).toContain(api === 'anthropic-messages' ? said : JSON.stringify(said));
});

it('tells the host about calls and the last error', () => {
  const metadata = { displayName: 'Read Notes', intent: 'Learn what it says' };
  expect(toolMetadataStore.get('process-call-0', sessionDir)).toEqual(metadata);
  expect(toolMetadataStore.get('process-call-1', sessionDir)).toEqual(metadata);
  expect(getLastApiError(sessionDir)).toMatchObject({ status: 401, message: 'Wrong key: [REDACTED]' });
  // Reading the error also removes it, so a second read finds nothing.
  expect(getLastApiError(sessionDir)).toBeUndefined();
});

it("writes the agent's key nowhere", () => {
  const texts = storedTexts(home.path);
  // Shows first that the search reaches the place where the message was stored; without this, the
  // empty result below could come from having looked at nothing.
  expect(texts.join('\n')).toContain('Wrong key: [REDACTED]');
  expect([output, ...texts].filter((text) => text.includes(KEY))).toEqual([]);
});
