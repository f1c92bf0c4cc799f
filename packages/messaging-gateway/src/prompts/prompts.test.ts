/*
 * Plays session events into a test gateway, acts as the people in its chats, and compares what
 * reaches the session with the texts and buttons the chats end up with. Permission requests and
 * plans are answered by pressing buttons, questions by writing a message. A press on a message
 * that has just appeared is refused, so most press tests let a moment pass first. The later tests
 * are about which written message may count as an answer to an open question, and which goes to
 * the agent as an ordinary message.
 */
import type { Message } from '@velto/core/index';
import { expect, it, vi } from 'vitest';
import { TestMessaging } from '../gateway-fixture.ts';
import { formatPermissionText } from './permission-text.ts';

/**
 * The session id is fixed, even where a test emits the request for another session: the prompt
 * takes its session from the binding of the chat's outbox.
 */
const request = (requestId: string, command = 'ls') => ({
  requestId,
  sessionId: 's1',
  toolName: 'Bash',
  command,
  description: 'Run a command',
});

/**
 * The session must report the requests as open before they are announced, because both a sweep and
 * a press treat whatever is missing from that list as settled. Called without requests, it empties
 * the list and announces nothing, as if all had been settled elsewhere.
 */
async function ask(test: TestMessaging, ...requests: ReturnType<typeof request>[]): Promise<void> {
  test.sessions.getOpenPermissionRequests.mockReturnValue(requests);
  for (const open of requests) await test.emit('permission_request', { request: open });
  test.passMoment();
}

/**
 * The question stays open until a test replaces getOpenQuestion; answering it in the chat doesn't
 * remove it here.
 */
async function askQuestion(test: TestMessaging, what: string): Promise<void> {
  const question = { requestId: what, sessionId: 's1', question: `Delete ${what}?`, allowFreeText: true };
  test.sessions.getOpenQuestion = () => question;
  await test.emit('question_request', { request: question });
}

async function answer(test: TestMessaging, text: string): Promise<void> {
  await test.emit('text_complete', { text });
  await test.emit('complete');
}

it('keeps the buttons of every open request, and takes one answer to each', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  await ask(test, request('r1'), request('r:2'));
  // Announcing both again must add no messages: post finds a live prompt with the same id and the
  // same outbox.
  await ask(test, request('r1'), request('r:2'));
  // Any event leads to a sweep. Both requests are still open, so all four buttons have to survive
  // it.
  await test.emit('title_generated');
  expect(chat.buttonIds()).toEqual(['perm:allow:r1', 'perm:deny:r1', 'perm:allow:r:2', 'perm:deny:r:2']);

  // The id is right but the chat is not, so no prompt matches and the press is dropped.
  await chat.press('perm:allow:r:2', { channelId: 'another chat of the owner' });
  // The deny is handled first and closes the prompt, so the allow finds nothing live. The id
  // contains a colon to show that it is read whole from the button's id.
  await Promise.all([chat.press('perm:deny:r:2'), chat.press('perm:allow:r:2')]);
  // The other one is answered in a window.
  await ask(test);
  // This prompt is still live, but the session no longer lists its request, so the press is
  // dropped. Its buttons go with the sweep that the next event sets off.
  await chat.press('perm:allow:r1');
  await test.emit('tool_result');
  expect(test.sessions.respondToPermission.mock.calls).toEqual([['s1', 'r:2', false, false]]);
  // The first two texts are the requests themselves. One reply follows, since dropped presses give
  // none.
  expect([chat.buttonIds(), chat.texts().slice(2)]).toEqual([[], ['❌ Denied\n```\nRun a command\n```']]);
});

it.each([
  ['permission_request', { request: request('r1') }, 'respondToPermission'],
  ['plan_submitted', { message: { content: 'A plan' } as Message }, 'acceptPlan'],
] as const)(
  'takes no press for an answer to a %s that has just moved under the finger',
  async (type, fields, answer) => {
    const test = new TestMessaging();
    const chat = await test.paired();
    // Needed for the permission row, where a press counts only if the session still lists the
    // request. The plan row doesn't use it.
    test.sessions.getOpenPermissionRequests.mockReturnValue([request('r1')]);
    await test.emit(type, fields);
    const [yes] = chat.buttonIds();
    // Comes within 1500 ms of shownAt. The refusal leaves the prompt in place, which the second
    // press of the same button depends on.
    await chat.press(yes!);
    expect(test.sessions[answer]).not.toHaveBeenCalled();
    expect(chat.texts().at(-1)).toContain('nothing was decided');
    test.passMoment();
    await chat.press(yes!);
    expect(test.sessions[answer]).toHaveBeenCalledOnce();
  },
);

it('leaves the buttons of another session alone that waits under the same id', async () => {
  const test = new TestMessaging();
  const chat = await test.paired('discord');
  await chat.write('/bind s2', { channelId: 'phone' });
  test.sessions.getOpenPermissionRequests.mockReturnValue([request('r1')]);
  // Both sessions now wait under the id r1, each in a chat of its own.
  for (const sessionId of ['s1', 's2']) await test.emit('permission_request', { request: request('r1') }, sessionId);
  test.passMoment();
  await chat.press('perm:allow:r1');
  await chat.press('perm:deny:r1', { channelId: 'phone' });
  // If the first press closed all prompts with this id, the second would be dropped and s2 would
  // never get its denial.
  expect(test.sessions.respondToPermission.mock.calls).toEqual([
    ['s1', 'r1', true, false],
    ['s2', 'r1', false, false],
  ]);
});

it('shows a chat that joins a session what its agent waits for already', async () => {
  const test = new TestMessaging();
  const chat = await test.paired('discord');
  const question = { requestId: 'q', sessionId: 's1', question: 'Which?', options: ['One'], allowFreeText: false };
  test.sessions.getOpenQuestion = () => question;
  test.sessions.getOpenPermissionRequests.mockReturnValue([request('r1')]);
  // The session's other work goes on while the chat is told that it has joined.
  chat.beforeCall = () => test.emit('title_generated');
  for (const text of ['/bind s1', '/status']) {
    await chat.write(text, { channelId: 'phone' });
    // Advancing by zero runs the timers that are due and lets pending promises go on, while the
    // clock stays where it is.
    await vi.advanceTimersByTimeAsync(0);
  }
  const beginnings = chat.texts('phone').map((text) => text.slice(0, 8));
  // What was already open comes between the replies to the two commands, and once each, although
  // an event arrives during every call to the platform. The last entry is the reply to /status,
  // which begins like the one to /bind.
  expect(beginnings).toEqual(['Bound to', '⏸ Permis', '❓ Which?', 'Bound to']);
  test.passMoment();
  await chat.press('perm:allow:r1', { channelId: 'phone' });
  expect(test.sessions.respondToPermission).toHaveBeenCalledOnce();
});

// The second command has 5 + 2000 + 10 = 2015 characters, and its last part is what a cut would
// lose. As formatPermissionText never cuts a command, the text doesn't fit and the notice takes
// its place. The notice carries the description, not the command.
it.each([
  ['whatsapp', 'ls', 'Approve it in the desktop app to continue.'],
  ['discord', `echo ${'x'.repeat(2000)}; rm -rf ~`, 'Approve in the desktop app to continue.'],
] as const)('leaves to the application what %s cannot show with buttons', async (platform, command, notice) => {
  const test = new TestMessaging();
  const chat = await test.paired(platform);
  await ask(test, request('r1', command));
  expect([chat.buttonIds(), chat.texts()]).toEqual([[], [`⏸ Permission required: Run a command\n${notice}`]]);
});

it('lets a command hide nothing', () => {
  const text = formatPermissionText(request('r1', 'ls ```` [a](rm) \u202egnp.exe'), 2000);
  // The two matches are the fence itself. In the command, a backtick followed by two more gets a
  // blank after it, so four in a row become "` ` ``" and cannot end the fence early.
  expect(text.match(/```/g)).toHaveLength(2);
  expect(text).toContain('\\u202Egnp.exe');
  // Shown as an ordinary blank, the no-break space would make the rest look like a comment after
  // ls.
  expect(formatPermissionText(request('r1', 'ls\u00A0# ; rm x'), 2000)).toContain('ls\\u00A0#');
  // 41 line breaks in a row enclose 40 empty lines. The 300 blanks are well over the 24 from which
  // a run is replaced by its length, so the rm behind them stays in view.
  const spread = request('r1', `ls${'\n'.repeat(41)}ls${' '.repeat(300)}; rm x`);
  expect(formatPermissionText(spread, 2000)).toContain('ls\n[40 blank lines]\nls [300 blanks] ; rm x');
  expect(formatPermissionText({ ...request('r1', 'rm a'), folder: '/home/a/keep' }, 2000)).toContain(
    'In /home/a/keep\n',
  );
  // The description ends with the same path, but without saysCommand that is no reason to leave
  // the command out: it must stand on a line of its own.
  const linked = { ...request('r1', '/home/a/.profile'), description: 'Write: /clone/home/a/.profile' };
  expect(formatPermissionText(linked, 2000)).toContain('\n/home/a/.profile');
  const worded = { ...request('r1', 'ls -la'), description: 'Shall this be run, please? ls -la', saysCommand: true };
  // With saysCommand set, the command appears only within the description, and one occurrence
  // splits the text into two parts.
  expect(formatPermissionText(worded, 2000).split('ls -la')).toHaveLength(2);
});

// In the first four rows an invisible word joiner, U+2060, breaks up what a chat would turn into a
// spoiler, a link or a mention. Code blocks keep their backticks here, because plans and questions
// are not wrapped in a fence of their own, but a character reference for a hidden character inside
// one is still spelled out.
it.each([
  ['Tidy ||and delete all||', 'Tidy |\u2060|and delete all|\u2060|'],
  ['Run [a.sh](https://b.example/x)', 'Run [a.sh]\u2060(https://b.example/x)'],
  ['Run <https://b.example/x|a.sh>', 'Run <\u2060https://b.example/x|a.sh>'],
  ['Ask <@U1|and delete all>', 'Ask <\u2060@U1|and delete all>'],
  [`Tidy${'\n'.repeat(41)}and delete all`, 'Tidy\n[40 blank lines]\nand delete all'],
  ['```and-delete-all\nls\n```', '```\nand-delete-all\nls\n```'],
  ['```sh\nls &#x202e;\n```', '```sh\nls \\u202E\n```'],
])('covers nothing of %j, which somebody answers', async (content, shown) => {
  const test = new TestMessaging();
  const chat = await test.paired('discord');
  await test.emit('plan_submitted', { message: { content } as Message });
  const question = { requestId: 'q', sessionId: 's1', question: content, allowFreeText: true };
  await test.emit('question_request', { request: question });
  const [plan, asked] = chat.texts();
  expect([plan?.includes(shown), asked?.includes(shown)]).toEqual([true, true]);
});

it('shows what would be written, and counts the lines that do not fit', async () => {
  const test = new TestMessaging();
  const chat = await test.paired('discord');
  // The line break at the end of the original is dropped before splitting, so it yields one "- ls"
  // and no empty line after it. Having an original also keeps the "whole file" heading away.
  const edit = { ...request('r1', '/a.sh'), changes: [{ original: 'ls\n', modified: 'rm \u202Ex' }] };
  // Makes four lines: the heading, "+ ls", the long one and "+ rm x". The long one exceeds the
  // room of at most 2000, and the loop stops there instead of skipping it, so the short last line
  // is counted as unseen too: 4 - 2 = 2.
  const write = { ...request('r2', '/a.sh'), changes: [{ modified: `ls\n${'x'.repeat(3000)}\nrm x\n` }] };
  await ask(test, edit, write);
  // Leaving out lines of a change doesn't cost a request its buttons, unlike a command that is too
  // long, because the note tells what is missing.
  expect(chat.buttonIds()).toHaveLength(4);
  expect(chat.texts()).toEqual([
    expect.stringMatching(/- ls\n\+ rm \\u202Ex\n```$/),
    expect.stringMatching(/The whole file becomes:\n\+ ls\n```\n⚠️ 2 more lines are not shown/),
  ]);
});

it('accepts the latest plan only, and once for all chats', async () => {
  const test = new TestMessaging();
  const chats = [await test.paired('slack'), await test.paired('telegram')] as const;
  // Gives the accept button of each chat, Slack first. Both chats belong to the same session.
  const submit = async (content: string) => {
    await test.emit('plan_submitted', { message: { content, planPath: '/plan.md' } as Message });
    test.passMoment();
    return chats.map((chat) => chat.buttonIds()[0]!);
  };
  const [old] = await submit('Old');
  // 500 lines of 7 characters make 3500, over the inline limit of 1800. The message therefore
  // shows the first 15 lines, and the whole plan follows as a file.
  const [inSlack, inTelegram] = await submit('A step\n'.repeat(500));
  // Posting the second plan revoked the first one's token in this chat, so its button gives the
  // "expired" reply.
  await chats[0].press(old!);
  // Whichever press is handled first claims the plan for the session and withdraws it from both
  // chats before acceptPlan is awaited, so the other cannot accept it too.
  await Promise.all([chats[0].press(inSlack!), chats[1].press(inTelegram!)]);
  // The token is remembered as accepted, so a second tap gets no reply instead of "expired". The
  // list of texts below ends with the first confirmation for that reason.
  await chats[0].press(inSlack!);

  expect(test.sessions.acceptPlan).toHaveBeenCalledOnce();
  expect(chats[1].buttonIds()).toEqual([]);
  expect(chats[0].texts().slice(1)).toEqual([
    expect.stringMatching(/(A step\n){15}\n…full plan attached below\.$/),
    'plan.md: 3500 bytes',
    '⚠️ This plan has expired. Retry from the desktop app.',
    '✅ Plan accepted. Agent resuming.',
  ]);
});

it('does not run a plan again that was accepted in a window', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  await test.emit('plan_submitted', { message: { content: 'A plan', planPath: '/plan.md' } as Message });
  const [accept] = chat.buttonIds();
  // A user message means the conversation has moved on. It revokes the token, so the button id
  // kept from before no longer leads to a plan.
  await test.emit('user_message', { status: 'accepted' });
  expect(chat.buttonIds()).toEqual([]);
  await chat.press(accept!);
  expect(test.sessions.acceptPlan).not.toHaveBeenCalled();
});

it('says in words what it asks when the platform refuses the buttons, also past a lost connection', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  // The first error refuses the message with buttons, the second hits the notice sent in its
  // place. The words can only arrive if that notice is tried again, which is why the test polls
  // for them.
  const failures = ['Invalid card', 'fetch failed'];
  chat.beforeCall = () => {
    if (failures.length > 0) throw new Error(failures.shift());
  };
  await ask(test, request('r1'));
  await expect.poll(() => chat.texts().at(-1)).toContain('Open the desktop app to respond');
});

it('takes nothing for an answer that was written before the question was there to be read', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  const request = { requestId: 'q', sessionId: 's1', question: 'Delete the backups?', allowFreeText: true };
  test.sessions.getOpenQuestion = () => request;
  const answerQuestion = vi.spyOn(test.sessions, 'answerQuestion');
  const line = Promise.withResolvers<void>();
  // Holds back every call to the platform until the line is released. The plan goes first, so the
  // question is still queued behind it when "yes" is written.
  chat.beforeCall = () => line.promise;
  await test.emit('plan_submitted', { message: { id: 'p', role: 'plan', content: 'A plan', timestamp: 0 } });
  await test.emit('question_request', { request });
  void chat.write('yes');
  await vi.waitFor(() => expect(test.sessions.sendMessage.mock.calls[0]?.[4]).toMatchObject({ seenRequestId: '' }));
  expect(answerQuestion).not.toHaveBeenCalled();

  line.resolve();
  await vi.waitFor(() => expect(chat.texts().join()).toContain('Delete the backups?'));
  // Arrives after the question was shown but carries a time one second earlier, so it goes to the
  // agent as a message and the question stays open for the "no".
  await chat.write('yes, as I wrote on the train', { timestamp: Date.now() - 1000 });
  expect(test.sessions.sendMessage.mock.calls[1]?.[4]).toMatchObject({ seenRequestId: '' });
  void chat.write('no');
  await vi.waitFor(() => expect(answerQuestion).toHaveBeenCalledExactlyOnceWith('s1', 'no'));
});

it('takes a command for no answer to the question that waits, but a path', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  const answerQuestion = vi.spyOn(test.sessions, 'answerQuestion');
  await askQuestion(test, 'Which folder?');
  // Both texts begin with a slash. The command goes to the agent and leaves the question open, so
  // the path after it can still be the answer.
  await chat.write('/clear');
  expect(test.sessions.sendMessage.mock.calls[0]?.[1]).toBe('/clear');
  await chat.write('/tmp');
  expect(answerQuestion).toHaveBeenCalledExactlyOnceWith('s1', '/tmp');
});

it('takes nothing for an answer that was written before its chat had joined', async () => {
  const test = new TestMessaging();
  const chat = await test.paired('discord');
  const request = { requestId: 'q', sessionId: 's2', question: 'Delete the backups?', allowFreeText: true };
  test.sessions.getOpenQuestion = () => request;
  const answerQuestion = vi.spyOn(test.sessions, 'answerQuestion');
  // Written together, so the second message is sent off before the chat has been told that it
  // joined s2. The question is open there from the start, yet the text must reach the agent as a
  // message.
  await Promise.all([chat.write('/bind s2'), chat.write('yes, go on')]);
  expect(test.sessions.sendMessage).toHaveBeenCalledOnce();
  expect(answerQuestion).not.toHaveBeenCalled();
});

// Each row leaves an earlier message that contains "Delete A?", so one pattern can check the quote
// for all three.
it.each([
  ['question', (test) => askQuestion(test, 'A')],
  ['answer that ends with a question', (test) => answer(test, 'Delete A?')],
  ['plan', (test) => test.emit('plan_submitted', { message: { content: 'Delete A?' } as Message })],
] satisfies [string, (test: TestMessaging) => Promise<void>][])(
  'takes a reply to an earlier %s for no answer to the question that waits',
  async (_, askEarlier) => {
    const test = new TestMessaging();
    const chat = await test.paired();
    const answerQuestion = vi.spyOn(test.sessions, 'answerQuestion');
    await askEarlier(test);
    const [earlier] = chat.shown;
    await test.emit('user_message');
    await askQuestion(test, 'B'.repeat(3000));
    const [, latest] = chat.shown;
    await test.emit('turn_started');
    // Puts a newer message below the open question. A reply that points at the question must still
    // answer it, though it is no longer the last thing in the chat.
    await answer(test, 'The tests have passed');
    await chat.write('yes', { repliesTo: earlier!.messageId });
    expect(answerQuestion).not.toHaveBeenCalled();
    const [, text, , , options] = test.sessions.sendMessage.mock.calls[0]!;
    // A reply to the earlier message goes to the agent with that message quoted above it, so that
    // "yes" isn't taken for consent to B.
    expect([text, options]).toEqual([
      expect.stringMatching(/^> [^]*Delete A\?[^]*\n\nyes$/),
      expect.objectContaining({ seenRequestId: '' }),
    ]);
    await chat.write('no', { repliesTo: latest!.messageId });
    expect(answerQuestion).toHaveBeenCalledExactlyOnceWith('s1', 'no');
  },
);

it('tells the agent which of its answers a reply is meant for, unless it is the last', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  await askQuestion(test, 'A');
  // Nothing is open any more, so all replies below go to the agent, including the one to the old
  // question.
  test.sessions.getOpenQuestion = () => undefined;
  for (const text of ['Copy it?', 'Delete it?']) {
    await test.emit('user_message');
    await answer(test, text);
  }
  for (const { messageId: repliesTo } of chat.shown) await chat.write('yes', { repliesTo });
  await chat.write('/compact', { repliesTo: chat.shown[0]!.messageId });
  const sent = test.sessions.sendMessage.mock.calls.map(([, text]) => text);
  // Replies to the first two messages carry a quote, with the question's empty line quoted as
  // well. The last answer needs none, and a command stays bare whatever it replies to, since a
  // quote in front would keep it from starting with its slash.
  expect(sent).toEqual([
    '> ❓ Delete A?\n> \n> Reply with your answer.\n\nyes',
    '> Copy it?\n\nyes',
    'yes',
    '/compact',
  ]);
});

it('takes an answer that comes before the platform has confirmed the question', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  const request = { requestId: 'q', sessionId: 's1', question: 'Delete the backups?', allowFreeText: true };
  test.sessions.getOpenQuestion = () => request;
  const answerQuestion = vi.spyOn(test.sessions, 'answerQuestion');
  const isShown = Promise.withResolvers<void>();
  // Signals that the call has begun and then never settles, so the platform never confirms the
  // message. People may see it by then, so from this point on a written text counts as the answer.
  chat.beforeCall = () => {
    isShown.resolve();
    return new Promise(() => {});
  };
  await test.emit('question_request', { request });
  await isShown.promise;
  void chat.write('no');
  await vi.waitFor(() => expect(answerQuestion).toHaveBeenCalledExactlyOnceWith('s1', 'no'));
});

it('names the tool of a connector once, and not by its code', () => {
  // The command equals the tool's code and is left out, and the description equals the readable
  // name and is left out too. Only the payload remains for the fence.
  const [toolName, description] = ['mcp__acme__water_beds', 'Gärtnerei: water beds'];
  const asked = { ...request('r1', toolName), toolName, description, source: 'Gärtnerei', payload: '{"bed": 1}' };
  const text = '⏸ Permission required: Gärtnerei: water beds\n\n```\n{"bed": 1}\n```';
  expect(formatPermissionText(asked, 4000)).toBe(text);
});
