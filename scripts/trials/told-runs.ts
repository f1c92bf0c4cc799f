/*
 * Brings runs of a task and of three kinds of automation into their various states and checks that
 * the places that tell of a run agree with it. `next` chooses the model's answer and is shared, as
 * are `places` and the counter `told`, so the trials go one after the other. A state is looked up
 * in `TASK` or in `MARKS` and `notes`, which hold the words expected in the windows, the
 * notifications and on the phone. A crash during a run gives the interrupted state, after which a
 * run is resumed.
 */
import type { AutomationHistoryEntry } from '@velto/shared/protocol/automations';
import type { TaskCreateResult, TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import type { ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import type { Page } from 'playwright-core';
import { Places } from '../lib/told/places.ts';
import { settle } from '../lib/settle.ts';

type State = 'completed' | 'failed' | 'running' | 'stopped' | 'waiting' | 'interrupted' | 'skipped';

/**
 * Model answers by the state that they should lead to. The states `stopped`, `interrupted` and
 * `skipped` have none, because no answer brings them about.
 */
const ANSWERS = {
  completed: { text: 'All fine.' },
  failed: { status: 400, errorMessage: 'The model refused' },
  running: { text: 'This begins and never ends', stallAfter: 1 },
  waiting: { tools: [{ name: 'mcp__session__AskUser', input: { question: 'Which one?', options: ['A', 'B'] } }] },
} satisfies Partial<Record<State, ScriptedTurn>>;
type Asked = keyof typeof ANSWERS;

const places = new Places();
/**
 * Read anew at each model request, so a change also affects a run that is already going on.
 */
let next: Asked = 'completed';
let told = 0;

export default async function run(): Promise<string[]> {
  try {
    await places.start(({ body }) => {
      // A request without tools is answered with a fixed title, so that it does not get the
      // failure or the endless answer meant for the run.
      if (!(body.tools as unknown[] | undefined)?.length) return { text: 'A title' };
      // Any request that mentions a verdict passes, which leaves the outcome of the run to `next`
      // alone.
      return JSON.stringify(body.messages).includes('VERDICT') ? { text: 'VERDICT: PASS' } : ANSWERS[next];
    });
    await task();
    for (const kind of Object.keys(KINDS) as Kind[]) await automation(kind);
    await afterCrash();
    return [`${told} times, two windows, the notifications and a phone said what the run itself did`];
  } finally {
    await places.end();
  }
}

// A task: its tile, its row, its details, the phone that has its chat, and the notifications.

const TASK: Partial<Record<State, { badge: string; run: string; note?: string; phone?: string }>> = {
  completed: { badge: 'Done', run: 'Done', note: 'Done', phone: '✅ The task is done' },
  failed: { badge: 'Needs review', run: 'Failed', note: 'Failed', phone: '❌ The task has failed' },
  running: { badge: 'Running', run: 'Running' },
  stopped: { badge: 'To do', run: 'Cancelled', note: 'Cancelled' },
  waiting: { badge: 'Needs review', run: 'Paused', note: 'Approval needed', phone: '⏸ The task waits' },
  interrupted: { badge: 'Interrupted', run: 'Interrupted', phone: '⏹ Velto was closed' },
};

/**
 * Gives the whole text of the first matching row. `agreeOnTask` then looks for the badge among its
 * lines.
 */
const badgeOf = (row: string) => (window: Page) =>
  window
    .getByRole(row as 'article')
    .filter({ hasText: 'letter' })
    .first()
    .innerText();

/**
 * The recorded status is read once and not waited for, so the run has to be in this state when the
 * method is called.
 */
async function agreeOnTask(state: State): Promise<void> {
  const { badge, run: pill, note, phone } = TASK[state]!;
  const [latest] = await places.here<TaskRunSnapshotDto[]>('getLatestTaskRuns');
  // The record says `paused` for a run that waits for approval; the other states have the same
  // name in both.
  const recorded = state === 'waiting' ? 'paused' : state;
  if (latest?.status !== recorded) throw new Error(`The run is ${latest?.status}, and not ${recorded}`);
  // Gives just the badge when it stands on a line of its own, so other text in the row does no
  // harm. Otherwise the full text comes back, which cannot equal the badge unless it is the badge.
  const has = (read: (window: Page) => Promise<string>) => async (window: Page) =>
    (await read(window)).split('\n').includes(badge) ? badge : await read(window);
  await places.go('board');
  await places.agree('the tile', badge, has(badgeOf('article')));
  const title = (window: Page) =>
    window.getByRole('article', { name: 'letter' }).getByRole('button', { name: 'letter' });
  for (const window of places.windows) await title(window).click();
  const details = (window: Page) => window.getByRole('group', { name: 'Latest run' });
  await places.agree('the details', pill, (window) => details(window).getByText(pill, { exact: true }).innerText());
  // The dialog is closed again so that it does not cover the board when the next state is checked.
  for (const window of places.windows) await window.getByRole('dialog').getByRole('button', { name: 'Close' }).click();
  // Only what `TASK` names is listened for: `running` has neither a note nor a text for the phone,
  // and `interrupted` has only the latter.
  if (note) await places.hears('notes', `letter | ${note}`);
  if (phone) await places.hears('phone', phone);
  told++;
}

async function task(): Promise<void> {
  // The fields of `node` are laid over the plain step, so `{ approval: true }` gives the same task
  // with a gate. JSON passes as YAML here.
  const yaml = (node: object) =>
    JSON.stringify({ id: 'letter', title: 'letter', goal: 'G', nodes: [{ id: 'a', prompt: 'Work', ...node }] });
  const made = await places.here<TaskCreateResult>('createTask', { yaml: yaml({}) });
  const { slug, orchestratorSessionId } = made;
  // The phone has to be paired before the first run, since the first state already expects a
  // message there.
  await places.pair(orchestratorSessionId);
  const begin = (answer: Asked) => {
    // Set before the run starts, or its first request could still get the answer of the run
    // before.
    next = answer;
    return places.here<TaskRunSnapshotDto>('runTask', { slug, orchestratorSessionId });
  };
  const until = (status: string) =>
    settle(async () => {
      const [latest] = await places.here<TaskRunSnapshotDto[]>('getLatestTaskRuns');
      return latest?.status !== status && `The run is ${latest?.status}, and not ${status}`;
    });
  // `running` has to come last: its answer never ends, and the `/stop` from the phone needs a run
  // that is still going on.
  for (const state of ['completed', 'failed', 'running'] as const) {
    await begin(state);
    await until(state);
    await agreeOnTask(state);
  }
  places.write('/stop');
  await until('stopped');
  await places.hears('phone', 'Stopped.');
  await agreeOnTask('stopped');
  // A new endless run, so that the crash finds one at work.
  await begin('running');
  await agreeOnTask('running');
  await places.crash();
  await agreeOnTask('interrupted');
  // Without this the resumed run would again get the answer that never ends, and the wait for
  // `completed` would fail.
  next = 'completed';
  const [cutOff] = await places.here<TaskRunSnapshotDto[]>('getLatestTaskRuns');
  await places.here('resumeTask', slug, cutOff!.runId);
  await until('completed');
  await agreeOnTask('completed');
  // Saves the task again with a gate and in the same chat, so the phone that was paired with that
  // chat still hears of it.
  await places.here('createTask', { yaml: yaml({ approval: true }), attachToExistingSession: orchestratorSessionId });
  const gated = await begin('completed');
  // The model would complete the step at once, so it is the missing approval that holds this run.
  await until('paused');
  await agreeOnTask('waiting');
  await places.here('approveTaskNode', slug, gated.runId, 'a', 'approved');
  await until('completed');
  await agreeOnTask('completed');
}

// An automation of each kind: its history, and the notifications.

const MARKS: Record<State, string> = {
  completed: 'Completed',
  failed: 'Failed',
  running: 'Running',
  stopped: 'Stopped',
  waiting: 'Waiting for your answer',
  interrupted: 'Interrupted',
  skipped: 'Skipped',
};

/**
 * What differs from one kind of automation to the next; the loop in `automation` is the same for
 * all.
 */
interface KindOfRun {
  notes: Partial<Record<State, string>>;
  action(): Promise<object>;
  stop(entry: AutomationHistoryEntry): Promise<unknown>;
  /** A question ends a flow, which nobody could answer. */
  whenAsking?: State;
}

const KINDS = {
  prompt: {
    notes: {
      completed: 'All fine.',
      failed: 'Invalid Request',
      stopped: 'Response interrupted',
      waiting: 'Which one?',
    },
    action: async () => ({ type: 'prompt', prompt: 'Work' }),
    stop: ({ sessionId }) => places.call('cancelProcessing', sessionId, false),
  },
  flow: {
    notes: { completed: 'ended | Completed', failed: 'ended | Failed', stopped: 'ended | Stopped' },
    async action() {
      const steps = [{ id: 'a', prompt: 'Work' }];
      const yaml = JSON.stringify({ id: 'news', title: 'News', description: '', steps });
      // The flow has to be saved first, because the action refers to it only by its id, `news`.
      await places.here('saveFlow', { yaml, isNew: true });
      return { type: 'flow', flow: 'news' };
    },
    stop: ({ flow }) => places.here('stopFlow', flow!.slug, flow!.runId),
    whenAsking: 'failed',
  },
  frame: {
    notes: { waiting: 'Needs your answer' },
    async action() {
      const { id } = await places.here<{ id: string }>('createAirCanvas', 'Plan');
      const canvas = await places.here<{ blocks: object[] }>('getAirCanvas', id);
      const card = { id: 'card', prompt: 'Work', x: 0, y: 0, enabled: true, status: 'idle', createdAt: 1 };
      const frames = [{ id: 'frame', blockIds: ['card'], createdAt: 1 }];
      // Keeps the rest of the canvas and puts one card into one frame. The action names the frame
      // as its `group`, while `stop` cancels the card inside it.
      await places.here('saveAirCanvas', id, { ...canvas, blocks: [card], frames });
      return { type: 'air', canvas: id, group: 'frame' };
    },
    stop: ({ air }) => places.here('cancelAirBlock', air!.canvas, 'card'),
  },
} satisfies Record<string, KindOfRun>;
type Kind = keyof typeof KINDS;

/**
 * Asks for a single entry of the history. The kind can be passed as the id because `automation`
 * creates each automation with its kind as the id.
 */
const lastOf = async (kind: Kind) => (await places.here<AutomationHistoryEntry[]>('getAutomationHistory', kind, 1))[0]!;

/**
 * Pass `false` for `isNews` when the state is reached without a new notification; the history is
 * still checked.
 */
async function agreeOnHistory(kind: Kind, state: State, isNews = true): Promise<void> {
  await places.go('automations');
  for (const window of places.windows) await window.getByRole('option', { name: new RegExp(`^${kind}`) }).click();
  // The history shows the state as an image, so its label is read. `String` turns a missing label
  // into `null` as text, which matches no mark.
  const mark = (window: Page) => window.getByRole('list').getByRole('img').first().getAttribute('aria-label');
  await places.agree(`the history of a ${kind}`, MARKS[state], async (window) => String(await mark(window)));
  const note = (KINDS[kind] as KindOfRun).notes[state];
  if (note && isNews) await places.hears('notes', note);
  told++;
}

async function tryOut(kind: Kind, answer: Asked): Promise<void> {
  next = answer;
  const { automations } = await places.here<{ automations: { LabelAdd: { id: string; actions: object[] }[] } }>(
    'getAutomations',
  );
  // Takes the actions as they were saved, so the test run does what the stored automation holds.
  // The automation has to exist by then.
  const { actions } = automations.LabelAdd.find(({ id }) => id === kind)!;
  const automation = { automationId: kind, automationName: kind, permissionMode: 'allow-all', actions };
  await places.call('testAutomation', { workspaceId: places.workspaceId, ...automation });
}

async function automation(kind: Kind): Promise<void> {
  // Only the flow sets `whenAsking`, to `failed`; for the others a question leaves the run
  // waiting.
  const { action, stop, whenAsking = 'waiting' }: KindOfRun = KINDS[kind];
  await places.here('createAutomation', 'LabelAdd', { id: kind, name: kind, actions: [await action()] });
  // A prompt goes through completed, failed, waiting, stopped, running and stopped. A flow ends as
  // failed at the question, so it is stopped only once, while running.
  for (const answer of ['completed', 'failed', 'waiting', 'running'] as const) {
    await tryOut(kind, answer);
    await agreeOnHistory(kind, answer === 'waiting' ? whenAsking : answer);
    if (answer !== 'waiting' && answer !== 'running') continue;
    // The question has already ended this run, so there is nothing left to stop.
    if (answer === 'waiting' && whenAsking !== 'waiting') continue;
    await stop(await lastOf(kind));
    // The turn that asked had ended before.
    await agreeOnHistory(kind, 'stopped', answer === 'running');
  }
}

async function afterCrash(): Promise<void> {
  const kinds = Object.keys(KINDS) as Kind[];
  // All kinds are set running before the one crash, so that each has an unfinished run for it to
  // cut off.
  for (const kind of kinds) {
    await tryOut(kind, 'running');
    await agreeOnHistory(kind, 'running');
  }
  await places.crash();
  for (const kind of kinds) await agreeOnHistory(kind, 'interrupted');
  // Has to change before the flow is resumed, because `tryOut` left the endless answer in place.
  next = 'completed';
  // `lastOf` gives the run that the crash cut off, and its slug and run id tell `resumeFlow` which
  // one goes on.
  const { flow } = await lastOf('flow');
  await places.here('resumeFlow', flow!.slug, flow!.runId);
  await agreeOnHistory('flow', 'completed');
}
