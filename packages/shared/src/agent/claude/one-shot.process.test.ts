/*
 * Checks questions that are asked outside a conversation. The first part feeds handmade messages
 * to the reader of a query, without any process, and settles what is kept when a stream stops
 * early or breaks. The second sends whole questions through the real executable and looks at both
 * the answer and the request that the fake server received.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, onTestFinished } from 'vitest';
import type { ClaudeAgent } from './claude-agent.ts';
import { startClaudeFixture, type ClaudeFixture } from './claude-fixture.ts';
import { consumeLlmQueryMessages } from './one-shot.ts';
import type { SDKMessage } from './sdk-types.ts';

/**
 * Holds just a few fields of a real message, hence the cast through unknown.
 */
const said = (text: string, error?: string) =>
  ({
    type: 'assistant',
    message: { content: [{ type: 'text', text }] },
    ...(error ? { error } : {}),
  }) as unknown as SDKMessage;
const result = (fields: Record<string, unknown>) => ({ type: 'result', ...fields }) as unknown as SDKMessage;

/**
 * An Error in the list is thrown when its turn comes, so a stream can break after it has already
 * given some messages.
 */
async function* messages(list: (SDKMessage | Error)[]) {
  for (const message of list) {
    if (message instanceof Error) throw message;
    yield message;
  }
}

describe('reading a query', () => {
  // The texts are joined with nothing between them and lose their outer spaces: " a" and "b " give
  // "ab". Structured output takes the place of the text, and an early stop adds a warning to what
  // had arrived.
  it.each<[string, (SDKMessage | Error)[], Awaited<ReturnType<typeof consumeLlmQueryMessages>>]>([
    ['joins its texts', [said(' a'), said('b '), result({ subtype: 'success' })], { text: 'ab' }],
    [
      'prefers structured output',
      [said('text'), result({ subtype: 'success', structured_output: { a: 1 } })],
      { text: '{\n  "a": 1\n}' },
    ],
    [
      'says why it is only a part',
      [said('half'), result({ subtype: 'error_max_turns', errors: ['x'] })],
      { text: 'half', warning: 'Model stopped at max turns: x' },
    ],
    [
      'keeps what came before a failure',
      [said('half'), new Error('gone')],
      { text: 'half', warning: 'Model stopped early: gone' },
    ],
  ])('%s', async (_name, list, expected) => {
    expect(await consumeLlmQueryMessages(messages(list))).toEqual(expected);
  });

  // The counterpart of the last row: without any text before it, the failure is thrown and not
  // turned into a warning.
  it('fails when there is nothing to give', async () => {
    await expect(consumeLlmQueryMessages(messages([new Error('gone')]))).rejects.toThrow('gone');
  });
});

describe('single questions', () => {
  let claude: ClaudeFixture;
  let agent: ClaudeAgent;
  beforeAll(async () => {
    claude = await startClaudeFixture();
    agent = claude.createAgent();
  });
  afterAll(() => claude.dispose());

  it('ask the fast model without any tool, and tell it nothing of where the application was started', async () => {
    claude.fake.script({ text: '  A title  ' });
    expect(await agent.runMiniCompletion('Name this')).toBe('A title');
    expect(claude.fake.requests.at(-1)?.body).toMatchObject({ model: 'claude-haiku-4-5' });
    expect(claude.fake.requests.at(-1)?.body.tools ?? []).toEqual([]);
    // The path is escaped as it would be inside the body's JSON, then stripped of its quotes. A
    // Windows path has its backslashes doubled there, so a search for the plain path would miss
    // it.
    expect(JSON.stringify(claude.fake.requests.at(-1)?.body)).not.toContain(JSON.stringify(process.cwd()).slice(1, -1));
  });

  it('fail with the reason of the API instead of answering with it', async () => {
    claude.fake.script({ status: 401, errorMessage: 'invalid x-api-key' });
    await expect(agent.queryLlm({ prompt: 'Hello' })).rejects.toThrow('Invalid API key');
  });

  it("take no sign-in of the user's own command line when their connection has lost its own", async () => {
    const file = join(homedir(), '.claude', '.credentials.json');
    // The expiry lies 1e8 ms ahead, about 28 hours, so the sign-in cannot be passed over as
    // expired.
    const claudeAiOauth = { accessToken: 'other-account', expiresAt: Date.now() + 1e8, scopes: ['user:inference'] };
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify({ claudeAiOauth }));
    // Removes the file even when the test fails, since the later tests use the same home.
    onTestFinished(() => rmSync(file));
    // A named connection makes the fixture leave out both its key and its address, so the address
    // must be given here.
    const envOverrides = { ANTHROPIC_BASE_URL: claude.fake.url };
    const signedOut = claude.createAgent({ connectionSlug: 'signed-out', envOverrides }, { id: 'signed-out' });
    // Whether the question succeeds is of no concern, only which authorization was sent.
    await Promise.allSettled([signedOut.queryLlm({ prompt: 'Hello' })]);
    expect(claude.fake.requests.map(({ headers }) => headers.authorization)).not.toContain('Bearer other-account');
  });

  it.each(['claude-haiku-4-5', 'claude-opus-4-8'])('leave a short answer all its tokens: %s', async (model) => {
    claude.fake.script({ text: 'Yes' });
    expect(await agent.queryLlm({ prompt: 'Is it?', model, maxTokens: 16 })).toEqual({ text: 'Yes' });
    const { max_tokens, thinking } = claude.fake.requests.at(-1)!.body;
    // A request that does not mention thinking counts as one with it disabled. Thinking draws on
    // max_tokens too, and could use up all 16 before the answer begins.
    expect([max_tokens, (thinking as { type?: string } | undefined)?.type ?? 'disabled']).toEqual([16, 'disabled']);
  });

  it('give an answer in the form that was asked for', async () => {
    const outputSchema = { type: 'object', properties: { city: { type: 'string' } }, required: ['city'] };
    // The model gives its structured answer as the input of a tool call. That input becomes the
    // text, and the closing "done" does not.
    claude.fake.script({ tools: [{ name: 'StructuredOutput', input: { city: 'Oslo' } }] }, { text: 'done' });
    const answer = await agent.queryLlm({ prompt: 'Which city?', outputSchema, maxTokens: 500 });
    expect(JSON.parse(answer.text)).toEqual({ city: 'Oslo' });
    expect(claude.fake.requests.at(-1)?.body.max_tokens).toBe(500);
  });
});
