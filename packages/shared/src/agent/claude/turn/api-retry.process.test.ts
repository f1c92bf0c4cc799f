/*
 * Runs whole turns of an agent against a scripted API that answers with an error status or a text,
 * and checks which events come out. The tests share one fixture, so each sets the API's answers
 * before it asks.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { ofType, runTurn, startClaudeFixture, type ClaudeFixture } from '../claude-fixture.ts';

let claude: ClaudeFixture;
beforeAll(async () => void (claude = await startClaudeFixture()));
afterAll(() => claude.dispose());

/**
 * With ten retries allowed, a refused key would be tried again and again if the agent didn't stop
 * at the first notice.
 */
const retryingAgent = (id: string) => claude.createAgent({ envOverrides: { CLAUDE_CODE_MAX_RETRIES: '10' } }, { id });

it('says why it tries again, and then answers', async () => {
  claude.fake.script({ status: 529 }, { text: 'At last' });
  const events = await runTurn(retryingAgent('busy'), 'Hello');
  expect(ofType(events, 'status')).toMatchObject([{ message: expect.stringContaining('overloaded'), isRetry: true }]);
  expect(ofType(events, 'text_complete')).toMatchObject([{ text: 'At last' }]);
});

it('tells of a refused key at once, and goes on when it works again', async () => {
  const agent = retryingAgent('refused');
  claude.fake.respond(() => ({ status: 401 }));
  // Both turns use the same agent, to show that a refusal doesn't spoil the later ones.
  expect(ofType(await runTurn(agent, 'Hello'), 'typed_error')).toMatchObject([{ error: { code: 'invalid_api_key' } }]);
  claude.fake.respond(() => ({ text: 'Welcome' }));
  expect(ofType(await runTurn(agent, 'Again'), 'text_complete')).toMatchObject([{ text: 'Welcome' }]);
});

it('gives up a single question at the first refusal of its key', async () => {
  claude.fake.respond(() => ({ status: 401 }));
  await expect(retryingAgent('title').queryLlm({ prompt: 'Name this' })).rejects.toThrow('was refused');
});
