import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { ofType, readEvents } from '../claude/claude-fixture.ts';
import type { PiAgent } from './pi-agent.ts';
import { startPiFixture, type PiFixture } from './pi-fixture.ts';
import { BEAT_MS, MAX_SILENT_BEATS } from './process/watchdog.ts';

let pi: PiFixture;

beforeAll(async () => {
  pi = await startPiFixture();
});
afterAll(() => pi.dispose());

const say = (text: string, to: PiAgent) => readEvents(to.chat(text));
const told = () => JSON.stringify(pi.fake.requests.at(-1)?.body.messages);

test('a server that dies is one error, and the next goes on with the conversation; a branch ends at its anchor', async () => {
  const parent = pi.createAgent({ id: 'pi-parent', permissionMode: 'allow-all' });
  const anchor = ofType(await say('Remember the walrus', parent), 'text_complete')[0]?.sdkMessageUuid;
  pi.fake.script({ tools: [{ name: 'bash', input: { command: 'kill -9 $PPID' } }] });
  expect(ofType(await say('Forget the otter', parent), 'error')).toMatchObject([
    { type: 'error', message: 'Pi subprocess exited unexpectedly (signal SIGKILL)' },
  ]);
  await say('Still there?', parent);
  expect(told()).toContain('walrus');

  const branch = pi.createAgent({
    id: 'pi-branch',
    branchFromMessageId: 'message',
    branchFromSessionPath: join(pi.root, 'sessions/pi-parent'),
    branchFromSdkSessionId: pi.conversationOf('pi-parent'),
    branchFromSdkTurnId: anchor,
  });
  await branch.ensureBranchReady();
  await say('Go another way', branch);
  expect(told()).toContain('walrus');
  expect(told()).not.toContain('otter');
});

test('a server that freezes is one error, or is replaced unnoticed after a stop', async () => {
  const frozen = pi.createAgent({ id: 'pi-frozen', permissionMode: 'allow-all' });
  async function freeze(marker: string) {
    pi.fake.script({ tools: [{ name: 'bash', input: { command: `kill -STOP $PPID; touch ${marker}` } }] });
    const turn = say('Remember the ice', frozen);
    await vi.waitUntil(() => existsSync(join(pi.root, marker)));
    return { turn };
  }
  await say('Hello', frozen);
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const { turn } = await freeze('first');
  // Lines that were still on their way count as signs of life.
  const beats = setTimeout(() => {
    vi.advanceTimersByTime(BEAT_MS * (MAX_SILENT_BEATS + 1));
    beats.refresh();
  });
  const events = await turn.finally(() => clearTimeout(beats));
  vi.useRealTimers();
  expect(ofType(events, 'error')).toMatchObject([{ type: 'error', message: 'Pi subprocess stopped responding' }]);

  await freeze('second');
  frozen.forceAbort();
  expect(ofType(await say('Still there?', frozen), 'text_complete')).toMatchObject([
    { text: 'Hello from the fake model.' },
  ]);
  expect(told()).toContain('Remember the ice');
});

test.each(['gone', 'empty'])('a lost conversation is told from the history: %s', async (state) => {
  const folder = join(pi.root, 'sessions/pi-lost/pi');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, '1_empty.jsonl'), '');
  const getRecoveryMessages = () => [{ type: 'user' as const, content: 'The password is heron' }];
  await say('Hello', pi.createAgent({ id: 'pi-lost', sdkSessionId: state }, { getRecoveryMessages }));
  expect(told()).toContain('heron');
});

test('a server that prints nonsense and exits ends the turn', async () => {
  const piServer = join(pi.root, 'broken.js');
  writeFileSync(piServer, 'console.log("nonsense\\nnull"); process.exit(3)');
  expect(await say('Hello', pi.createAgent({ id: 'pi-broken' }, { runtime: { paths: { piServer } } }))).toMatchObject([
    { type: 'error', message: 'Pi subprocess exited unexpectedly (code 3)' },
    { type: 'complete' },
  ]);
});
