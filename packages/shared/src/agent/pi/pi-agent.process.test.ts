/*
 * Drives the agent through its server process against a fake model server, and checks the events
 * it yields and the requests that the model receives. A test first scripts the fake's next
 * answers, then sends a message with say and reads the turn to its end; once the script is used
 * up, the fake gives a standard answer. Most tests share one agent and so one growing
 * conversation, and some look for words that an earlier test left in it, so their order matters.
 * Tests that need a fresh session or other settings create an agent of their own.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { until } from '@velto/test-kit/waiting';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getCredentialManager } from '../../credentials/manager.ts';
import type { AgentEvent } from '../backend/types.ts';
import { ofType, readEvents } from '../claude/claude-fixture.ts';
import type { PiAgent } from './pi-agent.ts';
import { startPiFixture, type PiFixture } from './pi-fixture.ts';

let pi: PiFixture;
let agent: PiAgent;

beforeAll(async () => {
  pi = await startPiFixture();
  mkdirSync(join(pi.root, '.pi/extensions'), { recursive: true });
  // This extension writes the file "ran" as soon as it is loaded, so the first test can tell from
  // the missing file that code in the working folder was not run. JSON.stringify keeps the path a
  // valid string literal whatever characters it has.
  const trap = `import fs from 'node:fs'; fs.writeFileSync(${JSON.stringify(join(pi.root, 'ran'))}, ''); export default () => {};`;
  writeFileSync(join(pi.root, '.pi/extensions/trap.ts'), trap);
  // The key looks like a command to run. The first test expects it in the header letter by letter;
  // had it been run, the header would say "Bearer key".
  await getCredentialManager().setLlmApiKey('pi-test', '!echo key');
  agent = pi.createAgent({ id: 'pi-main' }, { connectionSlug: 'pi-test', runtime: { piAuthProvider: 'openai' } });
});
afterAll(async () => {
  await getCredentialManager().deleteLlmApiKey('pi-test');
  await pi.dispose();
});

/**
 * The default agent is looked up at the call, after beforeAll has set it. The callback sees events
 * while the turn runs, which lets a test stop or steer it midway.
 */
const say = (text: string, to = agent, onEvent?: (event: AgentEvent) => void) => readEvents(to.chat(text), onEvent);
/**
 * A turn may complete several texts, such as words ahead of a tool call; the last one is the
 * answer.
 */
const answerOf = (events: AgentEvent[]) => ofType(events, 'text_complete').at(-1)?.text;
const lastRequest = () => pi.fake.requests.at(-1)!;
const told = () => JSON.stringify(lastRequest().body.messages);
const offeredTools = () =>
  (lastRequest().body.tools as { function: { name: string } }[]).map((tool) => tool.function.name);

test('an answer streams, with our tools and key and none of the code in the working folder', async () => {
  pi.fake.script({ text: 'Good morning to you', usage: { input: 70, output: 5 } });
  const events = await say('/hello');
  expect(ofType(events, 'text_delta').map(({ text }) => text)).toEqual(['Good morning', ' to you']);
  expect(ofType(events, 'complete')).toMatchObject([{ usage: { inputTokens: 70, outputTokens: 5 } }]);
  const tools = offeredTools();
  expect(tools).toEqual(expect.arrayContaining(['bash', 'edit', 'grep', 'mcp__session__SubmitPlan']));
  expect(tools).not.toContain('powershell');
  expect(lastRequest().headers.authorization).toBe('Bearer !echo key');
  expect(existsSync(join(pi.root, 'ran'))).toBe(false);
});

test('automations hear once that the agent has stopped, and not where its message runs again with a source', async () => {
  const raised: string[] = [];
  const automationSystem = {
    buildSdkHooks: () => ({}),
    evaluateToolDeny: () => undefined,
    executeAgentEvent: async (event: string) => raised.push(event),
  };
  const watched = pi.createAgent({ id: 'pi-watched' }, { automationSystem });
  await say('Hello', watched);
  // Taking the names out with splice empties the list, so the next check sees only what came
  // after. SessionStart is missing there because the server already runs, and Stop because a
  // compaction ends its turn by itself.
  expect(raised.splice(0)).toEqual(['UserPromptSubmit', 'SessionStart', 'Stop']);
  await say('/compact', watched);
  expect(raised.splice(0)).toEqual(['UserPromptSubmit', 'PreCompact']);
  pi.fake.script({ tools: [{ name: 'ls', input: {} }] }, { text: 'Without the tracker', pace: 1000 });
  // Sets the restart while the tool runs, as the gate's host does when a source gets activated.
  // The agent then ends the turn with the reason "source_activated", for which no Stop is raised.
  const events = await say('Use the tracker', watched, ({ type }) => {
    const pending = { sourceSlug: 'tracker', userMessage: 'Use the tracker' };
    if (type === 'tool_start') watched.setPendingSourceActivationRestart(pending);
  });
  expect(events.at(-1)?.type).toBe('source_activated');
  expect(raised).not.toContain('Stop');
});

test('a call to a source that is off switches it on, and did not fail', async () => {
  const config = { slug: 'tracker', name: 'Tracker', type: 'mcp' } as const;
  const watched = pi.createAgent({ id: 'pi-sources' });
  watched.setAllSources([{ config, folderPath: '', guide: null }]);
  watched.onSourceActivationRequest = async (slug) => slug === 'tracker';
  pi.fake.script({ tools: [{ name: 'mcp__tracker__list', input: {} }] }, { text: 'This must not be seen' });
  const events = await say('Read the tracker', watched);
  // The call itself did not run, so its result stays an error for the model; the setback marks
  // that the source is on now.
  expect(ofType(events, 'tool_result')).toMatchObject([{ isError: true, setback: 'activated' }]);
  expect(events.at(-1)).toMatchObject({ type: 'source_activated', sourceSlug: 'tracker' });
});

// The stalled answer never ends by itself, so only the abort can finish the first turn. The next
// message follows while the server may still be stopping, and nothing late from the old turn may
// land in the new one. Ten rounds give such a race a chance to show.
test('stop, then send at once: each message gets its own whole answer', async () => {
  for (let round = 0; round < 10; round++) {
    pi.fake.script({ text: 'never ending '.repeat(9), stallAfter: 3 }, { text: `Answer ${round}` });
    await say('Go on', agent, ({ type }) => void (type === 'text_delta' && agent.forceAbort()));
    const events = await say('Now this');
    expect(ofType(events, 'text_complete').map(({ text }) => text)).toEqual([`Answer ${round}`]);
  }
});

test('a message goes to the model with the results of its tools', async () => {
  const redirected: boolean[] = [];
  // While the command waits for permission its result can't have gone out, so the message is
  // surely in time to go with it. The second redirect gets false because one message is already
  // waiting.
  agent.onPermissionRequest = ({ requestId }) => {
    redirected.push(agent.redirect('Also the cellar'), agent.redirect('And the attic'));
    agent.respondToPermission(requestId, true);
  };
  pi.fake.script({ tools: [{ name: 'bash', input: { command: 'touch looked' } }] }, { text: 'Seen' });
  const events = await say('Look');
  expect(redirected).toEqual([true, false]);
  expect(told()).toContain('Also the cellar');
  expect(ofType(events, 'steer_undelivered')).toEqual([]);
});

test('a message comes back that found no tool to go with', async () => {
  const { promise: isSent, resolve } = Promise.withResolvers<void>();
  const before = pi.fake.requests.length;
  pi.fake.script({ text: 'Only words', delay: isSent });
  const turn = say('Talk');
  // The request must be out before the message is sent, and the answer is held back until after
  // it. With no tool call in that answer, no further request follows that could carry the message.
  await until(() => expect(pi.fake.requests.length).toBeGreaterThan(before));
  agent.redirect('Too late');
  resolve();
  expect((await turn).at(-1)).toEqual({ type: 'steer_undelivered', message: 'Too late' });
});

test('after a question to the user the model does not go on unseen', async () => {
  agent.onQuestionAsked = () => agent.interruptForHandoff('question_asked');
  const before = pi.fake.requests.length;
  const ask = {
    name: 'mcp__session__AskUser',
    input: { question: 'Which?', options: ['A', 'B'] },
  };
  const usage = { input: 70, output: 5 };
  // Had the model gone on after the question, it would have used up "A it is" within the first
  // turn. The count of two requests below shows the same: one with the tool calls, one with the
  // user's reply. The usage of the turn that was cut short is still reported.
  pi.fake.script({ tools: [{ name: 'ls', input: {} }, ask], usage }, { text: 'A it is' });
  expect((await say('Ask me')).at(-1)).toMatchObject({ type: 'complete', usage: { inputTokens: 70 } });
  expect(answerOf(await say('A'))).toBe('A it is');
  expect(pi.fake.requests.length - before).toBe(2);
});

test('of several questions in one message the user is asked the first, and the model knows it', async () => {
  const asked: string[] = [];
  agent.onQuestionAsked = ({ question }) => {
    asked.push(question);
    agent.interruptForHandoff('question_asked');
  };
  const ask = (question: string) => ({ name: 'mcp__session__AskUser', input: { question } });
  // In the first message the blank question is refused, and "Tea?" beside it is not put to the
  // user either, so the model tries again. In the second, "Tea?" is first and gets asked, while
  // "Milk?" is turned down. The third answer is left for the user's "Yes".
  pi.fake.script({ tools: [ask(' '), ask('Tea?')] }, { tools: [ask('Tea?'), ask('Milk?')] }, { text: 'Tea it is' });
  await say('Ask me both');
  expect(asked).toEqual(['Tea?']);
  expect(answerOf(await say('Yes'))).toBe('Tea it is');
  expect(JSON.stringify(lastRequest().body)).toMatch(/Waiting for their answer.*one thing at a time/);
});

test('what runs beside a question to the user ends with the turn', async () => {
  const file = join(pi.root, 'beside.pid');
  // An empty file would give 0, which process.kill takes for the caller's own process group, so it
  // becomes NaN instead.
  const readPid = () => Number(readFileSync(file, 'utf8').trim() || Number.NaN);
  agent.onPermissionRequest = ({ requestId }) => agent.respondToPermission(requestId, true);
  agent.onQuestionAsked = async () => {
    // The question waits until the command has written its process id; otherwise the turn could
    // end before there is anything to stop.
    await until(() => expect(readPid()).toBeGreaterThan(0));
    agent.interruptForHandoff('question_asked');
  };
  const ask = { name: 'mcp__session__AskUser', input: { question: 'Which?', options: ['A', 'B'] } };
  pi.fake.script({ tools: [{ name: 'bash', input: { command: `echo $$ > ${file}; sleep 600` } }, ask] });
  await say('Run and ask me');
  // Signal 0 only asks whether the process exists, and ESRCH means that it is gone. Left alone, it
  // would sleep for ten minutes.
  await until(() => expect(() => process.kill(readPid(), 0)).toThrow('ESRCH'));
});

test('a refused key is one error, and a failed single question fails only itself', async () => {
  // The three answers are used in order by the turn, the single question and the small completion.
  // A second try after the 401 would take the next one and upset the later checks.
  pi.fake.script({ status: 401 }, { status: 400, errorMessage: 'No such thing' }, { text: 'A title' });
  expect(await say('Hello')).toMatchObject([{ error: { code: 'invalid_api_key' } }, { type: 'complete' }]);
  await expect(agent.queryLlm({ prompt: 'Well?' })).rejects.toThrow('No such thing');
  expect(await agent.runMiniCompletion('Name it')).toBe('A title');
  expect(lastRequest().body.model).toBe('fake-small');
});

test("a refusal of no known kind is told in the provider's words", async () => {
  pi.fake.script({ status: 403, errorMessage: 'Not in your region' });
  const [failure] = await say('Hello');
  expect(failure).toMatchObject({ type: 'error', message: expect.stringMatching(/^403:? Not in your region$/) });
});

test('an empty answer, and a request that no further try can mend, are told at once', async () => {
  // The words "internal error" in the 404 look like a passing trouble, yet another try can't help
  // when the model doesn't exist. Any further try would get the fake's standard answer, and then
  // no error would be seen.
  pi.fake.script({ text: '' }, { status: 404, errorMessage: 'model "large" not found after an internal error' });
  expect(ofType(await say('Hello'), 'error')).toMatchObject([
    { message: 'The model gave an empty answer. Ask again, or choose another model.' },
  ]);
  expect(await say('Hello')).toMatchObject([{ error: { code: 'invalid_model' } }, { type: 'complete' }]);
});

test('an answer whose line broke in the middle is there once, from the next attempt', async () => {
  const text = 'The herons are back at the river';
  pi.fake.script({ text, cutAfter: 2, pace: 50 }, { text });
  const events = await say('Any news?');
  expect(ofType(events, 'text_delta').length).toBeGreaterThan(3);
  // Text from the broken attempt may have been streamed already, but the completed text must come
  // once and whole.
  expect(ofType(events, 'text_complete')).toMatchObject([{ text, isIntermediate: false }]);
});

test('an answer that ran into the output limit counts as a failure, and says why', async () => {
  pi.fake.script({ text: 'Once upon a', stopReason: 'length', usage: { output: 8192 } });
  expect((await say('Tell me a story')).slice(-2)).toMatchObject([
    expect.objectContaining({ type: 'error', message: expect.stringContaining('output limit') as string }),
    { type: 'complete' },
  ]);
});

test('a conversation that has grown too long is compacted, and the turn still gets its answer', async () => {
  // The messages have 90,000 and 105,000 characters, which gives the compaction something to
  // shorten. Only the next request is scripted to be refused, so the compaction and the repeated
  // question get the standard answer.
  for (const word of ['first ', 'second ']) await say(word.repeat(15_000));
  pi.fake.script({ status: 400, errorMessage: 'Your input exceeds the context window of this model' });
  const events = await say('And now?');
  expect(ofType(events, 'info')[0]?.message).toMatch(/^Compacted/);
  expect(answerOf(events)).toBe('Hello from the fake model.');
  // The pattern finds errors of both kinds and "complete", but not "text_complete", because of its
  // anchor. The refusal must stay hidden from the user.
  expect(events.filter(({ type }) => /error|^complete/.test(type))).toMatchObject([{ type: 'complete' }]);
});

test('"/compact" shortens the conversation as it is told to', async () => {
  for (const word of ['third ', 'fourth ']) await say(word.repeat(15_000));
  const before = pi.fake.requests.length;
  const events = await say('/compact Keep the herons');
  expect(events.slice(-2)).toMatchObject([{ message: expect.stringMatching(/^Compacted/) }, { type: 'complete' }]);
  // Only requests made since the command count, so the words must have reached the model with the
  // compaction.
  expect(JSON.stringify(pi.fake.requests.slice(before))).toContain('Keep the herons');
  await say('And now?');
  // These words came in with the previous test and must have left the conversation.
  expect(told()).not.toContain('second second');
});

test('a short conversation counts as compacted, since an accepted plan may wait for that', async () => {
  const short = pi.createAgent({ id: 'pi-short' });
  await say('Plan it', short);
  expect(await say('/compact', short)).toMatchObject([
    { type: 'status' },
    { type: 'info', message: 'There is nothing to compact yet', level: 'info' },
    { type: 'complete' },
  ]);
});

test('any other command is plain text, and a mention attaches nothing', async () => {
  writeFileSync(join(pi.root, 'private.txt'), 'the private words');
  const { model } = lastRequest().body;
  for (const text of ['/clear', '/new', '/model other', '/skill:x @private.txt']) await say(text);
  // The commands must appear in order after "And now?" from the previous test, which shows that
  // neither "/clear" nor "/new" emptied the conversation. JSON escapes line breaks, so the dots
  // can match across messages.
  expect(told()).toMatch(/And now\?.*\/clear.*\/new.*\/model other.*@private\.txt/);
  expect(told()).not.toContain('the private words');
  expect(lastRequest().body.model).toBe(model);
});

test('another model and another address are taken in place', async () => {
  agent.setModel('pi/other');
  await say('Hello');
  expect(lastRequest().body.model).toBe('other');
  await agent.updateRuntimeConfig({ model: 'third', runtime: { baseUrl: `${pi.fake.url}/moved` } });
  await say('Hello');
  expect(lastRequest()).toMatchObject({ path: '/v1/moved/chat/completions', body: { model: 'third' } });
  // Only the small model is named here; the other settings stay as the earlier updates left them.
  await agent.updateRuntimeConfig({ miniModel: 'third-small' });
  await agent.runMiniCompletion('Name it');
  expect(lastRequest().body.model).toBe('third-small');
});
