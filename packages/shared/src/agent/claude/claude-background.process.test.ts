/*
 * Tests what becomes of sub-agents that work on while turns end, follow each other or are stopped,
 * with an agent whose model requests are answered by a scripted fake. Each test gets its own
 * agent, session id and list of events, but all share one fixture, so the recorded requests pile
 * up and tests look at the last one or count from a mark. Most begin with startResearch, which
 * ends its turn with a sub-agent still waiting for its answer.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { RecordedRequest } from '@velto/test-kit/models/scripted-turn';
import type { BackgroundEvent } from '../backend/types.ts';
import { setPermissionMode } from '../../permissions/mode-manager.ts';
import type { ClaudeAgent } from './claude-agent.ts';
import { lastConversation, ofType, runTurn, startClaudeFixture, type ClaudeFixture } from './claude-fixture.ts';

let claude: ClaudeFixture;
let agent: ClaudeAgent;
let events: BackgroundEvent[];
/**
 * Set by startResearch, so it can be called only after that. Tests that stop the sub-agent never
 * call it.
 */
let endResearch: () => void;

beforeAll(async () => {
  claude = await startClaudeFixture();
});
beforeEach(() => {
  const id = crypto.randomUUID();
  agent = claude.createAgent({}, { id });
  // The handler keeps its own reference to this list. A late event from the agent of an earlier
  // test lands in that test's list and can't disturb the next one.
  const seen: BackgroundEvent[] = (events = []);
  agent.onBackgroundEvent = (event) => {
    // These two kinds are left out so that the tests can compare the whole list of events exactly.
    if (event.type !== 'subagent_step' && event.type !== 'unprompted_turn') seen.push(event);
  };
  setPermissionMode(id, 'allow-all');
});
afterAll(() => claude.dispose());

/**
 * Searches the whole history of a request, not just its last message. A text said in an early turn
 * therefore matches in all later requests of that conversation, and the order of such checks
 * matters.
 */
const asks = (request: RecordedRequest, text: string) => JSON.stringify(request.body.messages).includes(text);

/** A turn that leaves a sub-agent at work, which has its answer once `endResearch` is called. Gives the task's id. */
async function startResearch(): Promise<string> {
  // The promise's function runs at once, so endResearch is set before the first request comes in.
  const researched = new Promise<void>((resolve) => (endResearch = resolve));
  const input = {
    description: 'Research',
    prompt: 'SUBTASK',
    subagent_type: 'general-purpose',
    run_in_background: true,
  };
  claude.fake.respond((request) => {
    // Sub-agents have a conversation of their own, in which only their task stands.
    if (!asks(request, 'Start research'))
      return { text: 'Found it', ...(asks(request, 'SUBTASK') && { delay: researched }) };
    // The first request has no tool result and gets the call that starts the sub-agent. The second
    // carries the result of that call and gets "It runs.", which ends the turn.
    return asks(request, 'tool_result') ? { text: 'It runs.' } : { tools: [{ name: 'Agent', input }] };
  });
  const turn = await runTurn(agent, 'Start research');
  return ofType(turn, 'task_backgrounded')[0]!.taskId;
}

it('keeps a sub-agent alive between turns and tells of its end', async () => {
  const taskId = await startResearch();
  expect(agent.isProcessing()).toBe(false);
  endResearch();
  await vi.waitFor(() => expect(events.map(({ type }) => type)).toContain('task_completed'));
  expect(events).toContainEqual(expect.objectContaining({ type: 'task_completed', taskId, status: 'completed' }));
  // The order counts too: the sub-agent stops before its task is reported as completed.
  expect(events.map(({ type }) => type)).toEqual(['subagent_started', 'subagent_stopped', 'task_completed']);
});

it("gives the user's message its own answer while the SDK answers to a finished task", async () => {
  await startResearch();
  // Only a request that holds the user's words gets "Yours". If the turn picked up the answer to
  // the finished task instead, its last text would read "Of the task".
  claude.fake.respond((request) => ({ text: asks(request, 'And now?') ? 'Yours' : 'Of the task', pace: 20 }));
  endResearch();
  await vi.waitFor(() => expect(events.map(({ type }) => type)).toContain('task_completed'));
  const turn = await runTurn(agent, 'And now?');
  expect(ofType(turn, 'complete')).toHaveLength(1);
  expect(ofType(turn, 'text_complete').at(-1)?.text).toBe('Yours');
  // The user's message must stand in the conversation once, so it wasn't sent again to get its own
  // answer.
  expect(lastConversation(claude.fake).filter((line) => line.includes('And now?'))).toHaveLength(1);
});

it('changes the model and the thinking level without ending a running task, and stops a task alone', async () => {
  const taskId = await startResearch();
  // The second value is read before the loop changes anything, so the agent ends on the model it
  // began with.
  for (const model of ['claude-sonnet-4-6', agent.getModel()]) {
    agent.setModel(model);
    await runTurn(agent, 'Who are you?');
    expect(claude.fake.requests.at(-1)?.body.model).toBe(model);
  }
  for (const level of ['low', 'medium'] as const) {
    agent.setThinkingLevel(level);
    await runTurn(agent, 'Think again');
    expect(claude.fake.requests.at(-1)?.body.output_config).toMatchObject({ effort: level });
  }
  // Had a change restarted the process, the task would have ended and more events would stand
  // here.
  expect(events.map(({ type }) => type)).toEqual(['subagent_started']);
  await agent.stopTask(taskId);
  await vi.waitFor(() => expect(events).toContainEqual(expect.objectContaining({ taskId, status: 'stopped' })));
});

it('ends sub-agents between turns without setting the model to work', async () => {
  await startResearch();
  claude.fake.respond(() => ({ text: 'Done' }));
  // Marks where the requests of this part begin, since earlier ones stay in the shared list.
  const before = claude.fake.requests.length;
  agent.stopSubagents();
  await vi.waitFor(() => expect(events.map(({ type }) => type)).toContain('task_completed'));
  await runTurn(agent, 'And now?');
  // The sub-agent's own first request may still be on its way.
  const ofAgent = claude.fake.requests.slice(before).filter((request) => asks(request, 'Start research'));
  // Requests with "Start research" belong to the main conversation. Each one after the mark must
  // also hold "And now?", or the model was set to work by the stop itself.
  expect(ofAgent.filter((request) => !asks(request, 'And now?'))).toEqual([]);
});

it('keeps a sub-agent at work while the user is asked something', async () => {
  await startResearch();
  // Stands in for an owner that ends the turn when a question is asked, without stopping what runs
  // in the background.
  agent.onQuestionAsked = () => agent.interruptForHandoff('question_asked');
  const ask = { name: 'mcp__session__AskUser', input: { question: 'Which?' } };
  claude.fake.respond((request) => (asks(request, 'This one') ? { text: 'Thanks' } : { tools: [ask] }));
  await runTurn(agent, 'And now?');
  expect(ofType(await runTurn(agent, 'This one'), 'text_complete').at(-1)?.text).toBe('Thanks');
  endResearch();
  // The status "completed" shows that the sub-agent got its answer and was not stopped by the
  // handoff.
  await vi.waitFor(() => expect(events).toContainEqual(expect.objectContaining({ status: 'completed' })));
});

it('has a sub-agent hand its question to the agent that can ask the user', async () => {
  agent.onQuestionAsked = vi.fn();
  const ask = { name: 'mcp__session__AskUser', input: { question: 'Which?' } };
  const input = { description: 'Look', prompt: 'FIND IT', subagent_type: 'general-purpose', run_in_background: false };
  claude.fake.respond((request) => {
    // The main conversation is checked first, because its history also holds "FIND IT" once it has
    // called the sub-agent. Four answers follow: the call, the sub-agent's question, its "Ask them
    // which" after being told to hand the question on, and the main agent's "Which?".
    if (asks(request, 'Start asking')) {
      return asks(request, 'Ask them which') ? { text: 'Which?' } : { tools: [{ name: 'Agent', input }] };
    }
    const isFirst = asks(request, 'FIND IT') && !asks(request, 'answer with what you need from them');
    return isFirst ? { tools: [ask] } : { text: 'Ask them which' };
  });
  expect(ofType(await runTurn(agent, 'Start asking'), 'text_complete').at(-1)?.text).toBe('Which?');
  expect(agent.onQuestionAsked).not.toHaveBeenCalled();
});

// The functions read the agent when they are called, so they get the one made for the test and not
// the still unset variable.
it.each([
  ['once where the message runs again', () => agent.forceAbort('source_activated'), 1],
  ['never after a stop', () => agent.forceAbort(), 0],
])('tells the model to start a sub-agent again that ended with the turn: %s', async (_when, end, times) => {
  await startResearch();
  // Resolves when the request has arrived, so the abort hits a turn that is under way. The stalled
  // answer keeps it from ending by itself.
  const asked = Promise.withResolvers<void>();
  claude.fake.respond(() => {
    asked.resolve();
    return { text: 'It takes long', stallAfter: 1 };
  });
  const turn = runTurn(agent, 'And now?');
  await asked.promise;
  end();
  await turn;
  claude.fake.respond(() => ({ text: 'Done' }));
  // Two more turns, because a notice that was repeated with each message would show only in the
  // second.
  for (const message of ['Go on', 'And on']) await runTurn(agent, message);
  // The last request carries the whole history, so counting in it covers both turns.
  const heard = JSON.stringify(claude.fake.requests.at(-1)?.body.messages);
  expect(heard).toMatch(/Research\W+was stopped/);
  expect(heard.match(/Start them again.{0,60}Research/g) ?? []).toHaveLength(times);
});
