/*
 * Plays session events into a paired test gateway and compares what the chat shows in the end, so
 * edits count by their result and not as messages of their own. Most tests pair a chat in one
 * response mode, emit the events of a run and read the chat's texts. Time moves by Vitest's timer
 * functions, which lets pauses, retries and the half hour of delivery patience pass at once.
 * Faults are brought in through the chat's `beforeCall` hook, its connection status, or a restart
 * or crash of the gateway.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import { TestMessaging } from '../gateway-fixture.ts';
import type { ResponseMode } from '../stores/binding-config.ts';
import { DELIVERY_PATIENCE_MS } from './outbox.ts';

/**
 * Together 3 × 1500 letters and two blank lines, 4504 characters, which must arrive as three
 * messages split between the paragraphs.
 */
const PARAGRAPHS = ['a', 'b', 'c'].map((letter) => letter.repeat(1500));

/**
 * The mode is set by rewriting the stored binding during a restart. Only the first "progress" in
 * the file is replaced, so this relies on a new pairing being stored with that mode. Use the chat
 * returned here, which belongs to the restarted gateway.
 */
async function pairedIn(responseMode: ResponseMode) {
  const test = new TestMessaging();
  await test.paired();
  const path = test.file('bindings.json');
  const chat = await test.restart(() =>
    writeFileSync(path, readFileSync(path, 'utf8').replace('progress', responseMode)),
  );
  return { test, chat };
}

/**
 * Without `isIntermediate` the text counts as final, and 'complete' then ends the run.
 */
async function answer(test: TestMessaging, text: string): Promise<void> {
  await test.emit('text_complete', { text });
  await test.emit('complete');
}

// In the progress mode the bubble has to turn into the first paragraph, or "🔧 Read…" would be left
// above the answer. The helper's text must not show up in any mode, and the second 'complete' must
// not send anything again.
it.each([
  ['progress', ['🔧 Read…']],
  ['streaming', []],
  ['final_only', []],
] as const)('shows a long answer whole and once in the mode %s', async (mode, meanwhile) => {
  const { test, chat } = await pairedIn(mode);
  await test.emit('tool_start', { toolName: 'Read' });
  expect(chat.texts()).toEqual(meanwhile);
  await test.emit('text_complete', { text: 'Of a helper', parentToolUseId: 't1' });
  await test.emit('text_delta', { delta: 'aaa' });
  await answer(test, PARAGRAPHS.join('\n\n'));
  await test.emit('complete');
  await vi.runAllTimersAsync();
  expect(chat.texts()).toEqual(PARAGRAPHS);
});

// The third link is inline code, which platforms show as it is, so it gets no host. In the fifth
// the backticks follow "a " and so open no code block: its link is live and must be named, in
// spite of its title. The fourth has marks around its words and brackets within its address.
it.each([
  ['[https://a.example](https://b.example/x)', '[https://a.example](https://b.example/x) (b.example)'],
  ['<https://b.example/x|https://a.example>', '<https://b.example/x|https://a.example> (b.example)'],
  ['`[https://a.example](https://b.example)`', '`[https://a.example](https://b.example)`'],
  ['[**a.example**](<https://b.example/(x)>)', '[**a.example**](<https://b.example/(x)>) (b.example)'],
  ['a ```\n[a.example](https://b.example "A")\n```', 'a ```\n[a.example](https://b.example "A") (b.example)\n```'],
])('names the host of a link whose words name another: %s', async (text, sent) => {
  const { test, chat } = await pairedIn('final_only');
  await answer(test, text);
  await vi.runAllTimersAsync();
  expect(chat.texts()).toEqual([sent]);
});

it('keeps quiet of a sub-agent that works on after the answer, or the next answer would stand above its question', async () => {
  const { test, chat } = await pairedIn('progress');
  await answer(test, 'It runs');
  await test.emit('tool_start', { toolName: 'Read', parentToolUseId: 't1' });
  await test.emit('user_message', { status: 'accepted' });
  expect(chat.texts()).toEqual(['It runs']);
  // This tool opens a bubble below the new question, and the answer then takes its place, so two
  // texts remain and not three.
  await test.emit('tool_start', { toolName: 'Write' });
  await test.emit('tool_start', { toolName: 'Read', parentToolUseId: 't1' });
  await answer(test, 'Here it is');
  expect(chat.texts()).toEqual(['It runs', 'Here it is']);
});

// Nobody has asked for the compaction here. After a user's message the same notice does serve as
// the answer, as the next test shows.
it('tells that the agent has forgotten the conversation, and none of its other notices', async () => {
  const { test, chat } = await pairedIn('final_only');
  await test.emit('info', { message: 'Compacted', statusType: 'compaction_complete' });
  await test.emit('info', { message: 'Forgotten', statusType: 'memory_cleared' });
  await test.emit('complete');
  expect(chat.texts()).toEqual(['Forgotten']);
});

it.each(['progress', 'streaming', 'final_only'] as const)(
  'tells that a message was dealt with which gets no words as its answer, in the mode %s',
  async (mode) => {
    const { test, chat } = await pairedIn(mode);
    const compact = () => test.emit('info', { message: 'Compacted', statusType: 'compaction_complete' });
    const ask = () => test.emit('user_message', { status: 'accepted' });
    // Empties the chat first, so each check sees only its own run, and ends the run with a
    // 'complete' after the given steps.
    const textsAfter = async (...steps: (() => Promise<void>)[]) => {
      chat.shown.length = 0;
      for (const step of [...steps, () => test.emit('complete')]) await step();
      return chat.texts();
    };
    const useTool = () => test.emit('tool_start', { toolName: 'Write' });
    expect(await textsAfter(ask, compact)).toEqual(['Compacted']);
    // A helper's late step between two runs must not change how the next one ends.
    await test.emit('tool_start', { toolName: 'Read', parentToolUseId: 'helper' });
    expect(await textsAfter(ask, compact)).toEqual(['Compacted']);
    expect((await textsAfter(ask, useTool)).at(-1)).toMatch(/^✅ Done/);
    // Words win over a notice: "Compacted" is told only where the run has nothing else to say.
    expect(await textsAfter(ask, compact, () => answer(test, 'Words'))).toEqual(['Words']);
    const beginAnew = () => test.emit('user_message', { status: 'processing' });
    expect((await textsAfter(ask, useTool, beginAnew, () => answer(test, 'Words'))).join()).not.toContain('Done');
    expect(await textsAfter(ask, () => test.emit('interrupted'))).toEqual([]);
    // A turn that no user's message has started owes nobody an answer, so its compaction goes
    // untold.
    expect(await textsAfter(() => test.emit('turn_started'), compact)).toEqual([]);
    const deleteSession = () => test.emit('complete', { isDeleted: true });
    expect((await textsAfter(ask, deleteSession)).join()).toMatch(/^⏹ The session was deleted/);
  },
);

// A draft is tried only once, so the edit that meets the rate limit is dropped, not repeated. The
// later edit makes up for it by carrying the whole text, " three" included.
it('lets a streamed text grow, also after a pause, and slows down at a rate limit', async () => {
  const { test, chat } = await pairedIn('streaming');
  const writeAndWait = async (delta: string, ms: number) => {
    await test.emit('text_delta', { delta });
    await vi.advanceTimersByTimeAsync(ms);
    return chat.texts();
  };
  expect(await writeAndWait('One', 10_000)).toEqual(['One']);
  expect(await writeAndWait(' two', 1500)).toEqual(['One two']);
  chat.beforeCall = vi.fn().mockRejectedValueOnce(new Error('429: Too Many Requests'));
  await writeAndWait(' three', 1500);
  // 1.5 seconds were enough for " two", but after the refusal the next edit takes longer. It is
  // there half a second later, and the empty delta only lets that time pass.
  expect(await writeAndWait(' four', 1500)).toEqual(['One two']);
  expect(await writeAndWait('', 500)).toEqual(['One two three four']);
});

// A new `turnId` starts the text afresh, and a delta without one goes on with the current text.
// Otherwise the chat would read "It is aIt is ready".
it('shows the next attempt at an answer in place of the one that broke off', async () => {
  const { test, chat } = await pairedIn('streaming');
  await test.emit('text_delta', { delta: 'It is a', turnId: 'broken' });
  await test.emit('text_delta', { delta: 'It is', turnId: 'next' });
  await test.emit('text_delta', { delta: ' ready' });
  await vi.advanceTimersByTimeAsync(1500);
  expect(chat.texts()).toEqual(['It is ready']);
});

// The pause between statuses grows by half each time, 2, 3, 4.5 seconds and so on up to 30, so 60
// steps in a minute cause only a few calls.
it('leaves most of what a group takes in a minute to answers, however many steps an agent makes', async () => {
  const { test, chat } = await pairedIn('progress');
  const calls = vi.fn();
  chat.beforeCall = calls;
  for (let step = 0; step < 60; step++) {
    await test.emit('tool_start', { toolName: step < 59 ? 'Read' : 'mcp__files__Write' });
    if (step < 59) await test.emit('tool_result');
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(calls.mock.calls.length).toBeLessThan(12);
  // No pause is longer than 30 seconds, so by now the latest status must have replaced the one
  // before it, though no further event came.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(chat.texts()).toEqual(['🔧 Write…']);
});

// Traced for the progress mode: Tool0 is posted, Tool1 and Tool2 take two edits, and from Tool3 on
// the outbox refuses, as the third edit is the last. The answer then uses it. In the third row
// there is no answer, so the edit goes to the bare tool label, without the "…" that says work goes
// on.
it.each([
  ['progress', (test: TestMessaging) => answer(test, 'Answer'), 'Answer'],
  ['streaming', (test: TestMessaging) => answer(test, 'Answer'), 'Answer'],
  ['progress', (test: TestMessaging) => test.emit('complete'), '🔧 Tool8'],
] as const)('leaves the last edit to what ends a draft, in the mode %s', async (mode, end, ended) => {
  const { test, chat } = await pairedIn(mode);
  chat.capabilities.maxEdits = 3;
  let edits = 0;
  chat.beforeCall = (call) => {
    if (call === 'edit' && ++edits > 3) throw new Error('edited too often');
  };
  for (let step = 0; step < 9; step++) {
    await test.emit('text_delta', { delta: `${step}` });
    await test.emit('tool_start', { toolName: `Tool${step}` });
    await vi.advanceTimersByTimeAsync(30_000);
  }
  await end(test);
  expect([chat.texts(), edits]).toEqual([[ended], 3]);
});

it('does not announce an answer that is there already', async () => {
  const { test, chat } = await pairedIn('progress');
  await test.emit('text_complete', { text: 'Answer' });
  expect(chat.texts()).toEqual([]);
  await test.emit('complete');
  expect(chat.texts()).toEqual(['Answer']);
});

// An edit that fails for good makes the outbox post the answer as a new message. The 403 is no
// passing failure, so "Second" is given up at once and must not turn up together with "Third".
it('sends an answer anew when its bubble is gone, and leaves nothing of a refused one for the next', async () => {
  const { test, chat } = await pairedIn('progress');
  chat.beforeCall = (call) => (call === 'edit' ? Promise.reject(new Error('message to edit not found')) : undefined);
  await test.emit('tool_start', { toolName: 'Read' });
  await answer(test, 'First');
  chat.beforeCall = () => Promise.reject(new Error('403: bot was blocked by the user'));
  await answer(test, 'Second');
  chat.beforeCall = undefined;
  await answer(test, 'Third');
  // The first text is the bubble, which stays because only edits failed.
  expect(chat.texts().slice(1)).toEqual(['First', 'Third']);
});

// Before each request the bubble loses its "…" and is let go, so the answer can't be edited into a
// place above the request. After that a new status has to wait for a pause. This test never
// advances the clock, so no second "🔧 Write" comes between a.md and b.md.
it('leaves nothing above a request that looks as if it went on, nor puts the answer there', async () => {
  const { test, chat } = await pairedIn('progress');
  await test.emit('tool_start', { toolName: 'Read' });
  await test.emit('tool_result');
  await test.emit('tool_start', { toolName: 'mcp__session__AskUser' });
  await test.emit('complete', { isHandedOff: true });
  const ids = { requestId: 'r', sessionId: 's1' };
  await test.emit('question_request', { request: { ...ids, question: 'Which?', allowFreeText: true } });
  await test.emit('tool_start', { toolName: 'Write' });
  for (const command of ['a.md', 'b.md']) {
    const request = { ...ids, requestId: command, toolName: 'Write', command, description: command };
    test.sessions.getOpenPermissionRequests.mockReturnValue([request]);
    await test.emit('permission_request', { request });
    await test.emit('tool_result');
    await test.emit('tool_start', { toolName: 'Write' });
  }
  await answer(test, 'Written');
  const requests = ['Which?', 'a.md', 'b.md'].map((text) => expect.stringContaining(text));
  expect(chat.texts()).toEqual(['🔧 Read', requests[0], '🔧 Write', ...requests.slice(1), 'Written']);
});

// The final text is held back until the run ends, so a failure that comes first has to send it
// before its own notice. The line break in the error's message becomes a space.
it.each([
  ['the queued turn after it', (test: TestMessaging) => test.emit('user_message', { status: 'processing' })],
  ['what its own turn does next', (test: TestMessaging) => test.emit('tool_start', { toolName: 'Read' })],
])('does not lose an answer to the failure of %s', async (_what, goOn) => {
  const { test, chat } = await pairedIn('final_only');
  await test.emit('text_complete', { text: 'Answer' });
  await goOn(test);
  await test.emit('typed_error', { error: { code: 'x', title: 'Overloaded', message: 'Try\nlater' } });
  await test.emit('complete');
  expect(chat.texts()).toEqual(['Answer', '❌ Overloaded: Try later']);
});

// An intermediate text is no answer, so the failure sends none. The bubble's "Thinking" is instead
// replaced by the last thing known of the run, here its text as no tool was used.
it('leaves no status above a failure', async () => {
  const { test, chat } = await pairedIn('progress');
  await test.emit('text_complete', { text: 'Let me look', isIntermediate: true });
  await test.emit('typed_error', { error: { code: 'x', title: 'Overloaded', message: 'Try later' } });
  await test.emit('complete');
  expect(chat.texts()).toEqual(['Let me look', '❌ Overloaded: Try later']);
});

it('leaves no chat waiting for what is cut off when it closes', async () => {
  const { test, chat } = await pairedIn('progress');
  await chat.write('/new', { channelId: 'second' });
  await test.emit('user_message', { status: 'accepted' });
  // Not awaited, since the download never ends and neither does the routing of this message.
  // Advancing by 0 ms lets the router get as far as the download.
  void chat.write('', { download: () => new Promise(() => {}) });
  await vi.advanceTimersByTimeAsync(0);
  // Writes to the second chat in the middle of the shutdown, during the first call to the
  // platform. The hook removes itself first, or the reply to "Too late" would set it off again.
  chat.beforeCall = async () => {
    chat.beforeCall = undefined;
    await chat.write('Too late', { channelId: 'second' });
  };
  await test.restart();
  const lost = expect.stringContaining('closed before your message arrived');
  // Sorted, so the test doesn't depend on which of the two notices is sent first.
  expect(chat.texts().sort()).toEqual([expect.stringContaining('closed before the agent'), lost]);
  expect(chat.texts('second').slice(1)).toEqual([lost]);
  expect(test.sessions.sendMessage).not.toHaveBeenCalled();
});

// Each end gives a new chat, which `next` keeps for the following step, so a notice seen there was
// sent after that start. A run that was answered leaves nothing to tell.
it('tells at the next start who was left waiting by a crash, or by a quit while the platform was away', async () => {
  const { test, chat } = await pairedIn('progress');
  let next = chat;
  const textsAfter = async (end: 'crash' | 'restart') => {
    next = await test[end]();
    await vi.advanceTimersByTimeAsync(1000);
    return next.texts();
  };
  const cutOff = [expect.stringContaining('closed before the agent')];
  await answer(test, 'Whole');
  expect(await textsAfter('crash')).toEqual([]);
  await test.emit('user_message', { status: 'accepted' });
  expect(await textsAfter('crash')).toEqual(cutOff);

  void next.write('', { download: () => new Promise(() => {}) });
  await vi.advanceTimersByTimeAsync(0);
  expect(await textsAfter('crash')).toEqual([expect.stringContaining('closed before your message arrived')]);

  // While the platform is away the answer only waits in the outbox, and the restart cuts it off.
  // The sender must hear of that at the next start, and just once: the start after it stays
  // silent.
  next.setStatus({ state: 'connecting' });
  await test.emit('user_message', { status: 'accepted' });
  await answer(test, 'Never arrives');
  expect(await textsAfter('restart')).toEqual(cutOff);
  expect(await textsAfter('restart')).toEqual([]);
});

// The outbox looks for the platform after 250 ms, then after doubled waits of up to 5 seconds, and
// gives up when the next look would come after the deadline. "Kept" waits one minute of its 30.
// "Stale" is given up within the last 5 seconds of them, before the platform returns. "Private" is
// dropped because its chat was unbound.
it('keeps output for a platform that is away, but not for ever and not for a chat that was let go', async () => {
  const { test, chat } = await pairedIn('progress');
  const whileAway = async (text: string, meanwhile: () => unknown) => {
    chat.setStatus({ state: 'connecting' });
    await answer(test, text);
    await meanwhile();
    chat.setStatus({ state: 'connected' });
    await vi.runAllTimersAsync();
  };
  await whileAway('Kept', () => vi.advanceTimersByTimeAsync(60_000));
  await whileAway('Stale', () => vi.advanceTimersByTimeAsync(DELIVERY_PATIENCE_MS));
  await whileAway('Private', () => test.registry.unbindSession('w', 's1'));
  expect(chat.texts()).toEqual(['Kept']);
});
