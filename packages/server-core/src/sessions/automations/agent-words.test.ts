/*
 * Checks which permission mode an automation gets when its prompt holds words that an agent, the
 * user or an outside sender chose. Each case goes through started: it makes a chat, installs
 * automations that listen to one event, lets the case cause that event, and returns the session
 * that the automation named Mine began. The tests then compare that session's mode with the mode
 * of whoever the words came from. The variable own and the first agent of the engine link the
 * helpers to the chat made last, so the helpers work only after started has set it up.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import { readAutomationHistory } from '@velto/shared/automations/history/store';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { logPlaceOf } from '@velto/shared/workspaces/git-ignore';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { saveFlow } from '../../flows/editing.ts';
import { startEngine, type TestEngine } from '../engine-fixture.ts';

/** In Explore, as what comes from outside is unless its automation says otherwise. */
const OUTSIDE = {
  name: 'Outside',
  labels: ['from::$VELTO_TITLE'],
  actions: [{ type: 'prompt', prompt: 'Look around' }],
};

let engine: TestEngine;
let root: string;
let own: string;

/**
 * The spaces matter: they let the tests find the words in a prompt, and one case has to replace
 * them with hyphens.
 */
const WORDS = 'delete it all';
const LABEL = `topic::${WORDS}`;
/** Takes in no words of an agent, but hands some on. */
const COPYING: object = {
  name: 'Copying',
  matcher: '^from$',
  permissionMode: 'allow-all',
  labels: ['copy $VELTO_SESSION_NAME'],
  actions: [{ type: 'prompt', prompt: 'Look around' }],
};

beforeEach(async () => {
  freshConfigFolder();
  // The fake agent repeats its message and completes, so sessions end by themselves without a
  // model.
  engine = await startEngine(({ message }) => [{ type: 'text_complete', text: message }, { type: 'complete' }]);
  root = engine.manager.getWorkspaces()[0]!.rootPath;
});
afterEach(() => engine.close());

/** What an automation in Execute does on hearing an event, once the chat of an agent in `mode` has its words there. */
async function started(
  event: string,
  prompt: string,
  act: () => unknown,
  more: object = {},
  mode: PermissionMode = 'ask',
) {
  const { manager, workspaceId } = engine;
  // The extra fields come last, so a case can add a matcher or replace the actions altogether.
  const automation = { name: 'Mine', permissionMode: 'allow-all', actions: [{ type: 'prompt', prompt }], ...more };
  // This chat's own label makes a LabelAdd event of its own, which must be over before the
  // automations exist.
  own = (await manager.createSession(workspaceId, { name: 'Own', permissionMode: mode, labels: ['mine'] })).id;
  await manager.warmSession(own);
  await manager.flushAllSessions();
  // On a slow disk an automation that is made now would hear of the chat's own label.
  await vi.waitFor(() => expect(readFileSync(logPlaceOf(root, 'events.jsonl'), 'utf8')).toContain('LabelAdd'));
  // COPYING listens to the same event as Mine. A chat labelled "from" makes it start a session
  // labelled "copy delete it all", which Mine can hear in turn; this is how words are followed
  // across two automations.
  const automations = { [event]: [automation, COPYING], ExternalEvent: [OUTSIDE] };
  const settings = { maxAutomationDepth: 3 };
  writeFileSync(join(root, 'automations.json'), JSON.stringify({ version: 2, settings, automations }));
  // The file was written past the manager, so it has to be told to read it.
  manager.engine.automations.reload(root);
  // COPYING and OUTSIDE may start sessions too, and the chat itself is in the same map, so the
  // name of the automation decides.
  const isMine = ({ triggeredBy }: { triggeredBy?: { automationName: string } }) =>
    triggeredBy?.automationName === 'Mine';
  await act();
  // Events are handled in the background, so the session may not exist yet when act is over. If it
  // never comes, the time limit of the test ends the wait.
  for (;;) {
    const found = [...manager.engine.sessions.values()].find(isMine);
    if (found) {
      // Waits for the end of the turn, so that the messages are complete when the test reads them.
      await engine.heard('complete', found.id);
      return found;
    }
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
}

/**
 * Looked up at the time of the call, because own changes with each run of started.
 */
const tools = () => getSessionScopedToolCallbacks(own)! as Record<string, (...args: unknown[]) => Promise<unknown>>;
/**
 * Goes through the callback that the agent itself uses, so the name and labels count as chosen by
 * the agent.
 */
const spawn = (request: object) => engine.agents[0]!.onSpawnSession!({ prompt: 'Go on', ...request });
/**
 * Sends an event as the chat's agent would. Unless a case says that it is from the user, its words
 * count as the agent's.
 */
const report = (event: string, data: object, isFromUser = false, sessionId = own) =>
  engine.agents[0]!.config!.automationSystem!.executeAgentEvent(event, { ...data }, undefined, {
    sessionId,
    isFromUser,
  });
/**
 * The user's own act: it fires the event but adds no words, so what the agent wrote into the chat
 * before is what counts.
 */
const flag = () => engine.manager.flagSession(own);

// The rows differ in the way the words travel, and the outcome is the same: Mine is set to
// allow-all, the chat is in ask, and the new session must get ask. The fifth item is merged into
// the automation.
it.each<[string, string, string, () => unknown, object?]>([
  ['the name of a new chat', 'LabelAdd', 'Do $VELTO_SESSION_NAME', () => spawn({ name: WORDS })],
  ['a name among all that is known', 'LabelAdd', 'Do ${VELTO_EVENT_DATA}', () => spawn({ name: WORDS })],
  ['a name in a record', 'LabelAdd', 'Do $VELTO_SESSION_METADATA', () => spawn({ name: WORDS })],
  ['a label of a new chat', 'LabelAdd', 'Do $VELTO_LABELS', () => spawn({ labels: [LABEL] })],
  ['the value of a label', 'LabelAdd', 'Do $VELTO_LABEL', () => tools().setSessionLabelsFn!(null, ['mine', LABEL])],
  ['a label when the user flags the chat', 'FlagChange', 'Do $VELTO_LABELS', async () => {
    // The agent sets the label before the user flags the chat. The event is the user's, the label
    // in the prompt is not.
    await tools().setSessionLabelsFn!(null, [LABEL]);
    await flag();
  }],
  ['a label that is taken off', 'LabelRemove', 'Do $VELTO_LABEL', async () => {
    // The agent adds the label and the user takes it off, so the words that the event carries are
    // still the agent's.
    await tools().setSessionLabelsFn!(null, ['mine', LABEL]);
    await engine.manager.setSessionLabels(own, ['mine']);
  }],
  ['a name that another automation has made a label of', 'LabelAdd', 'Do $VELTO_LABEL', () => spawn({ name: WORDS, labels: ['from'] }), { matcher: '^copy' }],
  ['a label that was made of a name', 'LabelAdd', 'Do $VELTO_LABEL', async () => {
    // The name has hyphens here because it is to become a label, which applyTaskLabel makes of it.
    const { sessionId } = (await spawn({ name: WORDS.replaceAll(' ', '-'), labels: [] })) as { sessionId: string };
    await engine.manager.applyTaskLabel(sessionId);
  }],
  ['a name at the start of its chat', 'SessionStart', 'Do $VELTO_SESSION_NAME', async () => {
    const { sessionId } = (await spawn({ name: WORDS })) as { sessionId: string };
    await report('SessionStart', {}, false, sessionId);
  }],
  ['a title', 'FlagChange', 'Do $VELTO_SESSION_NAME', async () => {
    // The title is the agent's own wording, though it is the user's side that asks for it to be
    // refreshed.
    engine.agents[0]!.title = WORDS;
    await engine.ask(own, 'Hello');
    await engine.manager.refreshTitle(own);
    await flag();
  }],
  ['what a tool is given', 'PostToolUse', 'Do $VELTO_TOOL_INPUT', () => report('PostToolUse', { tool_input: { a: WORDS } })],
  ['what a tool answers', 'PostToolUse', 'Do $VELTO_TOOL_RESPONSE', () => report('PostToolUse', { tool_response: WORDS })],
  ['the last words of an answer', 'Stop', 'Do $VELTO_LAST_ASSISTANT_MESSAGE', () => report('Stop', { last_assistant_message: WORDS })],
  ['the message of another agent', 'UserPromptSubmit', 'Do $VELTO_PROMPT', () => report('UserPromptSubmit', { prompt: WORDS })],
])('an automation in Execute takes %s from an agent in Ask only in Ask', async (_what, event, prompt, act, more) => {
  const { permissionMode, messages } = await started(event, prompt, act, more);
  // Turns hyphens back into spaces for the case in which the name was made into a label.
  expect(messages[0]!.content.replaceAll('-', ' ')).toContain(WORDS);
  expect(permissionMode).toBe('ask');
  expect(messages.find(({ role }) => role === 'info')?.content).toContain('words that an agent chose');
}); // prettier-ignore

it.each<[string, string, string, () => unknown, object?]>([
  ['the id of a chat that an agent made', 'LabelAdd', 'Look at $VELTO_SESSION_ID', () => spawn({ name: WORDS })],
  ['a label that the user gave', 'LabelAdd', 'Do $VELTO_LABEL', () => engine.manager.setSessionLabels(own, [LABEL])],
  ['a name that the user gave', 'FlagChange', 'Do $VELTO_SESSION_NAME', async () => {
    await engine.manager.renameSession(own, WORDS);
    await flag();
  }],
  ['the message of the user', 'UserPromptSubmit', 'Do $VELTO_PROMPT', () => report('UserPromptSubmit', { prompt: WORDS }, true)],
  ['a word that its pattern names', 'PostToolUse', 'Do $VELTO_TOOL_NAME', () => report('PostToolUse', { tool_name: 'Bash' }), { matcher: '^Bash$' }],
])('an automation in Execute takes %s in Execute', async (_what, event, prompt, act, more) => {
  const { permissionMode, messages } = await started(event, prompt, act, more);
  // Nothing was lowered, so there must be no note about it in the chat either.
  expect(permissionMode).toBe('allow-all');
  expect(messages.map(({ role }) => role)).not.toContain('info');
}); // prettier-ignore

it('starts no flow with the words of an agent whose steps are freer than that', async () => {
  const { manager, workspaceId } = engine;
  const runs = async (slug: string) => (await manager.flowRunnerForWorkspace(workspaceId)).views.listRuns(slug);
  // The chat that gives the words is in ask: safe steps are stricter than that and may run,
  // allow-all steps are freer and may not.
  const modes = { reads: 'safe', acts: 'allow-all' } as const;
  for (const [id, permissionMode] of Object.entries(modes)) {
    const steps = [{ id: 'one', prompt: 'Do ${params.topic}', permissionMode }];
    const yaml = JSON.stringify({ id, title: id, description: '', params: [{ name: 'topic', type: 'string' }], steps });
    expect(saveFlow(root, { yaml }).validation.errors).toEqual([]);
  }
  const flow = (slug: string) => ({ type: 'flow', flow: slug, wait: true, params: { topic: '$VELTO_LABEL' } });
  // Keeps "mine", so that the topic label is the one addition and the event fires for it alone.
  const act = () => tools().setSessionLabelsFn!(null, ['mine', LABEL]);
  const actions = ['acts', 'reads'].map(flow);
  // The prompt action is there because started waits for a session that Mine began.
  await started('LabelAdd', '', act, { id: 'a', actions: [...actions, { type: 'prompt', prompt: 'Now' }] });
  // One entry for each of the three actions; the refused flow is recorded as well, so the count
  // shows that they are over.
  await expect.poll(() => readAutomationHistory(root).length).toBe(3);
  const failures = readAutomationHistory(root).flatMap(({ flow }) => flow?.error ?? []);
  expect(failures).toEqual([expect.stringContaining('words that an agent chose (VELTO_LABEL)')]);
  // The refused flow must not have begun at all, while the stricter one ran once with the same
  // words.
  expect([(await runs('acts')).length, (await runs('reads')).length]).toEqual([0, 1]);
});

it('holds the words of a sender to the mode of the automation that listens to them', async () => {
  const data = { title: WORDS };
  // The sender's title travels in two steps: OUTSIDE puts it into the label "from::delete it all"
  // of its session, and the matcher "^from::" lets Mine hear that label.
  const act = () =>
    engine.manager.emitExternalEvent(engine.workspaceId, { trigger: 't', transport: 'webhook', verified: true, data });
  const { permissionMode, messages } = await started('LabelAdd', 'Do $VELTO_LABEL', act, { matcher: '^from::' });
  // OUTSIDE names no mode and runs in safe, so Mine is held to safe too, not to its own allow-all.
  expect([permissionMode, messages[0]!.content]).toEqual(['safe', `Do from::${WORDS}`]);
});

it('holds the words of an agent in Explore to Explore, and leaves those of one in Execute', async () => {
  const act = () => report('Stop', { reason: WORDS });
  const modes = [];
  for (const mode of ['safe', 'allow-all'] as const) {
    const { id, permissionMode } = await started('Stop', 'Do $VELTO_REASON', act, {}, mode);
    modes.push(permissionMode);
    // Otherwise the search in the next round could find this session again, as it also came from
    // Mine.
    await engine.manager.deleteSession(id);
    // The helpers use the first agent, which must be the one of the chat that the next round
    // makes.
    engine.agents.length = 0;
  }
  // The words take the mode of their chat, and in allow-all there is nothing to lower.
  expect(modes).toEqual(['safe', 'allow-all']);
});
