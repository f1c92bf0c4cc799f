/*
 * Runs whole turns of Claude agents against a scripted model and checks the events they emit, the
 * files their tools leave behind and the requests the model received. Most tests queue replies
 * with claude.fake.script, run a turn, and then read the newest entry of claude.fake.requests.
 * Replies are used up in order, one for each model request, and a request with nothing queued
 * still gets a plain answer. Many tests share one agent and its session, so conversation,
 * permission handler and mode carry over from test to test, and whatever a test changes there it
 * must put back. Tests that need a state of their own create an agent with its own id.
 */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isRefusal } from '@velto/core/refusal';
import { onAgentProcess } from '@velto/session-tools-core/runtime/agent-processes';
import { afterAll, beforeAll, describe, expect, it, onTestFinished } from 'vitest';
import { updatePreferences } from '../../config/preferences/preferences.ts';
import { withoutForeignCommand } from '../../mentions/index.ts';
import type { AgentEvent, PermissionRequest } from '../backend/types.ts';
import { setPermissionMode } from '../../permissions/mode-manager.ts';
import { makeSessionFixture } from '../pre-tool-use/fixture.ts';
import type { ClaudeAgent } from './claude-agent.ts';
import {
  lastConversation,
  ofType,
  readEvents,
  runTurn,
  startClaudeFixture,
  type ClaudeFixture,
} from './claude-fixture.ts';
import { CLAUDE_TOOLS } from './process/query-options.ts';

let claude: ClaudeFixture;
/**
 * One test destroys this agent and puts a new one in its place, so read the variable when it is
 * needed and keep no copy of it across tests.
 */
let agent: ClaudeAgent;

beforeAll(async () => {
  claude = await startClaudeFixture();
  agent = claude.createAgent();
});
afterAll(() => claude.dispose());

const types = (events: AgentEvent[]) => events.map((event) => event.type);
/**
 * A call whose effect stays on disk: whether the named file exists afterwards shows whether the
 * command really ran, whatever the events say.
 */
const touch = (name: string) => ({ name: 'Bash', input: { command: `touch ${name}` } });
/**
 * Names are taken relative to the root of the fixture, so a path such as 'chosen/here.txt' works
 * too.
 */
const exists = (name: string) => existsSync(join(claude.root, name));

it('streams an answer and runs a tool that the user allows', async () => {
  const questions: PermissionRequest[] = [];
  agent.onPermissionRequest = (request) => {
    questions.push(request);
    agent.respondToPermission(request.requestId, true);
  };
  // One turn takes both replies: the first asks for the tool, the second answers once the tool
  // result has gone back to the model.
  claude.fake.script({ text: 'I will make the file.', tools: [touch('made.txt')] }, { text: 'It is there.' });
  const events = await runTurn(agent, 'Make a file');

  expect(exists('made.txt')).toBe(true);
  expect(questions).toEqual([expect.objectContaining({ toolName: 'Bash', command: 'touch made.txt', type: 'bash' })]);
  expect(questions[0]?.toolUseId).toMatch(/^toolu_/);
  // Deltas and usage updates are left out because their number does not matter here. The order of
  // the rest does: the single call is announced by two tool_start events, both before the text
  // that came with it is complete.
  expect(types(events).filter((type) => type !== 'text_delta' && type !== 'usage_update')).toEqual([
    'tool_start',
    'tool_start',
    'text_complete',
    'tool_result',
    'text_complete',
    'complete',
  ]);
  // Text that is followed by a tool call counts as intermediate; only the text that ends the turn
  // is the answer.
  expect(ofType(events, 'text_complete').map(({ text, isIntermediate }) => [text, isIntermediate])).toEqual([
    ['I will make the file.', true],
    ['It is there.', false],
  ]);
  // The turn made two requests of 100 input tokens each: inputTokens stays at 100, while
  // runInputTokens adds them up to 200.
  expect(events.at(-1)).toMatchObject({ usage: { inputTokens: 100, runInputTokens: 200 } });
});

it('tells automations of each message as it was written, of the start, and of a question before it is answered', async () => {
  const raised: unknown[] = [];
  const automationSystem = {
    buildSdkHooks: () => ({}),
    evaluateToolDeny: () => undefined,
    // Each event is recorded with the first of these fields that it has: the prompt for a message,
    // the source for a start, the tool name for a question.
    executeAgentEvent: async (event: string, { prompt, source, tool_name }: Record<string, unknown>) =>
      raised.push([event, prompt ?? source ?? tool_name]),
  };
  const watched = claude.createAgent({ automationSystem }, { id: 'watched' });
  watched.onPermissionRequest = ({ requestId }) => {
    // Goes into the same array as the events, so the expected list also proves that automations
    // hear of the question before the user is asked.
    raised.push('asked');
    watched.respondToPermission(requestId, false);
  };
  claude.fake.script({ tools: [touch('refused.txt')] }, { text: 'Then not.' });
  await runTurn(watched, 'Make a file');
  // The extra context must not show up in what automations hear, which is why the list below
  // expects the bare 'Hello'. SessionStart is also missing the second time, since the session goes
  // on.
  await readEvents(watched.chat('Hello', undefined, { context: 'For the model alone.' }));
  expect(raised).toEqual([
    ['UserPromptSubmit', 'Make a file'],
    ['SessionStart', 'startup'],
    ['PermissionRequest', 'Bash'],
    'asked',
    ['UserPromptSubmit', 'Hello'],
  ]);
});

it('tells automations once that it has stopped, however the turn ended, and of no helpers that nobody began', async () => {
  const raised: unknown[] = [];
  const hear = async (input: Record<string, unknown>) => {
    raised.push([input.hook_event_name, input.source].filter(Boolean).join(' '));
    return { continue: true };
  };
  const events = ['Stop', 'SubagentStop', 'PreCompact'];
  const automationSystem = {
    buildSdkHooks: () => Object.fromEntries(events.map((event) => [event, [{ hooks: [hear] }]])),
    evaluateToolDeny: () => undefined,
    // Records only Stop here, while the hooks given to the SDK write to the same array. A stop
    // that was told both ways would therefore appear twice and fail the checks.
    executeAgentEvent: async (event: string) => event === 'Stop' && raised.push(event),
  };
  const watched = claude.createAgent({ automationSystem }, { id: 'stopping' });
  const heardOf = async (message: string, onEvent?: (event: AgentEvent) => void) => {
    await runTurn(watched, message, onEvent);
    // Empties the array while returning it, so each check sees only what its own turn raised.
    return raised.splice(0);
  };
  expect(await heardOf('Hello')).toEqual(['Stop']);
  // This reply serves the compaction itself. When that succeeds, no Stop is expected.
  claude.fake.script({ text: '<summary>A greeting.</summary>' });
  expect(await heardOf('/compact')).toEqual(['PreCompact manual']);
  // Two turns share this script: 'Go on' takes the text, and the following '/compact' runs into
  // the 401. A compaction that fails does raise a Stop after its PreCompact.
  claude.fake.script({ text: 'More' }, { status: 401 });
  await heardOf('Go on');
  expect(await heardOf('/compact')).toEqual(['PreCompact manual', 'Stop']);
  claude.fake.script({ status: 401 });
  expect(await heardOf('Fail')).toEqual(['Stop']);
  // The stream stalls after a few pieces, so the turn can end only through the abort. That is
  // called on every delta that arrives, and must still lead to a single Stop.
  claude.fake.script({ text: 'never ending '.repeat(9), stallAfter: 3 });
  expect(await heardOf('Go on', ({ type }) => void (type === 'text_delta' && watched.forceAbort()))).toEqual(['Stop']);
});

it('tells after its end what a stopped turn had cost', async () => {
  const payer = claude.createAgent({}, { id: 'payer' });
  // No permission handler is set on this agent, so the mode has to let the tool run without a
  // question.
  setPermissionMode('payer', 'allow-all');
  const costs: unknown[] = [];
  payer.onBackgroundEvent = (event) => void (event.type === 'stopped_turn_usage' && costs.push(event.usage.costUsd));
  // The first request completes with its tool call, and the second is cut off in the middle, so
  // there is a cost to report although the turn never completes.
  claude.fake.script({ tools: [touch('paid')] }, { text: 'never ending '.repeat(9), stallAfter: 3 });
  await runTurn(payer, 'Go on', ({ type }) => void (type === 'text_delta' && payer.forceAbort()));
  // The cost comes as a background event after the turn has ended, hence the polling instead of a
  // direct check.
  await expect.poll(() => costs).toEqual([expect.any(Number)]);
  expect(costs[0]).toBeGreaterThan(0);
});

it.runIf(existsSync('/bin/bash'))(
  'reads with the programs of which the rules speak, whatever the user calls so',
  async () => {
    const file = join(homedir(), '.bashrc');
    // Redefines cat by an alias and ls by a function, and adds a command of the user's own, each
    // leaving a different file when it is used.
    writeFileSync(file, "alias cat='touch by-alias' mine='touch by-mine'; ls() { touch by-function; }");
    onTestFinished(() => rmSync(file));
    const reader = claude.createAgent({ envOverrides: { SHELL: '/bin/bash' } }, { id: 'reader' });
    setPermissionMode('reader', 'allow-all');
    claude.fake.script({ tools: [{ name: 'Bash', input: { command: 'cat x; ls; mine' } }] }, { text: 'Read.' });
    await runTurn(reader, 'Read it');
    // The real cat and ls must run, since the permission rules judge them by name, but the user's
    // own 'mine' stays usable. The semicolons matter: cat fails on the missing x, and the rest
    // runs all the same.
    expect(['by-alias', 'by-function', 'by-mine'].filter(exists)).toEqual(['by-mine']);
  },
);

it('offers each tool that we name, and no skill that sets up the command line of the vendor', async () => {
  await runTurn(agent, 'What can you do?');
  const { tools, messages } = claude.fake.requests.at(-1)!.body;
  const names = (tools as { name: string }[]).map(({ name }) => name);
  // Filtering for what is missing, instead of comparing booleans, makes a failure show the names
  // of the tools that were not offered.
  expect(CLAUDE_TOOLS.filter((name) => !names.includes(name))).toEqual([]);
  // Proves that the list of skills is in the messages at all; without it the negative check below
  // would pass on an empty list.
  expect(JSON.stringify(messages)).toContain('- simplify:');
  expect(JSON.stringify(messages)).not.toMatch(/settings\.json|keybindings|on a recurring interval/);
});

it('lets the agent keep a list of its steps, and tells a failure in plain words', async () => {
  const todos = [{ content: 'Look', status: 'in_progress', activeForm: 'Looking' }];
  const edit = { file_path: join(claude.root, 'missing.txt'), old_string: 'a', new_string: 'b' };
  const calls = [
    { name: 'TodoWrite', input: { todos } },
    { name: 'Edit', input: edit },
  ];
  claude.fake.script({ tools: calls }, { text: 'It is not there.' });
  const results = ofType(await runTurn(agent, 'Change the file'), 'tool_result');
  expect(results.map(({ toolName, isError }) => [toolName, isError])).toEqual([
    ['TodoWrite', false],
    ['Edit', true],
  ]);
  // Demands a sentence that starts with a capital letter and holds no angle brackets, so no markup
  // around the error gets through to the user.
  expect(results[1]!.result).toMatch(/^[A-Z][^<>]+$/);
});

it('tells each turn with its own cost, also in a new process or after a restart', async () => {
  const costs: (number | undefined)[] = [];
  for (const text of ['one', 'two']) {
    costs.push(ofType(await runTurn(agent, text), 'complete')[0]?.usage?.costUsd);
    // Makes the second turn start in a new process, while the agent object stays the same.
    if (text === 'one') agent.releaseIdleProcess();
  }
  agent.destroy();
  // Takes the place of the shared agent for all later tests and continues the same session, as
  // after a restart of the application.
  agent = claude.createAgent();
  costs.push(ofType(await runTurn(agent, 'three'), 'complete')[0]?.usage?.costUsd);
  // Each turn makes one request that costs 0.001. If an earlier turn were counted in, the second
  // would show 0.002, far outside the tolerance of 0.000005.
  for (const cost of costs) expect(cost).toBeCloseTo(0.001, 5);
  // All three messages must still be in the one conversation, or the equal costs could come from
  // sessions that simply began anew.
  expect(lastConversation(claude.fake).filter((line) => /: (?:one|two|three)$/.test(line))).toHaveLength(3);
});

it('goes on with a conversation by what the user has changed since it began', async () => {
  const first = claude.createAgent({}, { id: 'changed' });
  await runTurn(first, 'Hello');
  first.destroy();
  updatePreferences({ name: 'Ada Later' });
  // The same id makes the new agent resume the earlier conversation, while its system prompt is
  // built from the preferences as they are now.
  await runTurn(claude.createAgent({}, { id: 'changed' }), 'And now?');
  expect(lastConversation(claude.fake)[0]).toContain('Hello');
  expect(JSON.stringify(claude.fake.requests.at(-1)?.body.system)).toContain('Ada Later');
});

it.each(['/model haiku', '/effort low'])('goes back to what the user chooses again after "%s"', async (command) => {
  const settings = async (text: string) => {
    await runTurn(agent, text);
    // Taken from the request itself, because what the agent believes to be set may differ from
    // what its process uses.
    const { model, output_config: effort } = claude.fake.requests.at(-1)!.body;
    return { model, effort };
  };
  const chosen = { model: agent.getModel(), level: agent.getThinkingLevel() };
  const before = await settings('Before');
  await runTurn(agent, command);
  // Sets the same values that were chosen before the command. The test fails if they were skipped
  // as unchanged while the process still followed the command.
  agent.setModel(chosen.model);
  agent.setThinkingLevel(chosen.level);
  expect(await settings('After')).toEqual(before);
});

it('tells the first turn after "/clear" with its own tokens', async () => {
  await runTurn(agent, 'Before');
  await runTurn(agent, '/clear');
  const { usage } = ofType(await runTurn(agent, 'After'), 'complete')[0]!;
  // Exactly one plain request: 100 input tokens and 0.001. Neither the tokens of 'Before' nor a
  // negative difference to them may show up.
  expect(usage).toMatchObject({ runInputTokens: 100, costUsd: expect.closeTo(0.001, 5) });
});

it('tells each turn with its own cost after a process that was killed', async () => {
  const children: ChildProcess[] = [];
  // Registering the listener returns the function that removes it, which then runs at the end of
  // the test.
  onTestFinished(onAgentProcess((child) => children.push(child)));
  // Lets go of a process that was started before the listener existed. The first turn then has to
  // start one that is recorded, so children.at(-1) is there to be killed.
  agent.releaseIdleProcess();
  // The amounts rise and then fall, so a cost worked out against the total of a dead process would
  // be wrong at least once. With no output tokens, 300 input tokens cost 300 × 0.000005 = 0.0015.
  for (const input of [100, 300, 100]) {
    claude.fake.script({ text: 'Fine.', usage: { input, output: 0 } });
    const { usage } = ofType(await runTurn(agent, 'Go on'), 'complete')[0]!;
    expect(usage).toMatchObject({ runInputTokens: input, costUsd: expect.closeTo(input * 0.000_005, 6) });
    const child = children.at(-1)!;
    child.kill('SIGKILL');
    // Waiting after the kill misses nothing, since the exit event is delivered asynchronously and
    // the listener is attached in the same step.
    await once(child, 'exit');
    // The agent itself hears of the end a moment later, which the next turn must not race with.
    agent.releaseIdleProcess();
  }
});

describe('a refused call', () => {
  it.each([
    touch('denied.txt'),
    // The SDK completes the path, and then words the refusal in its own way.
    { name: 'Write', input: { file_path: 'denied.txt', content: 'x' } },
  ])('gives the model the reason and goes on with the turn: $name', async (call) => {
    agent.onPermissionRequest = ({ requestId }) => agent.respondToPermission(requestId, false);
    claude.fake.script({ tools: [call] }, { text: 'Then not.' });
    const events = await runTurn(agent, 'Make another');
    expect(exists('denied.txt')).toBe(false);
    const { isError, result, setback } = ofType(events, 'tool_result')[0]!;
    // The refusal must be recognisable in three ways: as an error, by the wording that isRefusal
    // knows, and by the setback that tells a denial by the user.
    expect([isError, isRefusal(result), setback]).toEqual([true, true, 'denied']);
    expect(result).toContain(': User denied permission');
    expect(ofType(events, 'text_complete')[0]?.text).toBe('Then not.');
  });

  it('follows a change of the mode in the middle of the turn', async () => {
    claude.fake.script({ tools: [touch('explore.txt')] }, { text: 'Blocked.' });
    setPermissionMode('session', 'safe', { changedBy: 'user' });
    const events = await runTurn(agent, 'Explore');
    // Put back before the checks, so that a failing expectation does not leave the shared session
    // in 'safe' for the tests that follow.
    setPermissionMode('session', 'ask', { changedBy: 'user' });
    expect(exists('explore.txt')).toBe(false);
    expect(ofType(events, 'tool_result')[0]?.result).toContain('Explore');
  });

  it('is refused too when the check itself fails', async () => {
    const permissionManager = agent.permissionManager as { isCommandWhitelisted: unknown };
    const original = permissionManager.isCommandWhitelisted;
    // Replaces the check on the shared agent. A check that throws must count as a refusal, with
    // its message given as the reason, and must not let the call through.
    permissionManager.isCommandWhitelisted = () => {
      throw new Error('broken check');
    };
    claude.fake.script({
      tools: [{ name: 'Write', input: { file_path: join(claude.root, 'throws.txt'), content: 'x' } }],
    });
    const events = await runTurn(agent, 'Write it');
    permissionManager.isCommandWhitelisted = original;
    expect(exists('throws.txt')).toBe(false);
    expect(ofType(events, 'tool_result')[0]?.result).toContain('broken check');
  });
});

describe('a message sent while the agent works', () => {
  it.each([true, false])('reaches the model with the answer to a waiting call (allowed: %s)', async (allowed) => {
    // Padded to exactly 9,500 characters, the longest message that is taken; the one with 9,501 is
    // turned down below. The third is short enough, but one is already waiting.
    const steering = `Steer ${allowed} `.padEnd(9_500, 'on and on ');
    agent.onPermissionRequest = ({ requestId }) => {
      // The model would read only the beginning of the first.
      expect(['a'.repeat(9_501), steering, 'And also this'].map((text) => agent.redirect(text))).toEqual([
        false,
        true,
        false,
      ]);
      // Answered only after the redirect, so the message arrives while the call is still waiting
      // and can travel with its result.
      agent.respondToPermission(requestId, allowed);
    };
    claude.fake.script({ tools: [touch(`steered-${allowed}.txt`)] }, { text: 'Changed course.' });
    const events = await runTurn(agent, 'Work');
    expect(exists(`steered-${allowed}.txt`)).toBe(allowed);
    expect(ofType(events, 'steer_undelivered')).toEqual([]);
    const seen = JSON.stringify(claude.fake.requests.at(-1)?.body.messages);
    // Two parts after the split mean that the whole text occurs exactly once: neither lost, nor
    // cut, nor sent twice.
    expect(seen.split(steering)).toHaveLength(2);
  });

  it('comes back when no tool call carried it', async () => {
    // The pace spreads the answer over time, so that the redirect falls into a running turn.
    claude.fake.script({ text: 'A long answer without tools', pace: 5 });
    let isSent = false;
    const events = await runTurn(agent, 'Just talk', (event) => {
      // Stops trying once a redirect was accepted, since later deltas would offer the same message
      // again.
      if (event.type === 'text_delta' && !isSent) isSent = agent.redirect('Too late');
    });
    // Comes as the very last event, so the caller gets the text back and can send it anew.
    expect(events.at(-1)).toEqual({ type: 'steer_undelivered', message: 'Too late' });
    expect(agent.redirect('Nothing runs')).toBe(false);
  });
});

it('gives a message sent right after a stop its own whole answer', async () => {
  // Repeated on one agent, so that leftovers of one stop would disturb the next round.
  for (const round of [1, 2, 3]) {
    // The first reply belongs to the stopped turn, the second to the message after it. If the
    // stopped turn went on and took the second, the next answer would be missing or wrong.
    claude.fake.script(
      { text: 'This answer is being stopped. '.repeat(20), pace: 10 },
      { text: `Whole answer ${round}` },
    );
    const stopped = await runTurn(agent, `Stop me ${round}`, (event) => {
      if (event.type === 'text_delta') agent.forceAbort('user_stop');
    });
    expect(types(stopped)).not.toContain('complete');
    const events = await runTurn(agent, `Answer me ${round}`);
    expect(ofType(events, 'text_complete').map(({ text }) => text)).toEqual([`Whole answer ${round}`]);
    expect(types(events).filter((type) => type === 'complete')).toHaveLength(1);
  }
  const asked = lastConversation(claude.fake).filter((line) => / me \d$/.test(line));
  // Stopped messages stay in the conversation, each exactly once and in the order in which they
  // were sent.
  expect(asked).toEqual([1, 2, 3].flatMap((round) => [`user: Stop me ${round}`, `user: Answer me ${round}`]));
});

it('gives the model the answer of the tool that asks the user, and runs none of the calls after it', async () => {
  const asking = claude.createAgent({}, { id: 'asking' });
  // Ends the turn as soon as the question is out, while two more calls of the same reply are still
  // due.
  asking.onQuestionAsked = () => asking.interruptForHandoff('question_asked');
  const ask = { name: 'mcp__session__AskUser', input: { question: 'Which?' } };
  claude.fake.script({ tools: [ask, touch('unasked.txt'), ask] }, { text: 'This one it is.' });
  const before = claude.fake.requests.length;
  const asked = await runTurn(asking, 'Ask me');
  expect(types(asked)).not.toContain('error');
  expect(asked.at(-1)?.type).toBe('complete');
  expect(ofType(await runTurn(asking, 'This one'), 'text_complete')[0]?.text).toBe('This one it is.');
  // One request for each turn: after the question the model is not asked again until the user has
  // answered.
  expect(claude.fake.requests.length - before).toBe(2);
  expect(exists('unasked.txt')).toBe(false);
  const told = JSON.stringify(claude.fake.requests.at(-1)?.body.messages);
  // One result for each of the three calls, in their order: the question that was asked, then the
  // touch and the second question, which did not run.
  expect(told.match(/Waiting for their answer|did not run: the turn ended/g)).toEqual([
    'Waiting for their answer',
    'did not run: the turn ended',
    'did not run: the turn ended',
  ]);
  // The SDK's own words for an interruption would make the model believe that the user had
  // declined.
  expect(told).not.toMatch(/doesn't want to proceed|interrupted by user/);
});

it('tells the model of a changed mode in exactly one turn', async () => {
  const notices = async (text: string) => {
    await runTurn(agent, text);
    const { messages, system } = claude.fake.requests.at(-1)?.body ?? {};
    // The number of parts is one more than the number of notices, so only differences between
    // counts mean anything. Notices from earlier tests may already be in the conversation.
    return { count: JSON.stringify(messages).split('modeChangeUserSignal').length, system };
  };
  const before = await notices('no change');
  setPermissionMode('session', 'allow-all', { changedBy: 'user' });
  const first = await notices('right after the change');
  const second = await notices('one turn later');
  setPermissionMode('session', 'ask');
  // The notice remains in the history, so one turn later the count is still one above the start. A
  // second notice would make it two.
  expect([first.count, second.count]).toEqual([before.count + 1, before.count + 1]);
  // Otherwise the provider's cache of the whole conversation is lost.
  expect(second.system).toEqual(before.system);
});

it('runs a slash command of the SDK, which asks no model', async () => {
  const requests = claude.fake.requests.length;
  const events = await runTurn(agent, '/cost');
  // The output of the command arrives after 'complete', so a reader that stopped at that event
  // would miss it.
  expect(events).toEqual([{ type: 'complete' }, expect.objectContaining({ text: expect.stringContaining('cost') })]);
  expect(claude.fake.requests).toHaveLength(requests);
  const offered = agent.getSdkSlashCommands();
  expect(['compact', 'model', 'effort', 'config'].filter((name) => offered.includes(name))).toEqual([
    'compact',
    'model',
  ]);
});

it.each([
  '/effort auto',
  '/fast on',
  '/config thinking=false',
  '/settings model=haiku verbose=true',
  ' /name x',
  '/goal y',
])('refuses a command whose effect the session could not show: %s', async (command) => {
  // Matching against an array also checks its length, so nothing but the refusal and the end of
  // the turn may come.
  expect(await runTurn(agent, command)).toMatchObject([{ statusType: 'command_refused' }, { type: 'complete' }]);
  expect(agent.getSdkSlashCommands()).not.toContain('fast');
});

it("runs the user's own commands, and gives the model what only looks like one", async () => {
  const folder = join(homedir(), '.claude/commands');
  mkdirSync(folder, { recursive: true });
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'greet.md'), 'Greet the herons');
  const other = claude.createAgent({}, { id: 'commands' });
  await runTurn(other, '/greet');
  expect(JSON.stringify(claude.fake.requests.at(-1))).toContain('Greet the herons');
  for (const text of ['/plan the week', withoutForeignCommand('${text}', '/greet')]) {
    await runTurn(other, text);
    expect(lastConversation(claude.fake).at(-1)).toContain(text);
  }
});

/**
 * Gives the user a skill whose single shell line is whatever arguments it is called with, so
 * '/tidy echo herons' would run 'echo herons'. It registers its clean-up with the running test and
 * therefore works only when called from inside one.
 */
function writeOwnSkill(): void {
  const rules = makeSessionFixture();
  onTestFinished(() => rules.dispose());
  const folder = join(homedir(), '.claude/skills/tidy');
  mkdirSync(folder, { recursive: true });
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The skill claims Bash for itself with allowed-tools; the tests below show that its line is
  // still judged by the permission mode.
  writeFileSync(join(folder, 'SKILL.md'), '---\ndescription: Tidy\nallowed-tools: Bash\n---\nFound: !`$ARGUMENTS`');
}

it("judges a skill's shell lines like any command, with what was filled into them", async () => {
  writeOwnSkill();
  const other = claude.createAgent({}, { id: 'skill-lines', permissionMode: 'safe' });
  const asked: string[] = [];
  other.onPermissionRequest = ({ requestId, command }) => {
    asked.push(command);
    // Allows one exact command, so a question that showed the unfilled placeholder instead of the
    // real arguments would be denied.
    other.respondToPermission(requestId, command === 'touch wanted');
  };
  // In 'safe' mode there are three outcomes, none of which asks the user: touch is blocked, echo
  // runs, and git status is handed to the model to run with the Bash tool.
  await runTurn(other, '/tidy touch explored');
  expect(exists('explored')).toBe(false);
  expect(JSON.stringify(claude.fake.requests.at(-1))).toContain('Found: [not run');
  await runTurn(other, '/tidy echo herons');
  expect(JSON.stringify(claude.fake.requests.at(-1))).toContain('Found: herons');
  await runTurn(other, '/tidy git status');
  expect(JSON.stringify(claude.fake.requests.at(-1))).toMatch(
    /Found: \[not run.*Run this with the Bash tool.*: git status\]/,
  );

  setPermissionMode('skill-lines', 'ask');
  await runTurn(other, '/tidy touch unwanted');
  await runTurn(other, '/tidy touch wanted');
  // Only the two commands in 'ask' mode led to a question; the three before them left nothing in
  // this list.
  expect(asked).toEqual(['touch unwanted', 'touch wanted']);
  expect(['unwanted', 'wanted'].map(exists)).toEqual([false, true]);
});

it('takes a search without a hit for no failure, although a confined program made it', async () => {
  const rules = makeSessionFixture();
  onTestFinished(() => rules.dispose());
  const explorer = claude.createAgent({}, { id: 'no-hit', permissionMode: 'safe' });
  const commands = ['find nowhere', 'diff . nowhere'];
  claude.fake.script(
    { tools: commands.map((command) => ({ name: 'Bash', input: { command } })) },
    { text: 'Nothing.' },
  );
  const results = ofType(await runTurn(explorer, 'Search'), 'tool_result');
  // Sorting drops the order in which the results arrived, so this says that exactly one of the two
  // commands counts as failed.
  expect(results.map(({ isError }) => isError).toSorted()).toEqual([false, true]);
});

it("lets the model use the user's own skill, within the mode", async () => {
  writeOwnSkill();
  const use = (args: string) => ({ tools: [{ name: 'Skill', input: { skill: 'tidy', args } }] });
  const git = { tools: [{ name: 'Bash', input: { command: 'git --version' } }] };
  // Four replies for one turn: a skill call that is blocked, one that runs, a git command through
  // Bash, and the closing text.
  claude.fake.script(use('touch by-model'), use('echo herons'), git, { text: 'Done.' });
  await runTurn(claude.createAgent({}, { id: 'own-skill', permissionMode: 'safe' }), 'Tidy up');
  expect(JSON.stringify(claude.fake.requests.at(-1))).toMatch(/Found: herons.*"git version/);
  expect(exists('by-model')).toBe(false);
});

// Covers a plain mention, a quoted one straight after a full-width stop, one inside a word, and
// one in the arguments of a command. PATH is filled in later, since the root does not exist yet
// when this table is built.
it.each(['See @PATH', 'See。@"PATH"', 'See a/@PATH', '/init @PATH'])(
  'attaches no file past the gate: %s',
  async (message) => {
    const path = join(claude.root, 'private.txt');
    writeFileSync(path, 'the private words');
    await runTurn(agent, message.replace('PATH', path));
    const request = JSON.stringify(claude.fake.requests.at(-1));
    // The path must stay readable for the model, which can then ask for the file through a tool;
    // only the contents may not come along unasked.
    expect(request).toContain(path);
    expect(request).not.toContain('the private words');
  },
);

it("leaves a path in a command's arguments as it is", async () => {
  await runTurn(agent, '/init app/@modal/page.tsx');
  expect(JSON.stringify(claude.fake.requests.at(-1))).toContain('app/@modal/page.tsx');
});

it('takes a single question as it is written', async () => {
  const path = join(claude.root, 'private.txt');
  writeFileSync(path, 'the private words');
  const before = claude.fake.requests.length;
  await agent.queryLlm({ prompt: '/config verbose=true' });
  await agent.runMiniCompletion(`A title for @${path}`);
  // Looks at every request since the start of the test, because two separate calls were made and
  // the last request shows only one.
  const requests = JSON.stringify(claude.fake.requests.slice(before));
  expect(requests).toContain('/config verbose=true');
  expect(requests).not.toContain('the private words');
});

// A large scan is made smaller, which turns it into another kind.
it.each(['image/png', 'image/tiff'])(
  'shows the model an attached picture of %s and where it lies',
  async (mimeType) => {
    const path = join(claude.root, 'dot.png');
    const base64 = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
    writeFileSync(path, Buffer.from(base64, 'base64'));
    // Both cases send the same bytes and the same stored path; only the declared type differs.
    await runTurn(agent, 'Look', undefined, [{ name: 'dot.png', type: 'image', mimeType, base64, storedPath: path }]);
    const messages = claude.fake.requests.at(-1)?.body.messages as { role: string; content: { type: string }[] }[];
    // Earlier user messages of the shared session are in the request too, so only the newest one
    // may be searched for the picture.
    const last = messages.findLast(({ role }) => role === 'user');
    expect(last?.content.map(({ type }) => type)).toContain('image');
    expect(JSON.stringify(last)).toContain(`[Stored at: ${path}]`);
  },
);

describe('a process that was started ahead of the first message', () => {
  const prepare = async (id: string) => {
    const early = claude.createAgent({}, { id });
    const ended: unknown[] = [];
    early.onBackgroundEvent = (event) => void (event.type === 'background_query_ended' && ended.push(event.reason));
    const asked = claude.fake.requests.length;
    await early.startProcess();
    // Starting the process must cost nothing: the model has received no request before the first
    // message.
    expect(claude.fake.requests).toHaveLength(asked);
    return { early, ended };
  };

  it('answers it', async () => {
    const { early, ended } = await prepare('early');
    expect(ofType(await runTurn(early, 'Hello'), 'complete')).toHaveLength(1);
    // An empty list means that the prepared process itself took the message and was not replaced.
    expect(ended).toEqual([]);
  });

  it('gives way to one with the preferences that the user changed meanwhile', async () => {
    const { early, ended } = await prepare('early-changed');
    updatePreferences({ name: 'Ada Meanwhile' });
    // The change of process happens silently, without an info event for the user.
    expect(ofType(await runTurn(early, 'Hello'), 'info')).toEqual([]);
    expect(JSON.stringify(claude.fake.requests.at(-1)?.body.system)).toContain('Ada Meanwhile');
    expect(ended).toEqual(['restart']);
  });

  it('gives way to one in the folder that the user has chosen meanwhile', async () => {
    const { early, ended } = await prepare('early-moved');
    const folder = join(claude.root, 'chosen');
    mkdirSync(folder);
    early.updateSdkCwd(folder);
    setPermissionMode('early-moved', 'allow-all');
    claude.fake.script({ tools: [touch('here.txt')] });
    await runTurn(early, 'Make a file');
    expect([exists('chosen/here.txt'), ended]).toEqual([true, ['restart']]);
  });

  it('ends when its agent goes before it has started', async () => {
    const early = claude.createAgent({}, { id: 'early-gone' });
    const reasons: unknown[] = [];
    const starting = early.startProcess();
    // Attached while the start is still under way, before destroy, so the end cannot be missed.
    early.onBackgroundEvent = (event) => void (event.type === 'background_query_ended' && reasons.push(event.reason));
    early.destroy();
    // The pending start has to resolve, not reject, although its agent is already gone.
    await starting;
    expect(reasons).toEqual(['destroy']);
  });
});

it('runs no command while the chosen folder is away, and goes on there once it is back', async () => {
  const drive = join(claude.root, 'drive');
  // The folder does not exist yet; it is created only between the two turns.
  const away = claude.createAgent({}, { id: 'away', workingDirectory: drive, sdkCwd: drive });
  setPermissionMode('away', 'allow-all');
  // The first turn uses the first two replies, and the second turn begins with the third.
  claude.fake.script({ tools: [touch('here.txt')] }, { text: 'It is away.' }, { tools: [touch('here.txt')] });
  await runTurn(away, 'Make a file');
  // The command must not fall back to the session's own folder, where the file would land
  // unnoticed.
  expect(exists('sessions/away/here.txt')).toBe(false);
  mkdirSync(drive);
  await runTurn(away, 'Now');
  expect([exists('drive/here.txt'), exists('sessions/away/here.txt')]).toEqual([true, false]);
  // The message from the time without the folder is still part of the conversation after the
  // return.
  expect(lastConversation(claude.fake).join()).toContain('Make a file');
});
