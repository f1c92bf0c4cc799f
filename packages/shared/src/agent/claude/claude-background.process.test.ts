import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { RecordedRequest, ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import type { BackgroundEvent } from '../backend/types.ts';
import { setPermissionMode } from '../../permissions/mode-manager.ts';
import type { ClaudeAgent } from './claude-agent.ts';
import { lastConversation, ofType, runTurn, startClaudeFixture, type ClaudeFixture } from './claude-fixture.ts';

let claude: ClaudeFixture;
let agent: ClaudeAgent;
let events: BackgroundEvent[] = [];

beforeAll(async () => {
  claude = await startClaudeFixture();
  agent = claude.createAgent();
  agent.onBackgroundEvent = (event) => {
    if (event.type !== 'subagent_step' && event.type !== 'unprompted_turn') events.push(event);
  };
  setPermissionMode('session', 'allow-all');
});
afterAll(() => claude.dispose());

const asks = (request: RecordedRequest, text: string) => JSON.stringify(request.body.messages).includes(text);
const task = (prompt: string): ScriptedTurn['tools'] => [
  {
    name: 'Agent',
    input: { description: 'Research', prompt, subagent_type: 'general-purpose', run_in_background: true },
  },
];

/** Sub-agents have a conversation of their own, in which only their task stands. */
function answerSubagentsAfter(delay: number) {
  claude.fake.respond((request) =>
    asks(request, 'SUBTASK') && !asks(request, 'Start research')
      ? { text: 'Found it', delay }
      : { text: 'Main answer' },
  );
}

it('keeps a sub-agent alive between turns and tells of its end', async () => {
  answerSubagentsAfter(150);
  claude.fake.script({ tools: task('SUBTASK one') }, { text: 'It runs.' });
  const turn = await runTurn(agent, 'Start research');
  const started = ofType(turn, 'task_backgrounded')[0];
  expect(started?.taskId).toBeTruthy();
  expect(agent.isProcessing()).toBe(false);
  await vi.waitFor(() => expect(events.map(({ type }) => type)).toContain('task_completed'), 5000);
  expect(events).toContainEqual(
    expect.objectContaining({ type: 'task_completed', taskId: started?.taskId, status: 'completed' }),
  );
  expect(events.map(({ type }) => type)).toEqual(['subagent_started', 'subagent_stopped', 'task_completed']);
});

it("gives the user's message its own answer while the SDK answers to a finished task", async () => {
  events = [];
  answerSubagentsAfter(50);
  claude.fake.script({ tools: task('SUBTASK two') }, { text: 'It runs.' });
  const first = await runTurn(agent, 'Start research again');
  // The task may end before the turn that started it does; then the turn itself tells.
  const told = () => [...first, ...events].map(({ type }) => type);
  await vi.waitFor(() => expect(told()).toContain('task_completed'), 5000);
  claude.fake.respond((request) => ({ text: asks(request, 'And now?') ? 'Yours' : 'Of the task', pace: 20 }));
  const turn = await runTurn(agent, 'And now?');
  expect(ofType(turn, 'complete')).toHaveLength(1);
  expect(ofType(turn, 'text_complete').at(-1)?.text).toBe('Yours');
  expect(lastConversation(claude.fake).filter((line) => line.includes('And now?'))).toHaveLength(1);
});

it('changes the model without ending a running task, and stops a task alone', async () => {
  events = [];
  answerSubagentsAfter(60_000);
  claude.fake.script({ tools: task('SUBTASK three') }, { text: 'It runs.' });
  const taskId = ofType(await runTurn(agent, 'Start research last'), 'task_backgrounded')[0]?.taskId;
  agent.setModel('claude-sonnet-4-6');
  await runTurn(agent, 'Who are you?');
  expect(claude.fake.requests.at(-1)?.body.model).toBe('claude-sonnet-4-6');
  expect(events.map(({ type }) => type)).toEqual(['subagent_started']);
  await agent.stopTask(taskId as string);
  await vi.waitFor(() => expect(events).toContainEqual(expect.objectContaining({ taskId, status: 'stopped' })), 5000);
});
