/*
 * Drives stored automations, their history and external triggers through a running engine. A test
 * stores a matcher, causes an event through the session manager or a request to the trigger host,
 * and then looks at the history, the sessions or the requests that a local server received. Runs
 * go on after the call that set them off, so outcomes are polled with `until`. The scripted agent
 * picks its behaviour by the exact text of the message, which makes prompts such as "Fail" and
 * "Hang" switches. `handlers` and `servers` are shared by the helpers and renewed before each
 * test; one that restarts the engine has to assign the new handlers back.
 */
import { createHmac } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { createCanvas } from '@velto/shared/air/storage/index';
import { readAutomationHistory } from '@velto/shared/automations/history/store';
import { RetryScheduler } from '@velto/shared/automations/webhooks/retry-scheduler';
import type {
  AutomationHistoryEntry,
  ReplayAutomationResult,
  TestAutomationResult,
  TriggerView,
} from '@velto/shared/protocol/automations';
import { addSource } from '@velto/shared/sources/source-fixture';
import { logPlaceOf } from '@velto/shared/workspaces/git-ignore';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { until } from '@velto/test-kit/waiting';
import { quote } from '@velto/shared/i18n/say';
import { createTriggerHost } from '../../triggers/host.ts';
import { startHandlers, type TestHandlers } from '../handlers-fixture.ts';

let handlers: TestHandlers;
let servers: Server[];
/**
 * A function and not a value, because a restart in the middle of a test replaces `handlers`; a
 * manager kept from before would belong to the closed engine.
 */
const manager = () => handlers.engine.manager;
const root = () => manager().getWorkspaces()[0]!.rootPath;
/**
 * Puts the workspace id in front of the other arguments. `automations:test` takes it inside its
 * payload instead, so the tests reach that channel through `handlers.call`.
 */
const call = <T>(channel: string, ...args: unknown[]) =>
  handlers.call<T>(channel, handlers.engine.workspaceId, ...args);
/**
 * The raw entries in the order in which they were written, so one run can have several. The
 * channel `automations:getHistory` folds those into one for each run and puts the newest first,
 * and many tests depend on that difference.
 */
const history = () => readAutomationHistory(root());
const prompt = (words: string) => [{ type: 'prompt', prompt: words }];

const start = () =>
  startHandlers(async function* ({ agent, message, stopped }) {
    // Leaves before the Stop event and `complete`, so such a turn ends only by being stopped. That
    // gives a test time to cut it off.
    if (message === 'Hang') return await stopped;
    if (message === 'Ask')
      agent.onQuestionAsked?.({ sessionId: '', requestId: 'q', question: 'Which one?', allowFreeText: true });
    if (message === 'May I?') {
      // Two requests, so that a run is still waiting for its user after the first has been
      // answered. The turn goes on once the answer to `q` has reached the agent, which is why the
      // tests answer `p` first and `q` last.
      for (const requestId of ['p', 'q']) {
        agent.onPermissionRequest?.({ requestId, toolName: 'Bash', command: 'ls', description: '' });
      }
      await until(() => expect(agent.calls).toContain('respondToPermission q true false'));
    }
    // The error does not end the turn here: the Stop event and `complete` still follow. A run
    // therefore has to be recorded as failed because of the error, even though its turn completes.
    if (message === 'Fail') yield { type: 'error', message: quote<string>('The model refused').words };
    else yield { type: 'text_complete', text: 'Done' };
    // The agent raises Stop itself, with its own session's id. Sessions that an automation started
    // come through here as well, which is what could make an automation on "Stop" set itself off.
    const { automationSystem, session } = agent.config!;
    await automationSystem!.executeAgentEvent('Stop', {}, undefined, { sessionId: session?.id });
    yield { type: 'complete' };
  });

beforeEach(async () => {
  // Done here and not in `start`, because a test that restarts calls `start` again and must find
  // the same workspace on the disk.
  freshConfigFolder();
  servers = [];
  handlers = await start();
});
afterEach(async () => {
  await handlers.close();
  // `close` alone waits for open connections to end, and some tests leave a response or a stream
  // open on purpose. Those are cut off here.
  for (const server of servers) server.close().closeAllConnections();
});

/**
 * Port 0 lets the system choose a free port, which is known only once the server listens; hence
 * the wait before `address()`. The server is put into `servers` before that wait, so it is closed
 * after the test in either case.
 */
async function listen(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  servers.push(server);
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * Stores the matcher under the id "one" unless it brings its own, and returns when the summary
 * counts exactly one automation. It suits a single automation in a workspace; a second call in the
 * same test would wait for a count that is already 2.
 */
async function automate(event: string, matcher: object): Promise<void> {
  await call('automations:create', event, { id: 'one', ...matcher });
  await until(() =>
    expect(manager().getWorkspaceAutomationSummary(handlers.engine.workspaceId).automationCount).toBe(1),
  );
}

it('starts one session on "Stop", which does not set itself off', async () => {
  await automate('Stop', { name: 'Review', actions: prompt('Look at $VELTO_SESSION_ID') });
  const { id } = await manager().createSession(handlers.engine.workspaceId);
  await handlers.engine.ask(id, 'Hello');
  await until(() => expect(history()).not.toEqual([]));
  // Skips the session that was asked. The second is the one that the automation started, and a
  // third would mean that the Stop of that one had set the automation off again.
  const [, started, ...more] = manager().getSessions();
  expect(more).toEqual([]);
  expect(started).toMatchObject({ name: 'Review', permissionMode: 'safe' });
  // The variable stands for the session whose turn stopped, not for the new one. `toMatchObject`
  // also compares the length of arrays, here and below, so this says that there is exactly one
  // entry.
  expect(history()).toMatchObject([{ ok: true, sessionId: started!.id, prompt: `Look at ${id}` }]);
});

it('records a turn that failed as a failure', async () => {
  await automate('FlagChange', { actions: prompt('Fail') });
  // The flagged session only supplies the event and never runs a turn. The turn that fails is that
  // of the session which the automation starts with "Fail" as its message.
  await manager().flagSession((await manager().createSession(handlers.engine.workspaceId)).id);
  await until(() => expect(history()).toMatchObject([{ ok: false, error: 'The model refused' }]));
});

it('records a turn that had to do without the connector that it is about as a failure', async () => {
  addSource(root(), { isAuthenticated: false, mcp: { url: 'https://a.test/mcp', authType: 'oauth' } });
  // This prompt has no branch in the scripted agent, so the turn itself ends with "Done". The
  // failure comes only from the mentioned source, which is not signed in.
  await automate('FlagChange', { actions: prompt('Read @tracker') });
  await manager().flagSession((await manager().createSession(handlers.engine.workspaceId)).id);
  const error = '"Tracker" could not be connected, so the answer has to do without it.';
  await until(() => expect(history()).toMatchObject([{ ok: false, error }]));
});

it('shows a tried prompt as started, and then what became of it', async () => {
  // No automation is stored here. The payload carries the actions itself, and the id only says
  // under which automation the history files them.
  const payload = { workspaceId: handlers.engine.workspaceId, automationId: 'one', actions: prompt('Fail') };
  const { actions } = await handlers.call<TestAutomationResult>('automations:test', payload);
  const { sessionId } = actions[0] as { sessionId: string };
  // Two raw entries belong to one run: the first says that it started, the second how it ended.
  // The channel below shows just the later one, matched by its session.
  await until(() => expect(history()).toMatchObject([{ ok: true }, { ok: false, error: 'The model refused' }]));
  expect(await call('automations:getHistory', 'one')).toMatchObject([{ ok: false, sessionId }]);
});

it('shows a tried prompt that waited for its user as done in the end', async () => {
  const payload = { workspaceId: handlers.engine.workspaceId, automationId: 'one', actions: prompt('May I?') };
  const { actions } = await handlers.call<TestAutomationResult>('automations:test', payload);
  const { sessionId } = actions[0] as { sessionId: string };
  // The second entry is written because the run waits for a permission. With the outcome after the
  // two answers that makes three raw entries, still shown as a single run.
  await until(() => expect(history()).toMatchObject([{ ok: true }, { ok: false }]));
  for (const requestId of ['p', 'q']) manager().respondToPermission(sessionId, requestId, true, false);
  await until(() => expect(history()).toHaveLength(3));
  expect(await call('automations:getHistory', 'one')).toMatchObject([{ ok: true, sessionId }]);
});

it('records a run that waits for its user as that, until it ends', async () => {
  const asked = { ok: false, error: expect.stringContaining('asked you') };
  const shown = () => call<AutomationHistoryEntry[]>('automations:getHistory', 'one', 5);
  await automate('FlagChange', { actions: [...prompt('Ask'), ...prompt('May I?')] });
  await manager().flagSession((await manager().createSession(handlers.engine.workspaceId)).id);
  await until(async () => expect(await shown()).toMatchObject([asked, asked]));
  await until(() => expect(history()).toHaveLength(2));
  // Both runs wait in the same way and may stand in either order, so the one to answer is found by
  // its prompt.
  const { sessionId = '' } = (await shown()).find(({ prompt: text }) => text === 'May I?')!;
  for (const requestId of ['p', 'q']) manager().respondToPermission(sessionId, requestId, true, false);
  const ended = expect.objectContaining({ ok: true, sessionId });
  await until(() => expect(history().filter((entry) => entry.sessionId === sessionId)).toHaveLength(2));
  // The run that has just ended moves to the front, as its entry is the newest. The one that still
  // waits for an answer is therefore at index 1 in the lines below.
  expect(await shown()).toEqual([ended, expect.objectContaining(asked)]);
  const { sessionId: asking = '' } = (await shown())[1]!;
  // The turn that asked is already complete, since the scripted agent does not wait after "Ask",
  // yet its run counts as waiting. Cancelling has to settle that run too, and has done so by the
  // time the call returns.
  await manager().cancelProcessing(asking);
  expect((await shown())[1]).toMatchObject({ ok: false, state: 'stopped' });
});

it.each(['stop', 'quit'])('records a turn that a %s cut off as a failure', async (how) => {
  await automate('FlagChange', { actions: prompt('Hang') });
  await manager().flagSession((await manager().createSession(handlers.engine.workspaceId)).id);
  // The cut must hit a turn that is under way, so this waits until the agent has the message. It
  // is the first agent because the flagged session was never asked anything.
  await until(() => expect(handlers.engine.agents[0]?.calls).toContain('chat Hang'));
  // After a quit a new engine starts on the same folder, so the checks below read what the old one
  // left on the disk. Both ways give the same error text and differ only in `state`.
  if (how === 'stop') await manager().cancelProcessing(handlers.engine.agents[0]!.config!.session!.id);
  else handlers = await handlers.close().then(start);
  const error = 'Interrupted before it had finished.';
  const said = { [error]: { key: 'engine.automation.interrupted' } };
  await until(() => expect(history()).toMatchObject([{ ok: false, error, said }]));
  const shown = () => call<AutomationHistoryEntry[]>('automations:getHistory', 'one');
  const [entry] = await shown();
  expect(entry).toMatchObject({ ok: false, state: how === 'stop' ? 'stopped' : 'interrupted' });
  // Going on in the same session completes the run that was cut off: the one entry shown turns
  // into a success, and no second one appears. In the "quit" case the tie between session and
  // automation has to survive the restart for that.
  await manager().sendMessage(entry!.sessionId!, 'Go on');
  await until(async () => expect(await shown()).toMatchObject([{ ok: true }]));
});

/** A canvas whose frame "g" has one card. */
function frameWith(prompt: string) {
  const canvas = createCanvas(root(), '');
  // The card's prompt reaches the scripted agent as its message, so "Fail" or "Hang" decides how
  // the frame's run ends.
  const card = { id: 'a', prompt, x: 0, y: 0, enabled: true, status: 'idle', createdAt: 0 } as const;
  const frames = [{ id: 'g', blockIds: ['a'], createdAt: 0 }];
  const place = { workspace: manager().getWorkspaces()[0]!, canvasId: canvas.id };
  manager().air.canvases.save(place, { ...canvas, blocks: [card], frames });
  return { type: 'air', canvas: canvas.id, group: 'g' };
}

it('shows a tried frame as running, and then what became of it', async () => {
  const payload = { workspaceId: handlers.engine.workspaceId, automationId: 'one', actions: [frameWith('Fail')] };
  const shown = () => call<AutomationHistoryEntry[]>('automations:getHistory', 'one');
  // Success here means only that the frame was started; how its run went shows up later in the
  // history. A frame that does not exist, as in the last step, is reported as a failure at once.
  expect(await handlers.call('automations:test', payload)).toMatchObject({ actions: [{ success: true }] });
  expect(await shown()).toMatchObject([{ state: 'running' }]);
  await until(async () => expect(await shown()).toMatchObject([{ ok: false, error: expect.any(String) }]));
  const lost = { ...payload, actions: [{ ...payload.actions[0]!, group: 'gone' }] };
  expect(await handlers.call('automations:test', lost)).toMatchObject({ actions: [{ success: false }] });
});

it.each(['flow', 'air'] as const)('records a run that a crash cut off as a failure: %s', async (type) => {
  // JSON is valid YAML, which spares an indented text. The flow is saved in the "air" case too,
  // where nothing uses it.
  const yaml = JSON.stringify({ id: 'f', title: 'F', description: '', steps: [{ id: 'a', prompt: 'Hang' }] });
  await call('flows:save', { yaml, isNew: true });
  const target = { flow: { flow: 'f', wait: true }, air: frameWith('Hang') }[type];
  await automate('FlagChange', { actions: [{ type, ...target }] });
  await manager().flagSession((await manager().createSession(handlers.engine.workspaceId)).id);
  await until(() => expect(handlers.engine.agents[0]?.calls).toContain('chat Hang'));
  // Imitates a crash with an orderly close. The list of open runs is read while the turn hangs;
  // after the close, the history that the quit wrote is removed and that list is put back. The
  // disk then looks as if the process had died in the middle of the turn, and the next start has
  // to write the failure from the list alone.
  const file = logPlaceOf(root(), 'automations-open-runs.jsonl');
  const left = readFileSync(file);
  await handlers.close();
  // A quit writes it down at once.
  await until(() => expect(history()).toHaveLength(1));
  rmSync(logPlaceOf(root(), 'automations-history.jsonl'));
  writeFileSync(file, left);
  handlers = await start();
  await until(() => expect(history()).toMatchObject([{ ok: false }]));
  expect(JSON.stringify(history())).toMatch(/interrupted/i);
});

it('lists a run that a crash has cut off by the time when it ran, though it is written down later', async () => {
  // The interrupted run has the earlier time, 1, but stands last in the file. Going by the file's
  // order, newest first, would put it at the top; going by `ts` gives 2 and then 1, which is the
  // order expected.
  const entries = [
    { id: 'one', ts: 2, ok: true },
    { id: 'one', ts: 1, ok: false, state: 'interrupted' },
  ];
  writeFileSync(
    logPlaceOf(root(), 'automations-history.jsonl'),
    entries.map((entry) => JSON.stringify(entry)).join('\n'),
  );
  expect(await call('automations:getHistory', 'one')).toEqual(entries);
});

it('has a request on the disk while it is under way, and no longer once it is answered', async () => {
  const waiting: ServerResponse[] = [];
  const url = await listen((_request, response) => void waiting.push(response));
  const queue = () => readFileSync(logPlaceOf(root(), 'automations-retry-queue.jsonl'), 'utf8');
  await automate('FlagChange', { actions: [{ type: 'webhook', url }] });
  await manager().flagSession((await manager().createSession(handlers.engine.workspaceId)).id);
  await until(() => expect(waiting).toHaveLength(1));
  // The receiver has the request but has not answered yet. It has to be in the queue by now, or a
  // crash at this point would lose it.
  expect(queue()).toContain(url);
  waiting[0]!.end();
  await until(() => expect(history()).toMatchObject([{ ok: true }]));
  expect(queue()).toBe('');
});

it('tells a slow receiver of a label once, and never of those of hidden sessions', async () => {
  const bodies: string[] = [];
  const waiting: ServerResponse[] = [];
  const url = await listen(async (request, response) => {
    bodies.push(await text(request));
    waiting.push(response);
  });
  await automate('LabelAdd', {
    actions: [{ type: 'webhook', url, body: { text: '$VELTO_SESSION_NAME $VELTO_LABEL' } }],
  });
  // This session has its label from its creation on, and flagging it must not make that label look
  // new. A label set later on a hidden session does raise the event, as the retry test further
  // down relies on.
  const hidden = await manager().createSession(handlers.engine.workspaceId, { hidden: true, labels: ['bug'] });
  await manager().flagSession(hidden.id);
  const { id } = await manager().createSession(handlers.engine.workspaceId, { name: 'A "B"' });
  await manager().setSessionLabels(id, ['bug']);
  await until(() => expect(bodies).toHaveLength(1));
  // A whole turn runs while the first request is still unanswered. It must not bring "bug" a
  // second time, and of the two labels set next only "design" is new.
  await handlers.engine.ask(id, 'Hello');
  await manager().setSessionLabels(id, ['bug', 'design']);
  await until(() => expect(bodies).toHaveLength(2));
  for (const response of waiting) response.end();
  await until(() => expect(history()).toHaveLength(2));
  // The session's name contains quotation marks. They have to be escaped when the variable is put
  // into the JSON body, or `JSON.parse` would throw here.
  expect(bodies.map((body) => JSON.parse(body).text)).toEqual(['A "B" bug', 'A "B" design']);
});

it('the hidden chat that edited an automation sets none off when it is done', async () => {
  const { engine } = handlers;
  await automate('SessionStatusChange', { matcher: 'done', actions: prompt('Look at $VELTO_SESSION_ID') });
  const edit = await manager().createSession(engine.workspaceId, { hidden: true, systemPromptPreset: 'mini' });
  await engine.ask(edit.id, 'Hello');
  // Waits until the hidden chat's status has really become "done", so that its change has happened
  // before the visible session makes the same one. The single history entry at the end then
  // belongs to the visible session.
  await until(() =>
    expect(
      manager()
        .getSessions()
        .find(({ id }) => id === edit.id)?.sessionStatus,
    ).toBe('done'),
  );
  const { id } = await manager().createSession(engine.workspaceId);
  await manager().setSessionStatus(id, 'done');
  await until(() => expect(history()).not.toEqual([]));
  expect(history()).toMatchObject([{ prompt: `Look at ${id}` }]);
});

it('raises nothing for what a session was before a restart', async () => {
  const { id } = await manager().createSession(handlers.engine.workspaceId, { labels: ['bug'] });
  await handlers.close();
  const log = logPlaceOf(root(), 'events.jsonl');
  // Removes what the first engine logged, so whatever is in the log afterwards was raised after
  // the restart.
  rmSync(log, { force: true });
  handlers = await start();
  await handlers.engine.ask(id, 'Hello');
  // The flag is the last thing to happen, so its line in the log shows that the events of the turn
  // before it have had their chance to be written. Without such a marker the check below could
  // pass by being early.
  await manager().flagSession(id);
  await until(() => expect(readFileSync(log, 'utf8')).toContain('FlagChange'));
  expect(readFileSync(log, 'utf8')).not.toMatch(/LabelAdd|ModeChange|StatusChange/);
});

it('keeps a request to a dead receiver over a quit, and sends it when it is due', async () => {
  let status = 503;
  const bodies: string[] = [];
  const url = await listen(async (request, response) => {
    bodies.push(await text(request));
    response.writeHead(status).end();
  });
  await automate('FlagChange', {
    actions: [{ type: 'webhook', url, bodyFormat: 'form', body: { on: '$VELTO_IS_FLAGGED' } }],
  });
  await manager().flagSession((await manager().createSession(handlers.engine.workspaceId)).id);
  await until(() => expect(bodies).not.toEqual([]));
  await handlers.close();
  await until(() => expect(history()).toMatchObject([{ ok: false, webhook: { statusCode: 503 } }]));
  handlers = await start();
  // Each call builds a new scheduler from the folder, so the request and its attempts can come
  // only from the disk. The minutes count from the present and not from the previous tick.
  const after = (minutes: number) => new RetryScheduler(root()).tick(Date.now() + minutes * 60_000);
  // Emptied in place, because the listener holds on to this same array.
  bodies.length = 0;
  for (const minutes of [4, 6, 20]) await after(minutes);
  status = 200;
  for (const minutes of [40, 200]) await after(minutes);
  // Of the five ticks two send: one of the first three, which gets 503, and one of the last two,
  // which gets 200. The others find nothing due, or nothing left to send.
  expect(bodies).toEqual(['on=true', 'on=true']);
  expect(history()[1]).toMatchObject({ ok: true, webhook: { attempts: 2 } });
});

it.each(['sha256=', 'HMAC '])(
  'runs a delivery signed with %j once, and nothing forged, repeated, unsigned or too large',
  async (mark) => {
    const host = createTriggerHost('127.0.0.1');
    host.connect(manager());
    const route = `${await listen(host.httpHandler)}/api/triggers/${handlers.engine.workspaceId}`;
    // The prefix is stored without its trailing space, while the header is sent as "HMAC "
    // followed by the digest. The check has to accept that space, and "sha256=" directly followed
    // by the digest as well.
    const auth = { kind: 'hmac-sha256', header: 'X-Signature', prefix: mark.trim() };
    // The event's type is put together from the header and the body: "issues" from `X-Kind` and
    // "opened" from `action` give `issues.opened`, and the trigger's id in front makes the subject
    // `git/issues.opened`.
    await call('triggers:save', { id: 'git', transport: 'webhook', auth, typeHeader: 'X-Kind', typePath: 'action' });
    await call('triggers:save', { id: 'open', transport: 'webhook' });
    const secret = await call<string>('triggers:rotateSecret', 'git');
    await automate('ExternalEvent', { actions: prompt('See $VELTO_SUBJECT') });
    // The body also asks for a wider permission mode. What a sender delivers must not decide that,
    // so the session checked at the end has to be in "safe" mode.
    const post = async (trigger: string, key: string, body = '{"action":"opened","permissionMode":"allow-all"}') => {
      const signature = `${mark}${createHmac('sha256', key).update(body).digest('hex')}`;
      // Every post carries the same delivery id. The refused ones before the valid pair must not
      // use it up, or the valid delivery would itself be answered as a duplicate.
      const headers = { 'x-signature': signature, 'x-kind': 'issues', 'x-github-delivery': 'first' };
      return (await fetch(`${route}/${trigger}`, { method: 'POST', headers, body })).text();
    };
    expect(await post('git', 'guess')).toBe('not found');
    expect(await post('open', secret)).toBe('not found');
    // `%zz` cannot be decoded as a percent escape. The host has to answer it like an unknown
    // trigger instead of failing on it.
    expect(await post('%zz', secret)).toBe('not found');
    expect(await post('git', secret, 'no json')).toBe('bad request');
    // The connection may be cut before the answer is read.
    expect(await post('git', secret, ' '.repeat(1024 * 1024 + 1)).catch(() => 'too large')).toBe('too large');
    // Sent at the same time, so the id has to be claimed before the other request can pass the
    // same check. Which of the two wins is open; hence the sorting.
    expect((await Promise.all([post('git', secret), post('git', secret)])).toSorted()).toEqual([
      'accepted',
      'duplicate',
    ]);
    await until(() => expect(history()).toMatchObject([{ ok: true, prompt: 'See git/issues.opened' }]));
    expect(manager().getSessions()).toMatchObject([{ permissionMode: 'safe' }]);
  },
);

it('takes an unsigned delivery from a program, and none from a web page or past a slip in "auth"', async () => {
  const host = createTriggerHost('0.0.0.0');
  host.connect(manager());
  const route = `${await listen(host.httpHandler)}/api/triggers/${handlers.engine.workspaceId}`;
  // Three of the four hold a slip: a capital in `Header`, an unknown `kind`, a capital in `Auth`.
  // Each has to shut its trigger, since ignoring the slip would turn a trigger meant to be signed
  // into an open one.
  const auths = {
    open: {},
    name: { auth: { kind: 'hmac-sha256', Header: 'x-signature' } },
    kind: { auth: { kind: 'hmac', header: 'x-signature' } },
    block: { Auth: { kind: 'hmac-sha256', header: 'x-signature' } },
  };
  const triggers = Object.entries(auths).map(([id, auth]) => ({ id, transport: 'webhook', ...auth }));
  writeFileSync(join(root(), 'triggers.json'), JSON.stringify({ triggers }));
  const post = async (id: string, headers = {}) =>
    (await fetch(`${route}/${id}`, { method: 'POST', headers, body: '{}' })).text();
  expect(await post('open')).toBe('accepted');
  // Browsers send an `Origin` header with a POST, and other programs usually do not. The text
  // "null" is what a browser sends for a page without an origin of its own, such as a sandboxed
  // frame, so it has to count as a web page too.
  for (const origin of ['https://elsewhere.example', 'null']) expect(await post('open', { origin })).toBe('not found');
  for (const id of ['name', 'kind', 'block']) expect(await post(id), id).toBe('not found');
  // A window that switches one off and on again sends back what it was shown.
  const shown = (await call<TriggerView[]>('triggers:get'))[1]!;
  await call('triggers:save', shown);
  expect(await post('name')).toBe('not found');
});

it('follows a stream, a socket and a poll, takes up edits, and lets go with the workspace', async () => {
  createTriggerHost('127.0.0.1').connect(manager());
  const resumedAfter: unknown[] = [];
  const url = await listen((request, response) => {
    if (request.url !== '/stream') return void response.end(JSON.stringify({ from: request.url?.slice(1) }));
    // `push` answers the new length, so the second connection is told apart while its
    // `last-event-id` is noted. The first is ended to force a reconnect; the second stays open so
    // that the trigger can settle as connected.
    const isAgain = resumedAfter.push(request.headers['last-event-id']) > 1;
    // One event over two `data` lines with CRLF endings; joined by a line break they form valid
    // JSON. It is sent again with the same id after the reconnect, yet "stream" may stand in the
    // history only once.
    response.write('id: 7\r\ndata: {"from":\r\ndata: "stream"}\r\n\r\n');
    if (!isAgain) response.end();
  });
  const sockets = new WebSocketServer({ server: servers[0] });
  const secret = await call<string>('triggers:rotateSecret', 'socket');
  sockets.on('connection', (socket, { headers }) => {
    if (headers.authorization === `Bearer ${secret}`) socket.send('{"from":"socket"}');
  });
  await automate('ExternalEvent', { actions: prompt('$VELTO_FROM') });
  // The capitals in "Http" here and "Ws" below are deliberate: the scheme of a URL is not
  // case-sensitive, so both must work like the usual spelling.
  await call('triggers:save', {
    id: 'stream',
    transport: 'subscription',
    url: `${url}/stream`.replace('http', 'Http'),
  });
  await call('triggers:save', { id: 'socket', transport: 'subscription', url: url.replace('http', 'Ws') });
  // 3e6 seconds are 3e9 milliseconds, more than the 2147483647 that a Node timer can hold; a
  // longer delay is cut to 1 ms and would poll without pause. The interval also ensures that "new"
  // can come only from the edit below and not from the next regular poll.
  await call('triggers:save', { id: 'poll', transport: 'poll', url: `${url}/old`, intervalSeconds: 3e6 });
  await until(() => expect(history()).toHaveLength(3));
  const poll = (await call<TriggerView[]>('triggers:get'))[2]!;
  // Sends back the whole view with a new name. That must not deliver "old" again, which the list
  // of prompts at the end would show.
  await call('triggers:save', { ...poll, name: 'News' });
  await until(async () => {
    const renamed = (await call<TriggerView[]>('triggers:get'))[2];
    expect(renamed).toMatchObject({ name: 'News', state: 'connected' });
  });
  await call('triggers:save', { ...poll, url: `${url}/new` });
  await until(async () => {
    expect(resumedAfter).toEqual([undefined, '7']);
    expect((await call<TriggerView[]>('triggers:get')).map(({ state }) => state)).toEqual(Array(3).fill('connected'));
    expect(
      history()
        .map((entry) => entry.prompt ?? '')
        .toSorted(),
    ).toEqual(['new', 'old', 'socket', 'stream']);
  });
  // The views sent back above carried fields that exist only for the window. They must not end up
  // in the stored configuration.
  expect(readFileSync(join(root(), 'triggers.json'), 'utf8')).not.toMatch(/hasSecret|state/);
  await manager().engine.lifecycle.closeWorkspace(handlers.engine.workspaceId);
  await until(() => expect(sockets.clients.size).toBe(0));
  expect(manager().getWorkspaceAutomationSummary(handlers.engine.workspaceId).schedulerRunning).toBe(false);
});

it("sends a trigger's secret to no other server than the one that it was made for", async () => {
  createTriggerHost('127.0.0.1').connect(manager());
  const asked: unknown[] = [];
  const answer: RequestListener = ({ headers }, response) => {
    asked.push([headers.host, headers.authorization]);
    response.end('{}');
  };
  const [first, second] = [await listen(answer), await listen(answer)];
  // Answers the requests that this one save caused, followed by the trigger's last error. `[[host,
  // header], undefined]` thus means one request and no error, and a lone text means that no
  // request was made.
  const save = async (url: string) => {
    asked.length = 0;
    await call('triggers:save', { id: 'poll', transport: 'poll', url });
    await until(async () =>
      expect((await call<TriggerView[]>('triggers:get'))[0]!.state).toMatch(/connected|required/),
    );
    return [...asked, (await call<TriggerView[]>('triggers:get'))[0]!.lastError];
  };
  await save(first);
  const secret = await call<string>('triggers:rotateSecret', 'poll');
  const { host } = new URL(first);
  expect(await save(`${first}/news`)).toEqual([[host, `Bearer ${secret}`], undefined]);
  // Another port counts as another server. The trigger must not even ask there without the secret:
  // it stops with an error until a secret is made for the new address. A new path on the same
  // server, as above, keeps the old one.
  expect(await save(second)).toEqual([expect.stringContaining('The address changed')]);
  const renewed = await call<string>('triggers:rotateSecret', 'poll');
  expect(await save(`${second}/news`)).toEqual([[new URL(second).host, `Bearer ${renewed}`], undefined]);
});

it('drops an oversized event of a stream with all that it holds, and reads on', async () => {
  createTriggerHost('127.0.0.1').connect(manager());
  const url = await listen((_request, response) => {
    // The first event has two `data` lines, one of 2 MiB and one with "inside", and ends at the
    // blank line. Dropping only the long line would let "inside" through as an event; the single
    // session at the end shows that just "next" came.
    response.write(`data: ${'x'.repeat(2 * 1024 * 1024)}\ndata: {"from":"inside"}\n\ndata: {"from":"next"}\n\n`);
  });
  await automate('ExternalEvent', { actions: prompt('$VELTO_FROM') });
  await call('triggers:save', { id: 'stream', transport: 'subscription', url });
  await until(() => expect(history().map((entry) => entry.prompt)).toContain('next'));
  expect(manager().getSessions()).toHaveLength(1);
});

it('edits automations by place, and refuses what would hit another or break the file', async () => {
  const file = join(root(), 'automations.json');
  // A lone "(" is no valid regular expression. The refusal has to come before anything is written,
  // so not even an empty file may appear.
  await expect(call('automations:create', 'Stop', { matcher: '(', actions: prompt('a') })).rejects.toThrow(/matcher/);
  expect(existsSync(file)).toBe(false);
  await call('automations:create', 'Stop', { id: 'one', name: 'Mine', note: 'kept', actions: prompt('a') });
  await call('automations:duplicate', 'Stop', 0, 'one');
  await call('automations:setEnabled', 'Stop', 1, false);
  // Removes the original, so the copy moves from place 1 to place 0. The same call again finds an
  // automation at that place but none with the id "one", and must refuse instead of deleting the
  // copy.
  await call('automations:delete', 'Stop', 0, 'one');
  await expect(call('automations:delete', 'Stop', 0, 'one')).rejects.toThrow('Invalid automation reference: Stop[0]');
  const copy = { name: 'Mine Copy', note: 'kept', enabled: false };
  expect(await call('automations:get')).toMatchObject({ version: 2, automations: { Stop: [copy] } });
  writeFileSync(file, '{ "automations": typo');
  await expect(call('automations:rename', 'Stop', 0, 'New')).rejects.toThrow(/can't be read/);
  expect(readFileSync(file, 'utf8')).toBe('{ "automations": typo');
});

it('tests each action once, and keeps the keys of an address out of the history', async () => {
  const url = await listen((_request, response) => response.writeHead(404).end('x'.repeat(5000)));
  const { actions } = await handlers.call<TestAutomationResult>('automations:test', {
    workspaceId: handlers.engine.workspaceId,
    automationId: 'one',
    actions: [
      { type: 'webhook', url: `${url}/?key=hush`, captureResponse: true },
      { type: 'webhook', url: url.replace('//', '//me:hush@') },
      ...prompt('Hello'),
      { type: 'flow', flow: 'absent' },
    ],
  });
  // The results keep the order of the actions, and a failure does not hold up those after it: the
  // prompt succeeds after two failed webhooks, and the unknown flow fails last.
  expect(actions.map(({ success }) => success)).toEqual([false, false, true, false]);
  expect(actions[0]).toMatchObject({ error: 'HTTP 404 Not Found', responseBody: `${'x'.repeat(4096)}...(truncated)` });
  expect(await call('automations:getHistory', 'one')).toHaveLength(4);
  expect(JSON.stringify(history())).not.toContain('hush');
  // A turn that the end of the test cuts off would be noted in the next one's history.
  await until(() => expect(manager().getSessions()).toMatchObject([{ isProcessing: false, messageCount: 2 }]));
});

it('a test and a retry of a webhook send the keys of the environment, and tell no window of them', async () => {
  const bodies: string[] = [];
  const url = await listen(async (request, response) => {
    bodies.push(`${request.url} ${await text(request)}`);
    response.end();
  });
  vi.stubEnv('VELTO_WH_HOOK', `${url}/?key=hush`);
  const actions = [{ type: 'webhook', url: '$VELTO_WH_HOOK', body: '$VELTO_LABEL' }];
  await automate('LabelAdd', { actions });
  const { workspaceId } = handlers.engine;
  const told = [
    await handlers.call('automations:test', { workspaceId, automationId: 'one', actions }),
    await call('automations:replay', 'one', 'LabelAdd'),
  ];
  // Neither the test nor this replay has an event behind it, so `$VELTO_LABEL` goes out as
  // written, while the address is filled in from the environment.
  expect(bodies).toEqual(Array(2).fill('/?key=hush $VELTO_LABEL'));
  expect(JSON.stringify([told, history()])).not.toContain('hush');
});

it('a retry of a failed webhook sends what its event brought, again when that fails too', async () => {
  const bodies: string[] = [];
  let status = 404;
  const url = await listen(async (request, response) => {
    bodies.push(await text(request));
    response.writeHead(status).end();
  });
  vi.stubEnv('VELTO_WH_KEY', 'hush');
  await automate('LabelAdd', { actions: [{ type: 'webhook', url, body: '$VELTO_LABEL $VELTO_WH_KEY' }] });
  const { id } = await manager().createSession(handlers.engine.workspaceId, { hidden: true });
  // The second call adds only "blue", so there is one request for each label. Both get 404 and can
  // be retried.
  for (const labels of [['red'], ['red', 'blue']]) await manager().setSessionLabels(id, labels);
  const shown = () => call<AutomationHistoryEntry[]>('automations:getHistory', 'one');
  await until(async () => expect(await shown()).toHaveLength(2));
  // The newest comes first, so the second entry is the one for "red".
  const [, first] = await shown();
  await call('automations:replay', 'one', 'LabelAdd', first!.retryId);
  status = 200;
  // The failed retry has an entry and a `retryId` of its own, which must still lead to the
  // original event. That is why "red" is sent three times in all.
  const [again] = await shown();
  const { results } = await call<ReplayAutomationResult>('automations:replay', 'one', 'LabelAdd', again!.retryId);
  expect(results).toMatchObject([{ success: true }]);
  expect(bodies).toEqual(['red hush', 'blue hush', 'red hush', 'red hush']);
  expect(JSON.stringify(history())).not.toContain('hush');
  await expect(call('automations:replay', 'one', 'LabelAdd', 'gone')).rejects.toThrow('no longer known');
});

it('tells of the end of a chat when that is deleted, and not of one in which nothing was said', async () => {
  await automate('SessionEnd', { actions: prompt('Sum up $VELTO_SESSION_NAME') });
  const { engine } = handlers;
  for (const name of ['Unused', 'Garden']) {
    const { id } = await manager().createSession(engine.workspaceId, { name });
    if (name === 'Garden') await engine.ask(id, 'Hello');
    await manager().deleteSession(id);
  }
  await until(() => expect(history().at(-1)).toMatchObject({ ok: true, prompt: 'Sum up Garden' }));
  expect(JSON.stringify(history())).not.toContain('Unused');
});

it('an automation hears what happens right after it was made, also a change that is undone at once', async () => {
  const { workspaceId } = handlers.engine;
  const { id } = await manager().createSession(workspaceId, { hidden: true });
  // The file is in force as it was before, without the automation.
  expect(manager().getWorkspaceAutomationSummary(workspaceId).automationCount).toBe(0);
  // Calls the channel directly, because `automate` would wait for the automation to be counted and
  // so hide the gap that this test is about.
  await call('automations:create', 'FlagChange', { id: 'one', actions: prompt('Flag $VELTO_IS_FLAGGED') });
  await manager().flagSession(id);
  await manager().unflagSession(id);
  const prompts = () => history().map((entry) => entry.prompt);
  // Comparing the session before and after would show no change, as the flag is set and taken back
  // at once. Both changes have to be raised one by one, and their runs may finish in either order.
  await until(() => expect(prompts().toSorted()).toEqual(['Flag false', 'Flag true']));
});

it('a condition sees the delivered "type" when the trigger gives the event none', async () => {
  const conditions = [{ condition: 'state', field: 'type', value: 'order' }];
  await automate('ExternalEvent', { conditions, actions: prompt('A new $VELTO_TYPE') });
  // The key `type` is present but undefined. It must not cover the `type` inside `data`, which
  // both the condition and `$VELTO_TYPE` are to see as "order".
  const event = { trigger: 'shop', transport: 'poll', type: undefined, verified: false } as const;
  await manager().emitExternalEvent(handlers.engine.workspaceId, { ...event, data: { type: 'order' } });
  await until(() => expect(history()).toMatchObject([{ ok: true, prompt: 'A new order' }]));
});
