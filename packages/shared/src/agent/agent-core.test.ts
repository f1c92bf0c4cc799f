/*
 * Exercises the shared parts of an agent: the text that reaches the model, background work, read
 * commands, titles, prerequisites and the state of sources. A small agent class echoes its prompt
 * as an event, so a test can read from the events what a model would have been given. Each test
 * starts with a new temporary folder as its workspace, which the helpers look up when they are
 * called. Parts that need no agent are called directly, several of them through tables of input
 * and expected result.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { quote } from '../i18n/say.ts';
import { saveConfig } from '../config/storage.ts';
import { cleanupModeState } from '../permissions/mode-manager.ts';
import { invalidateSkillsCache } from '../skills/storage.ts';
import { detectBackgroundEvents } from './backend/background-detection.ts';
import { EventQueue } from './backend/event-queue.ts';
import { parseReadCommand } from './backend/read-command.ts';
import type { AgentEvent, BackendConfig } from './backend/types.ts';
import { BaseAgent } from './base-agent.ts';
import { PrerequisiteManager } from './managers/prerequisite-manager.ts';
import { buildTitlePrompt, selectSpreadMessages, sliceAtWord, validateTitle } from './conversation/session-titles.ts';
import { SourceActivationDrainController } from './managers/source-activation-drain.ts';
import { SourceManager } from './managers/source-manager.ts';

/**
 * Set before each test, so it has no value yet while the module loads; tables built at that time
 * cannot use it.
 */
let root: string;
/**
 * Creates the parent folders first, so a test can name a nested file at once. Without a text the
 * file is empty, which is enough for the guides below.
 */
const write = (path: string, text = '') => {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), text);
};
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-core-'));
  // Cached skills could outlast the folder that they came from, so each test begins without them.
  invalidateSkillsCache();
});
// With `force`, a folder that is already gone is no error.
afterEach(() => rmSync(root, { recursive: true, force: true }));

/** Hands back what would go to the model. */
class EchoAgent extends BaseAgent {
  protected readonly backendName = 'Echo';
  retry: string | undefined;
  protected async *chatImpl(message: string): AsyncGenerator<AgentEvent> {
    yield { type: 'text_complete', text: message };
    // The field is emptied before chatting again: the inner call comes through this method too and
    // would otherwise start one retry after another without end.
    const { retry } = this;
    this.retry = undefined;
    if (retry) yield* this.chat(retry, undefined, { isRetry: true });
    // Sent after the retry, so it shows whether the inner call has replaced the message kept for
    // the outer turn.
    yield { type: 'info', message: quote<string>(this.getCurrentTurnUserMessage() ?? 'none').words };
  }
  forceAbort() {}
  isProcessing = () => false;
  runMiniCompletion = async () => null;
  queryLlm = async () => ({ text: '' });
}

function agentWith(config: Partial<BackendConfig> = {}) {
  const agent = new EchoAgent(
    {
      workspace: { id: 'w', name: 'w', slug: 'w', rootPath: root, createdAt: 0 },
      session: { id: 's', workingDirectory: root, permissionMode: 'ask' },
      ...config,
    },
    'model',
  );
  // Registered with the running test, so it also happens when an expectation fails. The mode state
  // is cleared by session id, and the agents here share the id `s`, so what one test leaves would
  // reach the next.
  onTestFinished(() => {
    agent.dispose();
    cleanupModeState('s');
  });
  return agent;
}

/**
 * Reads the turn to its end. A generator runs only as far as it is read, so whatever a turn does
 * after its last event would otherwise not happen.
 */
async function say(agent: BaseAgent, text: string, skillSlugs?: string[]) {
  const events: AgentEvent[] = [];
  for await (const event of agent.chat(text, undefined, { skillSlugs })) events.push(event);
  return events;
}

const textOf = (events: AgentEvent[]) =>
  events.flatMap((event) => (event.type === 'text_complete' ? [event.text] : []));

describe('a message', () => {
  it('makes the model read the skills that it names or that come with it', async () => {
    for (const slug of ['commit', 'review'])
      write(`skills/${slug}/SKILL.md`, `---\nname: ${slug}\ndescription: d\n---\n`);
    const agent = agentWith();
    // `commit` is named in the text and `review` comes in the list. `unknown` is in the list as
    // well but does not hold the message back, whereas a missing skill named in the text does, as
    // the next test shows.
    const [text] = textOf(await say(agent, '[skill:w:commit]', ['review', 'unknown']));
    expect(text).toContain(
      `- ${join(root, 'skills/commit/SKILL.md')} (skill: commit)\n- ${join(root, 'skills/review/SKILL.md')}`,
    );
    expect(text).toContain('[Mentioned skill: commit (slug: commit)]');
    // Nothing has read the two skill files yet, so other tools are still held back.
    expect(agent.prerequisiteManager.checkPrerequisites('Bash')).toMatchObject({ allowed: false });
  });

  it('is not sent when a skill is missing', async () => {
    expect(await say(agentWith(), 'Use [skill:gone] please')).toMatchObject([
      { type: 'error', message: 'Skill(s) not found: gone' },
      { type: 'complete' },
    ]);
  });

  it('carries the parent transcript and the summary of a transfer once, without itself', async () => {
    const markBranchSeedApplied = vi.fn();
    const agent = agentWith({
      // The last seed message equals the one about to be sent, which is the case where it could
      // appear twice.
      getBranchSeedMessages: () => [
        { type: 'user', content: 'Earlier' },
        { type: 'user', content: 'Now' },
      ],
      markBranchSeedApplied,
      getTransferredSessionSummary: () => 'SUMMARY',
    });
    const [text = ''] = textOf(await say(agent, 'Now'));
    // `[^]` matches line breaks too, so the pattern fixes the order over several lines: the seed,
    // the summary, then the message itself at the very end.
    expect(text).toMatch(/^<branch_seed_context>[^]*\[User\]: Earlier[^]*SUMMARY[^]*\n\nNow$/);
    // Two pieces mean that 'Now' occurs exactly once, so its copy in the seed was left out.
    expect(text.split('Now')).toHaveLength(2);
    expect(markBranchSeedApplied).toHaveBeenCalledOnce();
  });

  it("stays the turn's own through a retry, which may quote skills that are gone", async () => {
    const agent = agentWith();
    // An ordinary message with this mention would end in an error, as above; marked as a retry it
    // goes through unchanged.
    agent.retry = 'Recovered: [skill:gone]';
    const events = await say(agent, 'Hello');
    expect(textOf(events)).toEqual(['Hello', 'Recovered: [skill:gone]']);
    // The outer call sends this event after the inner one is done, and it must still name 'Hello',
    // not the text of the retry.
    expect(events.at(-1)).toEqual({ type: 'info', message: 'Hello' });
    expect(agent.getCurrentTurnUserMessage()).toBeNull();
  });
});

it('starts another session in a folder that it names from its own', async () => {
  const agent = agentWith();
  // Answers as if the session had started, so the test sees just the request that is handed on.
  const spawn = vi.fn(async () => ({ sessionId: 'child', name: 'child', status: 'started' as const }));
  agent.onSpawnSession = spawn;
  await agent.preExecuteSpawnSession({ prompt: 'Go', workingDirectory: 'packages/api' });
  // The relative folder is resolved against the working directory of the agent's own session,
  // which is `root` here.
  expect(spawn).toHaveBeenCalledExactlyOnceWith({ prompt: 'Go', workingDirectory: join(root, 'packages/api') });
});

it('forgets a source activation of a turn that was stopped before it could run again', async () => {
  const agent = agentWith();
  const turn = agent.chat('Use the tracker');
  // Goes as far as the first event and no further, so the turn is still under way when the
  // activation is noted.
  await turn.next();
  agent.setPendingSourceActivationRestart({ sourceSlug: 'tracker', userMessage: 'Use the tracker' });
  // Ends the generator early, as a reader does that breaks out of its loop.
  await turn.return(undefined);
  // Runs another whole turn. The test leaves open whether the activation is dropped at the stop or
  // by this turn; it must be gone afterwards.
  await say(agent, 'Something else');
  expect(agent.consumePendingSourceActivationRestart()).toBeNull();
});

describe('the event queue', () => {
  it('delivers in order what comes before and after a reader waits, and ends', async () => {
    const queue = new EventQueue<number>();
    queue.enqueue(1);
    const seen: number[] = [];
    // Started without being awaited, so reading and queueing overlap. 3 is queued while 1 is still
    // on its way to the reader; 2 is added when 1 is read, and 4 when 3 is read. Hence the order
    // 1, 3, 2, 4, in which 2 and 4 arrive even though they were added after `complete`.
    const reading = (async () => {
      for await (const event of queue.drain()) {
        seen.push(event);
        if (event === 1) queue.enqueue(2);
        if (event === 3) queue.enqueue(4);
      }
    })();
    // Gives the reader one short step to get going before more is queued.
    await Promise.resolve();
    queue.enqueue(3);
    queue.complete();
    // Would hang if the queue did not end after its last event.
    await reading;
    expect(seen).toEqual([1, 3, 2, 4]);
  });
});

it('stops a turn after the whole batch of results that activated a source', () => {
  const drain = new SourceActivationDrainController('fire-on-non-tool-result');
  const result = { type: 'tool_result', toolUseId: 'a', result: '', isError: false } as const;
  const pending = [{ sourceSlug: 'linear', userMessage: 'hi' }];
  // There is a single activation to hand out; after that the answer is null.
  const consume = () => pending.pop() ?? null;
  // The calls run from left to right. Nothing fires ahead of the first result, and the second
  // result is reported as true although no further activation is left, so the controller must
  // remember the first.
  expect([drain.shouldFireBeforeEvent(result), drain.observe(result, consume), drain.observe(result, consume)]).toEqual(
    [null, true, true],
  );
  // The first event that is not a tool result ends the batch and hands out the activation. Firing
  // uses it up, so the boundary check below finds nothing.
  expect(drain.shouldFireBeforeEvent({ type: 'text_delta', text: 'next' })).toMatchObject({ sourceSlug: 'linear' });
  expect(drain.shouldFireAtBoundary()).toBeNull();
});

// The columns are label, tool, input, result and expected events. The task that is done has an id
// but no sign of a launch, so it gives none. The stopped task has an empty result because its id
// is taken from the input.
it.each<[string, string, Record<string, unknown>, string, object[]]>([
  ['a task', 'Agent', {}, 'Async agent launched\nagentId: a1', [{ type: 'task_backgrounded', taskId: 'a1' }]],
  ['a task that is done', 'Task', {}, 'agentId: a1', []],
  [
    'a shell',
    'Bash',
    { command: 'x' },
    'Command running in background with ID: b7.',
    [{ type: 'shell_backgrounded', shellId: 'b7', command: 'x' }],
  ],
  [
    'a command beyond its time limit',
    'Bash',
    { command: 'x' },
    'Command did not complete within its 120s timeout and was moved to the background (ID: b7). Output is',
    [{ type: 'shell_backgrounded', shellId: 'b7', command: 'x' }],
  ],
  ['a stopped task', 'TaskStop', { task_id: 'b7' }, '', [{ type: 'shell_killed', shellId: 'b7' }]],
  [
    'a workflow',
    'Workflow',
    {},
    'Workflow launched in background. Task ID: w9\nSummary: Checks all',
    [{ kind: 'workflow', taskId: 'w9', intent: 'Checks all' }],
  ],
])('recognises %s that goes on after its call', (_name, name, input, result, expected) => {
  // Fields that a row does not mention are ignored, but the number of events must match exactly.
  expect(detectBackgroundEvents('t', { name, input }, result, false)).toEqual(
    expected.map((event) => expect.objectContaining(event)),
  );
});

// Null stands for a command that is not shown as a read: one with a redirect, a second command, an
// open quote, or `head` without a count. Both ends of a line range are included.
it.each<[string, object | null]>([
  ["sed -n '5,10p' notes.txt", { filePath: 'notes.txt', startLine: 5, endLine: 10 }],
  ['head -20 a.txt', { filePath: 'a.txt', startLine: 1, endLine: 20 }],
  ['tail -n 50 log.txt', { filePath: 'log.txt' }],
  ['bash -lc "cat x.txt"', { filePath: 'x.txt', originalCommand: 'bash -lc "cat x.txt"' }],
  ['head a.txt', null],
  ['cat a.txt > b.txt', null],
  ['cat a.txt; rm a.txt', null],
  ['cat "unfinished', null],
])('reads %s as what it is', (command, expected) => {
  // Null goes through as it is, since `objectContaining` needs an object.
  expect(parseReadCommand(command)).toEqual(expected && expect.objectContaining(expected));
});

// Labels, quotes and Markdown marks come off. Eleven words, a hundred characters or no text at all
// give null, so no title is accepted.
it.each([
  ['Title: Dark Mode Support', 'Dark Mode Support'],
  ['Sure! Here is the title: Fix Login', 'Fix Login'],
  ['"Quoted"', 'Quoted'],
  ['Thema: „Umzug nach Wien“', 'Umzug nach Wien'],
  ['标题：登录错误', '登录错误'],
  ['**Bold**', 'Bold'],
  ['# Heading', 'Heading'],
  ['a b c d e f g h i j k', null],
  ['x'.repeat(100), null],
  ['', null],
])('cleans the title %j', (title, expected) => {
  expect(validateTitle(title)).toBe(expected);
});

it('picks the messages that show what a conversation is about', () => {
  expect(selectSpreadMessages(['Fix the login page', 'ok', 'thanks'])).toEqual(['Fix the login page']);
  // These messages have few characters yet say a lot, so they must not be dropped for being short;
  // just the closing thanks is.
  const chinese = ['帮我修复登录页面', '为什么报错？', '写一份季度报告', '谢谢'];
  expect(selectSpreadMessages(chinese)).toEqual(chinese.slice(0, 3));
  const seven = Array.from({ length: 7 }, (_, index) => `A long enough message ${index}`);
  // Of seven messages the first, the fifth and the last are picked, in their original order.
  expect(selectSpreadMessages(seven)).toEqual([seven[0], seven[4], seven[6]]);
});

it('cuts a long message between two words, or anywhere where a text has hardly a blank', () => {
  // The first ten characters are 'Fix the lo', so the cut moves back to the blank before the
  // broken word.
  expect(sliceAtWord('Fix the login', 10)).toBe('Fix the');
  // The only blank in this message follows 'iPhone'. Cutting there would lose nearly everything,
  // so at least 400 of the 600 characters must survive.
  expect(buildTitlePrompt(`iPhone ${'登'.repeat(600)}`)).toContain('登'.repeat(400));
});

it('asks for a guide once, and for a skill before any other tool', () => {
  write('sources/linear/guide.md');
  const manager = new PrerequisiteManager(root);
  const allows = (tool: string) => manager.checkPrerequisites(tool).allowed;
  // The first call to a linear tool is refused and the second let through, although nothing has
  // read the guide in between. No guide was written for `session`, and its tool passes at once.
  expect([allows('mcp__linear__list'), allows('mcp__linear__list'), allows('mcp__session__x')]).toEqual([
    false,
    true,
    true,
  ]);
  manager.registerSkillPrerequisites(['/skills/a/SKILL.md']);
  // `Read` has to stay open, or the agent could not fetch the skill file that the other tools wait
  // for.
  expect([allows('Read'), allows('Bash')]).toEqual([true, false]);
  expect(manager.trackBashSkillRead({ command: 'cat /skills/a/SKILL.md' })).toBe(true);
  expect(allows('Bash')).toBe(true);
  write('sources/github/guide.md');
  // Reading the guide beforehand, here through a quoted path, spares the refusal that the linear
  // tool met above.
  manager.trackBashSkillRead({ command: `cat '${join(root, 'sources/github/guide.md')}'` });
  expect(allows('mcp__github__list')).toBe(true);
});

it('knows on Windows that a skill was read, however its path is written', () => {
  // Makes the code under test take the system for Windows wherever the test runs.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const manager = new PrerequisiteManager(root);
  manager.registerSkillPrerequisites(['C:/Users/Ada/skills/a/SKILL.md']);
  // The two paths differ in how the drive is written and in the case of `users`, and must still
  // count as one file.
  expect(manager.trackBashSkillRead({ command: 'cat /c/users/Ada/skills/a/SKILL.md' })).toBe(true);
});

it('introduces each source to the model once', () => {
  const manager = new SourceManager();
  // The extra fields come last, so a row can override the defaults, as `enabled` does below.
  const source = (slug: string, more = {}) => ({
    folderPath: join('/s', slug),
    guide: { raw: 'x' },
    config: { slug, name: slug, type: 'mcp', enabled: true, tagline: `About ${slug}`, ...more },
  });
  const failed = source('b', { connectionStatus: 'failed', mcp: { transport: 'http', authType: 'oauth' } });
  const others = [source('c', { enabled: false }), source('d', { enabled: undefined })];
  manager.setAllSources([source('a'), failed, ...others]);
  // The third list asks for `a` and `b`, but the first has just `a`, so `b` is shown without
  // tools. The output puts `a` first although the call names `b` first.
  manager.updateActiveState(['a'], [], ['b', 'a']);
  // Kept in a variable because formatting changes state: a second call no longer introduces the
  // sources, as checked below.
  const first = manager.formatSourceState();
  expect(first).toContain('Active: a, b (no tools)\nInactive: c (disabled), d (inactive)');
  expect(first).toContain(`- a: About a\n  Guide: ${join('/s/a/guide.md')}`);
  expect(first).toContain('<source_issue source="b" status="failed">');
  expect(first).toContain('Re-authenticate using source_oauth_trigger.');
  expect(manager.formatSourceState()).not.toContain('About a');
  manager.markSourceUnseen('a');
  expect(manager.formatSourceState()).toContain('New:\n- a: About a');
});

it('tells where the folder of a source is', () => {
  const manager = new SourceManager();
  // This source is in none of the tool lists, yet it is not marked '(no tools)', since the file
  // tools reach it.
  const config = { slug: 'notes', name: 'Notes', type: 'local', local: { path: '/home/me/notes' } };
  manager.setAllSources([{ folderPath: '/s/notes', config }]);
  manager.updateActiveState([], [], ['notes']);
  const place = '- notes:\n  Reached with your file tools, in /home/me/notes';
  expect(manager.formatSourceState()).toContain(`Active: notes\n\n${place}`);
});

// In the second row the closing tag follows '- shop:' directly, which shows that no way to reach
// the site is offered.
it.each([
  [true, 'Active: shop\n\n- shop:\n  Reached with browser_tool'],
  [false, 'Active: shop (no tools)\n\n- shop:\n</sources>'],
])('a site is reached with the browser where that is switched on: %s', (browserToolEnabled, expected) => {
  freshConfigFolder();
  // The switch is part of the saved settings, so it has to be stored before the state is
  // formatted.
  saveConfig({ workspaces: [], activeWorkspaceId: null, browserToolEnabled });
  const manager = new SourceManager();
  const config = { slug: 'shop', name: 'Shop', type: 'browser', enabled: true, browser: { startUrl: 'https://a.b' } };
  manager.setAllSources([{ folderPath: '/s/shop', config }]);
  manager.updateActiveState([], [], ['shop']);
  expect(manager.formatSourceState()).toContain(expected);
});
