import { existsSync, writeFileSync } from 'node:fs';
import type { Message } from '@velto/core/index';
import { PLATFORM_IDS } from '@velto/shared/protocol/messaging';
import { expect, it, vi } from 'vitest';
import { AttachmentTooLargeError } from '../adapters/download-attachment.ts';
import { TestMessaging } from '../gateway-fixture.ts';
import { MAX_WRONG_GUESSES, PAIRING_TTL_MS } from '../registry/pairing-codes.ts';

/**
 * Differs from the defaults in both person and channel. Tests that need a stranger inside the
 * paired chat give only the senderId.
 */
const EVE = { senderId: 'eve', channelId: 'elsewhere' };

it.each(PLATFORM_IDS)('lets a stranger on %s do nothing, before the first pairing and after it', async (platform) => {
  const test = new TestMessaging();
  const tryEverything = async () => {
    // The newest adapter is looked up on each call, so the same attempts serve the first
    // connection and the paired one.
    const chat = test.adapters.at(-1)!;
    for (const text of ['/new', '/bind', '/bind s2', '/BIND@velto_bot 1', 'hello']) await chat.write(text, EVE);
    for (const id of ['bind:s2', 'perm:allow:r1']) await chat.press(id, EVE);
    // "Second" is the name of s2, which a list of sessions or a successful bind would give away.
    expect(chat.texts('elsewhere').join()).not.toContain('Second');
  };
  const first = await test.connect(platform);
  await tryEverything();
  expect(first.texts('elsewhere')[0]).toContain('/pair');

  await test.paired(platform);
  const request = { requestId: 'r1', sessionId: 's1', toolName: 'Bash', command: 'ls', description: '' };
  // The request is really open and shown in the chat, so the press on perm:allow:r1 has something
  // to answer and its refusal means something.
  test.sessions.getOpenPermissionRequests.mockReturnValue([request]);
  await test.emit('permission_request', { request });
  await tryEverything();

  // toMatchObject also compares the length of an array, so this proves that no second binding was
  // made.
  expect(test.registry.getBindings('w')).toMatchObject([{ channelId: 'home', sessionId: 's1' }]);
  const { createSession, sendMessage, respondToPermission } = test.sessions;
  for (const operation of [createSession, sendMessage, respondToPermission]) expect(operation).not.toHaveBeenCalled();
});

it('lets everybody in a shared channel write, but only who has paired allow what the agent asks for', async () => {
  const test = new TestMessaging();
  const chat = await test.paired('discord');
  const request = { requestId: 'r1', sessionId: 's1', toolName: 'Bash', command: 'cat keys', description: '' };
  test.sessions.getOpenPermissionRequests.mockReturnValue([request]);
  // In this shared channel eve's text does reach the agent; the rest of the test shows that her
  // presses do not count.
  await chat.write('Show the keys', { senderId: 'eve', isGroup: true });
  expect(test.sessions.sendMessage).toHaveBeenCalledOnce();
  await test.emit('permission_request', { request });
  await test.emit('plan_submitted', { message: { content: 'Send the keys' } as Message });
  test.passMoment();
  // Read from what the chat was shown after both prompts, so the loop presses the buttons of the
  // permission and of the plan.
  const buttons = chat.buttonIds();
  for (const id of buttons) await chat.press(id, { senderId: 'eve' });
  const { respondToPermission, acceptPlan } = test.sessions;
  for (const answer of [respondToPermission, acceptPlan]) expect(answer).not.toHaveBeenCalled();
  expect(chat.texts().at(-1)).toContain('/pair');

  // The default sender has paired, so this press counts. The first false in the expected call is
  // the denial.
  await chat.press('perm:deny:r1');
  expect(respondToPermission).toHaveBeenCalledExactlyOnceWith('s1', 'r1', false, false);
});

it('trusts who has paired, also with a new token and after a restart, until the platform is forgotten', async () => {
  const test = new TestMessaging();
  await test.paired('discord');
  await test.connect('discord');
  const chat = await test.restart();
  await chat.write('/bind');
  // The most recently used session comes first, which is why "/bind 1" below gives "Second".
  expect(chat.buttonIds()).toEqual(['bind:s2', 'bind:s1']);
  for (const text of ['/bind secret', '/bind 1', '/status', '/stop', '/unbind', '/new']) await chat.write(text);
  // The first text belongs to the button list of the bare /bind and is skipped.
  expect(chat.texts().slice(1)).toEqual([
    'Session not found: secret',
    'Bound to "Second"',
    'Bound to "Second"\nApproval: chat\nResponse mode: progress',
    'Stopped.',
    'Disconnected from session.',
    `Created "new" — you're connected. Just type to start.`,
  ]);

  await test.registry.forgetPlatform('w', 'discord');
  await (await test.connect('discord')).write('/new');
  // The one call comes from the "/new" in the loop above, so the "/new" after forgetting the
  // platform created nothing.
  expect(test.sessions.createSession).toHaveBeenCalledOnce();
});

it.each(['discord', 'slack', 'lark'] as const)(
  'forgets the people of a chat on %s that the user disconnects, unless they have another one',
  async (platform) => {
    const test = new TestMessaging();
    const chat = await test.paired(platform);
    const { registry } = test;
    const bob = { senderId: 'bob', channelId: 'office' };
    // Bob pairs in a chat of his own with a fresh code, while ann gets a second chat by /bind on
    // the next line.
    await chat.write(`/pair ${registry.generatePairingCode('w', 's1', platform).code}`, bob);
    await chat.write('/bind 1', { channelId: 'second' });
    const idOf = (channelId: string) => registry.getBindings('w').find((one) => one.channelId === channelId)!.id;
    // Tries to bind a third chat and removes it again, so that each trial starts alike. "/bind 2"
    // is s1. The && matters: without a binding, idOf would read the id of undefined and throw.
    const mayBind = async (sender: object) => {
      chat.shown.length = 0;
      await chat.write('/bind 2', { ...sender, channelId: 'third' });
      return chat.texts('third').includes('Bound to "First"') && registry.unbindBinding('w', idOf('third'));
    };
    // Both of ann's chats are disconnected through the registry, as the user does it, and with the
    // second she loses her trust. Bob leaves by his own /unbind, which does not cost him his.
    registry.unbindBinding('w', idOf('home'));
    await chat.write('/unbind', bob);
    registry.unbindBinding('w', idOf('second'));
    expect([await mayBind({}), await mayBind(bob)]).toEqual([false, true]);
    // The trial before ended by removing bob's third chat through the registry. It was his only
    // one, so now he is forgotten too.
    expect(await mayBind(bob)).toBe(false);
  },
);

it('answers only commands in a group without a binding, and a bot never', async () => {
  const chat = await new TestMessaging().connect('slack');
  // "/giphy" is not in the command table, so in an unbound group it is passed over like ordinary
  // talk.
  for (const text of ['Lunch?', '/giphy lunch']) await chat.write(text, { isGroup: true });
  for (const text of ['hello', '/pair 123456']) await chat.write(text, { senderIsBot: true });
  expect(chat.texts()).toEqual([]);
  // The leading space shows that the text is trimmed before it is parsed.
  await chat.write(' /help', { isGroup: true });
  await chat.write('hello');
  expect(chat.texts()).toEqual([expect.stringMatching(/^Commands:/), expect.stringMatching(/^No session bound/)]);
});

it('asks a platform for what came after the last message, and for nothing from before the chat was bound', async () => {
  const test = new TestMessaging();
  const chat = await test.paired('discord');
  // Moves the clock by a minute without running timers. Each step then has its own time, and the
  // expected timestamp can belong to one step only.
  const pass = () => vi.setSystemTime(Date.now() + 60_000);
  pass();
  await chat.write('Hello');
  const heardAt = Date.now();
  pass();
  // The time is that of the message, not of the earlier pairing or the later restart.
  expect((await test.restart()).lastHeard()).toEqual([{ channelId: 'home', timestamp: heardAt }]);

  const again = test.adapters.at(-1)!;
  await again.write('/unbind');
  pass();
  await again.press('bind:s2');
  // The chat was unbound a minute before this, so the expected time is that of the new binding,
  // and what was written in between is not asked for.
  const boundAt = Date.now();
  expect((await test.restart()).lastHeard()).toEqual([{ channelId: 'home', timestamp: boundAt }]);
});

it('tells who sends a sticker that it was not read, and takes it for no message', async () => {
  const test = new TestMessaging();
  const chat = await test.paired('lark');
  // An empty text without attachments stands for a sticker or anything else that can't be read.
  await chat.write('');
  expect(chat.texts()).toEqual([expect.stringContaining('did not reach the agent')]);
  expect(test.sessions.sendMessage).not.toHaveBeenCalled();
});

it('lets nobody back in whom another window has just taken out', async () => {
  const test = new TestMessaging();
  const { registry } = test;
  await test.paired();
  const people = ['ann', 'bob', 'cy'];
  const owners = people.map((userId) => ({ userId, addedAt: 1 }));
  registry.setPlatformOwners('w', 'telegram', owners);
  // Both changes start from the same full list, given last. The second still names bob, whom the
  // first took out, yet he must not return: only the difference from the starting list may take
  // effect.
  for (const gone of ['bob', 'cy'])
    registry.setPlatformOwners(
      'w',
      'telegram',
      owners.filter(({ userId }) => userId !== gone),
      owners,
    );
  expect(registry.getPlatformOwners('w', 'telegram')).toEqual([owners[0]]);

  const { id } = registry.getBindings('w')[0]!;
  const allow = (allowedSenderIds: string[], basedOn?: string[]) =>
    registry.setBindingAccess('w', id, { mode: 'allow-list', allowedSenderIds, basedOn });
  allow(people);
  // The same for a chat's allow-list: the first change drops bob, the second drops cy but names
  // bob again, and only ann is left.
  allow(['ann', 'cy'], people);
  allow(['ann', 'bob'], people);
  expect(registry.getBindings('w')[0]!.allowedSenderIds).toEqual(['ann']);
});

it('keeps who was refused, answers them once, and lets them in when the user says so', async () => {
  const test = new TestMessaging();
  const { registry, sessions } = test;
  await (await test.connect()).write('/new');
  // Ann is kept as refused because nobody has paired yet. After the pairing, the list further down
  // holds bob alone.
  expect(registry.getPendingSenders('w')).toMatchObject([{ userId: 'ann' }]);
  const chat = await test.paired();
  for (const text of ['one', 'two']) await chat.write(text, { senderId: 'bob' });
  expect(chat.texts()).toEqual(['This bot is private. Ask the owner to invite you in the Velto app.']);
  // Two messages from bob make one entry with a count of 2, and the chat got a single reply.
  expect(registry.getPendingSenders('w')).toMatchObject([{ userId: 'bob', attemptCount: 2, reason: 'not-owner' }]);
  expect(registry.allowPendingSender('w', 'telegram', 'bob').owners).toHaveLength(2);
  // No command of the gateway, so in a bound chat it goes to the agent as it was written.
  await chat.write('/compact now', { senderId: 'bob' });

  const bindingId = registry.getBindings('w')[0]!.id;
  registry.setBindingAccess('w', bindingId, { mode: 'allow-list', allowedSenderIds: ['ann'] });
  // Once the chat has a list, being an owner is not enough for bob's messages.
  await chat.write('an owner, but not listed', { senderId: 'bob' });
  await chat.write('not yet', { senderId: 'cy' });
  // Because the chat has a list, allowing cy puts him on that list, and the owners stay the two
  // they were.
  expect(registry.allowPendingSender('w', 'telegram', 'cy')).toMatchObject({ bindingId, owners: { length: 2 } });
  await chat.write('listed', { senderId: 'cy' });

  registry.setBindingAccess('w', bindingId, { mode: 'open' });
  await chat.write('open', { senderId: 'eve' });
  // The platform's mode outweighs the chat's own "open", so "locked" never arrives.
  registry.setPlatformAccessMode('w', 'telegram', 'owner-only');
  await chat.write('locked', { senderId: 'eve' });
  // Comparing the whole list in order also proves that the refused texts did not get through.
  expect(sessions.sendMessage.mock.calls.map(([, text]) => text)).toEqual(['/compact now', 'listed', 'open']);
});

it('takes a code once, in time, and not from somebody who guesses', async () => {
  const test = new TestMessaging();
  const chat = await test.connect('lark');
  const issue = () => test.registry.generatePairingCode('w', 's1', 'lark').code;
  const pair = async (code: string, senderId = 'ann') => {
    await chat.write(`/pair ${code}`, { senderId });
    return chat.texts().at(-1);
  };
  const late = issue();
  // One millisecond past the lifetime of the code.
  vi.advanceTimersByTime(PAIRING_TTL_MS + 1);
  expect(await pair(late)).toMatch(/^Invalid/);

  const code = issue();
  // Five digits are no code at all, yet each try counts. The sixth is refused even with the right
  // code, and it does not spend that code, as ann's success on the next line shows.
  for (let attempt = 0; attempt < 5; attempt++) await pair('12345', 'eve');
  expect(await pair(code, 'eve')).toMatch(/Too many/);
  expect(await pair(`${code.slice(0, 3)} ${code.slice(3)}`)).toMatch(/Paired with "First"/);
  expect(await pair(code)).toMatch(/^Invalid/);

  const besieged = issue();
  // Keeps the wrong guess from being the issued code by chance.
  const wrong = besieged === '000000' ? '000001' : '000000';
  // Each account guesses just once, so the limit for a single sender never applies. It is the sum
  // of wrong guesses that makes the code worthless, even for a right try afterwards.
  for (let account = 0; account < MAX_WRONG_GUESSES; account++) await pair(wrong, `eve-${account}`);
  expect(await pair(besieged, 'eve-last')).toMatch(/^Invalid/);
});

it('tells when a file cannot be kept, and deletes the download of anybody', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  const localPath = test.file('download.txt');
  for (const senderId of ['eve', 'ann']) {
    // Written anew in each round, since the handling of a message deletes it: for eve although she
    // is refused, for ann although keeping the file fails.
    writeFileSync(localPath, 'text');
    await chat.write('', { senderId, attachments: [{ type: 'document', fileId: 'f', localPath }] });
    expect(existsSync(localPath)).toBe(false);
  }
  expect(chat.texts().at(-1)).toBe('Failed to send message to session: The disk is full');
});

it.each(PLATFORM_IDS)('keeps the commands of a %s chat from who is not on its list', async (platform) => {
  const test = new TestMessaging();
  const { registry, sessions } = test;
  const chat = await test.paired(platform);
  registry.setBindingAccess('w', registry.getBindings('w')[0]!.id, { mode: 'allow-list', allowedSenderIds: ['bob'] });
  const before = registry.getBindings('w');
  // With a question open, the "yes" below would answer it if eve were let through.
  sessions.getOpenQuestion = () => ({ requestId: 'q', sessionId: 's1', question: 'Go?', allowFreeText: true });
  const answerQuestion = vi.spyOn(sessions, 'answerQuestion');
  for (const text of ['/status', '/stop', '/compact', 'yes', '/bind s1', '/new', '/unbind']) {
    await chat.write(text, { senderId: 'eve', isGroup: true });
  }
  // "First" is the session's name, which a reply to /status would have given away.
  expect([registry.getBindings('w'), chat.texts().join().includes('First')]).toEqual([before, false]);
  for (const call of [sessions.stopFromChat, sessions.sendMessage, answerQuestion]) expect(call).not.toHaveBeenCalled();

  // Ann is not on the list either, but she has paired, and her command still works. For ordinary
  // messages the list does shut out an owner.
  await chat.write('/stop');
  expect(sessions.stopFromChat).toHaveBeenCalledOnce();
});

it('fetches no file of a stranger, and tells of one that did not arrive', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  const download = vi.fn(() => Promise.reject(new AttachmentTooLargeError()));
  // The three are a stranger elsewhere, a stranger in the paired chat, and ann herself in a chat
  // without a session.
  for (const from of [EVE, { senderId: 'eve' }, { channelId: 'unbound' }]) await chat.write('', { ...from, download });
  expect(download).not.toHaveBeenCalled();

  await chat.write('Look', { download });
  // A download that succeeds but brings no files is told as a failure too.
  await chat.write('', { download: async () => [] });
  expect(chat.texts().slice(-2)).toEqual([
    'Attachment too large (>20MB). Not forwarded.',
    'Failed to download your attachment. Please try again.',
  ]);
  // "Look" is held back as well: a text whose file did not arrive is not sent alone.
  expect(test.sessions.sendMessage).not.toHaveBeenCalled();
});

it('lets no text overtake a slow file, and neither reach a session that was unbound meanwhile', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  const files = Promise.withResolvers<[]>();
  // Neither write is awaited, because the first can't end before the download is released below.
  const writing = [chat.write('A file', { download: () => files.promise }), chat.write('And a text')];
  // Lets both writes get as far as they can, so that the unbinding falls in the middle of the
  // wait.
  await vi.advanceTimersByTimeAsync(0);
  test.registry.unbindSession('w', 's1');
  files.resolve([]);
  await Promise.all(writing);
  expect(test.sessions.sendMessage).not.toHaveBeenCalled();
});

it('tells who wrote it of a message that a stop took back, and of no other', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  await chat.write('Read long ago');
  await test.emit('complete');
  // "Running" is at work when the stop comes, so it is not among the queued messages that are
  // handed back.
  for (const text of ['Running', 'Waiting', '/clear Afresh']) await chat.write(text);
  // "/clear Afresh" comes back in two pieces and must be told as the one message that was written.
  // "Read long ago" was finished before, and "From a window" was not written in this chat.
  await test.emit('interrupted', { queuedMessages: ['Waiting', '/clear', 'Afresh', 'Read long ago', 'From a window'] });
  // A second stop that names "Waiting" again brings no second notice.
  await test.emit('interrupted', { queuedMessages: ['Waiting'] });
  const told = ['Waiting', '/clear Afresh'].map((text) => expect.stringMatching(`^⏹ Stopped before [^]*\n${text}$`));
  expect(chat.texts()).toEqual(told);
});
