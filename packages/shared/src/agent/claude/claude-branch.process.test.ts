/*
 * Tests a session that branches off from another one, with a scripted fake as the model. The setup
 * runs a parent through two turns and keeps its SDK session id and the id of its first answer, and
 * the tests fork from there. One checks that the branch sees only what came before that point, the
 * others that a fork which can't be made is replaced by a summary.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { lastConversation, ofType, runTurn, startClaudeFixture, type ClaudeFixture } from './claude-fixture.ts';

let claude: ClaudeFixture;
let parentId = '';
let branchPoint = '';

beforeAll(async () => {
  claude = await startClaudeFixture();
  // The id is known only through this callback, and the forks below need it after the parent is
  // gone.
  const parent = claude.createAgent({ onSdkSessionIdUpdate: (id) => void (parentId = id) }, { id: 'parent' });
  claude.fake.script({ text: 'Blue.' }, { text: 'Red.' });
  const first = await runTurn(parent, 'Name a colour');
  // Points at the first answer, so the second turn lies beyond the branch point and must not show
  // up in a branch.
  branchPoint = ofType(first, 'text_complete')[0]?.sdkMessageUuid ?? '';
  await runTurn(parent, 'Another one');
  parent.destroy();
});
afterAll(() => claude.dispose());

/**
 * The default is read at each call, by which time the setup has filled it in.
 */
const fork = (cwd: string, turnId = branchPoint) => ({
  branchFromSdkSessionId: parentId,
  branchFromSdkCwd: cwd,
  branchFromSdkTurnId: turnId,
});

it("continues the parent's conversation up to the branch point, in one of its own", async () => {
  const onSdkSessionIdUpdate = vi.fn();
  const branch = claude.createAgent({ onSdkSessionIdUpdate }, { id: 'branch', ...fork(claude.root) });
  await runTurn(branch, 'And the sky?');
  await runTurn(branch, 'And the sea?');
  // "Another one" is missing, as it came after the branch point.
  expect(lastConversation(claude.fake).filter((line) => line.startsWith('user'))).toEqual([
    'user: Name a colour',
    'user: And the sky?',
    'user: And the sea?',
  ]);
  // Two turns report one new id, which shows that the second goes on in the branch and doesn't
  // fork again.
  expect(onSdkSessionIdUpdate).toHaveBeenCalledOnce();
  expect(onSdkSessionIdUpdate).not.toHaveBeenCalledWith(parentId);
});

// An undefined entry means the working value: the fixture's folder or the real branch point. The
// folder is filled in inside the test, because the fixture doesn't exist yet when this table is
// built.
it.each([
  [
    "the parent's folder is not on this machine",
    '/nowhere/at-all',
    undefined,
    'Branch source unavailable on this machine',
  ],
  ['the SDK does not know the branch point', undefined, 'not-a-message', 'Branch fork failed'],
])('tells the model a summary when %s', async (_name, cwd, turnId, notice) => {
  const onBranchForkInvalidated = vi.fn();
  const getBranchFallbackMessages = () => [{ type: 'user' as const, content: 'Name a colour' }];
  const branch = claude.createAgent(
    { onBranchForkInvalidated, getBranchFallbackMessages },
    { id: `stale-${turnId}`, ...fork(cwd ?? claude.root, turnId) },
  );
  // Answers the request for a summary apart from the turn, so that "SUMMARY" can be traced into
  // the prompt.
  claude.fake.respond((request) =>
    JSON.stringify(request.body.messages).includes('Summarize this conversation')
      ? { text: 'SUMMARY' }
      : { text: 'Fine.' },
  );
  const events = await runTurn(branch, 'And the sky?');
  expect(ofType(events, 'info').map(({ message }) => message)).toEqual([
    `${notice}, restoring context from history...`,
  ]);
  expect(ofType(events, 'text_complete').map(({ text }) => text)).toEqual(['Fine.']);
  expect(onBranchForkInvalidated).toHaveBeenCalledOnce();
  // The summary must stand ahead of the user's words in the final request.
  expect(JSON.stringify(claude.fake.requests.at(-1)?.body.messages)).toMatch(/SUMMARY.*And the sky\?/);
});
