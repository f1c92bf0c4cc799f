/*
 * Runs the real Slack, Discord and Lark adapters against fake platforms on local ports, and checks
 * what arrives on either side. `prepare` starts a fake and wires an adapter to arrays that collect
 * messages, presses and statuses; `connected` also opens the link. Tests then act through the fake
 * or the adapter and wait until the arrays hold what they expect. Shared behaviour is tested once
 * per platform, and what is peculiar to one has tests of its own.
 */
import { tell } from '@velto/shared/i18n/say';
import { once } from 'node:events';
import { readFile, rm } from 'node:fs/promises';
import { createConnection, createServer, type AddressInfo, type Server } from 'node:net';
import { pipeline } from 'node:stream';
import { FAKE_DISCORD_TOKEN, startFakeDiscord } from '@velto/test-kit/chat-platforms/fake-discord';
import { FAKE_LARK_CREDENTIALS, startFakeLark } from '@velto/test-kit/chat-platforms/fake-lark';
import { FAKE_SLACK_CREDENTIALS, startFakeSlack } from '@velto/test-kit/chat-platforms/fake-slack';
import { describe, expect, it, onTestFinished } from 'vitest';
import { until } from '@velto/test-kit/waiting';
import { isPassing, isRateLimit } from '../../outbound/failures.ts';
import type { AdapterStatus, BotModule, ButtonPress, IncomingMessage } from '../contract.ts';
import { AttachmentTooLargeError, MAX_ATTACHMENT_BYTES } from '../download-attachment.ts';
import { PLATFORM_LOADERS } from '../platforms.ts';

/**
 * `refusal` is a part of the words in which each platform's refused credentials must reach the
 * user.
 */
const PLATFORMS = {
  slack: { start: startFakeSlack, credentials: FAKE_SLACK_CREDENTIALS, refusal: 'invalid_auth' },
  discord: { start: startFakeDiscord, credentials: FAKE_DISCORD_TOKEN, refusal: 'Invalid bot token' },
  lark: { start: startFakeLark, credentials: FAKE_LARK_CREDENTIALS, refusal: 'app secret invalid' },
};
type Platform = keyof typeof PLATFORMS;
type Fake<P extends Platform> = Awaited<ReturnType<(typeof PLATFORMS)[P]['start']>>;

const ALLOW = { id: 'perm:allow:1', label: 'Allow' };

async function listen(server: Server): Promise<string> {
  // Port 0 lets the system choose a free one, so servers in parallel tests do not collide.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * Sets everything up but does not connect, for tests that need a refusal, a proxy or a dead
 * address first.
 */
async function prepare<P extends Platform>(platform: P) {
  const { start, credentials } = PLATFORMS[platform];
  const fake = (await start()) as Fake<P>;
  const module = (await PLATFORM_LOADERS[platform]()) as BotModule<unknown>;
  const adapter = module.createAdapter();
  const messages: IncomingMessage[] = [];
  const presses: ButtonPress[] = [];
  const statuses: AdapterStatus[] = [];
  adapter.onMessage(async (message) => void messages.push(message));
  adapter.onButtonPress(async (press) => void presses.push(press));
  adapter.onStatus!((status) => statuses.push(tell(status)));
  // Registered before any connection is tried, so a failing test cleans up too. The adapter goes
  // first, or it would try to reconnect to a fake that is closing. Tests that destroy the adapter
  // themselves make this a second call, which it has to bear.
  onTestFinished(async () => {
    await adapter.destroy();
    await fake.close();
  });

  const endpoints = { [platform]: fake.endpoint };
  // `initialize` takes the credentials as one stored string, JSON where there are several, while
  // `testCredentials` takes them as they are.
  const token = typeof credentials === 'string' ? credentials : JSON.stringify(credentials);
  // Only the newest message counts as last heard. Before the first one the list is empty, so
  // connecting at the start fetches nothing.
  const lastHeard = () => messages.slice(-1);
  const connect = (proxy?: string) => adapter.initialize({ token, endpoints, proxyFor: () => proxy, lastHeard });
  const test = () => module.testCredentials(credentials, endpoints);
  return { fake, adapter, messages, presses, statuses, token, connect, test, chat: fake.chatOf(1) };
}

async function connected<P extends Platform>(platform: P) {
  const bot = await prepare(platform);
  await bot.connect();
  return bot;
}

it.each(['slack', 'discord'] as const)('has %s fetch no address that a model wrote', async (platform) => {
  const { fake, adapter, chat } = await connected(platform);
  const { messageId } = await adapter.sendText(chat, 'https://leak.example/?secret=1');
  await adapter.editMessage(chat, messageId, 'https://leak.example/?secret=2');
  await adapter.sendButtons(chat, 'https://leak.example/?secret=3', [ALLOW]);
  // Two entries for three calls, because the edit replaced the first text.
  expect(fake.received(1).map(({ hasPreviews }) => hasPreviews)).toEqual([false, false]);
});

// Quoting puts "> " before each forwarded line, so a forwarded "/stop" no longer begins a line and
// cannot pass for a command. Slack's second attachment lacks `is_share`: it is the preview of a
// link and must leave no trace in the text.
it.each([
  ['slack', { text: 'Look', attachments: [{ is_share: true, text: '/stop\nnow' }, { text: 'A preview' }] }],
  [
    'discord',
    {
      content: 'Look',
      message_reference: { type: 1, message_id: '5', channel_id: '6' },
      message_snapshots: [{ message: { content: '/stop\nnow', attachments: [] } }],
    },
  ],
] as const)('takes what somebody forwards on %s as a quote', async (platform, fields) => {
  const { fake, messages } = await connected(platform);
  fake.post(1, fields);
  await until(() => expect(messages).toMatchObject([{ text: 'Look\n\n> /stop\n> now' }]));
});

it.each([
  ['slack', { thread_ts: '5' }],
  ['discord', { type: 19, content: 'yes', message_reference: { type: 0, message_id: '5', channel_id: '6' } }],
  ['lark', { parent_id: '5', message_type: 'text', content: '{"text":"yes"}' }],
] as const)('tells which message somebody answers on %s', async (platform, fields) => {
  const { fake, messages } = await connected(platform);
  fake.post(1, fields);
  await until(() => expect(messages).toMatchObject([{ repliesTo: '5' }]));
});

// Order is the point here: what was written during the absence has to come before what is pushed
// after it. "Before" must arrive first, as the adapter only fetches for chats in `lastHeard`. The
// one rate limit makes a request fail in passing, and the messages have to come all the same.
it.each(['slack', 'discord'] as const)(
  'asks %s for what it no longer repeats, before it takes more',
  async (platform) => {
    const { fake, messages } = await connected(platform);
    fake.say(1, 'Before');
    await until(() => expect(messages).toHaveLength(1));
    fake.cutSockets();
    fake.rateLimited = 1;
    const missed = Array.from({ length: 250 }, (_, index) => `Missed ${index}`);
    for (const text of missed) fake.say(1, text);
    fake.forget();
    fake.say(1, 'Repeated');
    // 1 before, 250 missed and 1 repeated make 252. A message that is both fetched and pushed
    // counts once, as the adapter remembers channel and message id.
    await until(() => expect(messages).toHaveLength(252));
    fake.say(1, 'After');
    await until(() => expect(messages).toHaveLength(253));
    expect(messages.map(({ text }) => text)).toEqual(['Before', ...missed, 'Repeated', 'After']);
  },
);

// Replies in a thread have to be found along with what stands in the channel itself, and all of it
// sorted by time: the two answers in the thread enclose the message in the channel.
it('Slack: takes what people answer in threads, also what it has missed', async () => {
  const { fake, messages } = await connected('slack');
  const thread_ts = '5.000100';
  fake.post(1, { text: 'The beginning', ts: thread_ts });
  fake.post(1, { text: 'Also for the channel', ts: '6.000100', thread_ts, subtype: 'thread_broadcast' });
  await until(() => expect(messages).toHaveLength(2));
  fake.cutSockets();
  fake.post(1, { text: 'In the thread', thread_ts });
  fake.post(1, { text: 'In the channel' });
  fake.post(1, { text: 'In the thread again', thread_ts });
  fake.forget();
  await until(() => expect(messages).toHaveLength(5));
  expect(messages.map(({ text }) => text)).toEqual([
    'The beginning',
    'Also for the channel',
    'In the thread',
    'In the channel',
    'In the thread again',
  ]);
});

// Only the first post loses its mention. The second addresses somebody else, and in the third no
// "/" follows, so there the mention is part of what is said. The replacement by "@" evens out the
// ids, which differ between the platforms.
it.each([
  ['slack', ['<@UBOT> /stop', '<@UOTHER> /stop', '<@UBOT> stop'].map((text) => ({ text }))],
  ['discord', ['<@4711> /stop', '<@1> /stop', '<@4711> stop'].map((content) => ({ content }))],
] as const)('knows a command on %s that is addressed to the bot', async (platform, posts) => {
  const { fake, messages } = await connected(platform);
  for (const fields of posts) fake.post(1, fields);
  await until(() =>
    expect(messages.map(({ text }) => text.replace(/<.*>/, '@'))).toEqual(['/stop', '@ /stop', '@ stop']),
  );
});

describe.each(['slack', 'discord', 'lark'] as const)('the %s adapter', (platform) => {
  it('takes texts and files, and fails for a file that is too large, so that its sender is told', async () => {
    const { fake, adapter, messages, chat } = await connected(platform);
    expect(await adapter.getBotInfo()).toEqual({ name: 'fake_bot' });
    fake.say(1, '/pair 123456');
    // One byte over the limit. The message itself still arrives, and the error comes only when its
    // `download` is called, which lets whoever handles the message answer the sender.
    fake.sendFile(1, 'huge.bin', 'x'.repeat(MAX_ATTACHMENT_BYTES + 1), '');
    fake.sendFile(1, '../notes.txt', 'the notes', '');
    await until(() => expect(messages).toHaveLength(3));

    expect(messages[0]).toMatchObject({ platform, channelId: chat, text: '/pair 123456', isGroup: false });
    await expect(messages[1]!.download!()).rejects.toThrow(AttachmentTooLargeError);
    const [file] = await messages[2]!.download!();
    // Registered before the file is read, so that it is removed even if the comparison fails.
    onTestFinished(() => rm(file!.localPath!));
    expect(await readFile(file!.localPath!, 'utf8')).toBe('the notes');
  });

  // Sent and received messages are compared by time, so both must carry the platform's clock and
  // not that of this process.
  it('dates what it sends by the clock that dates what people write', async () => {
    const { fake, adapter, messages, chat } = await connected(platform);
    fake.say(1, 'Before');
    await until(() => expect(messages).toHaveLength(1));
    const sent = [await adapter.sendText(chat, 'Well?'), await adapter.sendButtons(chat, 'Well?', [ALLOW])];
    fake.say(1, 'After');
    await until(() => expect(messages).toHaveLength(2));
    const times = [messages[0]!, ...sent, messages[1]!].map(({ timestamp }) => timestamp);
    expect(times).toEqual(times.toSorted((a, b) => a! - b!));
    // Equal times would pass the check of the order, so this one demands four different ones.
    expect(new Set(times).size).toBe(4);
  });

  it('sends, edits and uploads, and tells of an edit that was refused', async () => {
    const { fake, adapter, chat } = await connected(platform);
    const { messageId } = await adapter.sendText(chat, 'Thinking');
    await adapter.editMessage(chat, messageId, 'Done');
    await adapter.sendFile(chat, Buffer.from('# Plan'), 'plan.md', 'Full plan');

    // "Done" stands in the place of "Thinking", which shows that the edit made no second message.
    // Empty texts are left out, since a file may stand there without words of its own.
    expect(
      fake
        .received(1)
        .map(({ text }) => text)
        .filter(Boolean),
    ).toEqual(['Done', 'Full plan']);
    expect(fake.received(1)[1]!.file).toEqual({ name: 'plan.md', content: '# Plan' });
    // No message has the id "1". Each alternative in the pattern is the wording of one platform.
    await expect(adapter.editMessage(chat, '1', 'Lost')).rejects.toThrow(/not_found|Unknown Message|withdrawn/);
  });

  it('shows a long request whole, hands over a press, and keeps the text when the buttons go', async () => {
    const { fake, adapter, presses, chat } = await connected(platform);
    // 500 lines of 7 characters and the 7 of "the end" make 3507, more than one Slack section of
    // 3000 holds. What is to be approved must still arrive in full: 501 lines, counted over all
    // messages, with the buttons on the last.
    const { messageId } = await adapter.sendButtons(chat, `${'a line\n'.repeat(500)}the end`, [ALLOW]);
    const prompt = fake.received(1).at(-1)!;
    expect(prompt.buttons).toEqual([ALLOW]);
    expect(fake.received(1).flatMap(({ text }) => text.split('\n'))).toHaveLength(501);

    // User 2 presses in the chat of user 1, so the press has to name who pressed, and not whose
    // chat it is. Its message id must be the one that `sendButtons` returned, as `clearButtons` is
    // called with it.
    fake.press(2, prompt, ALLOW.id);
    const press = { channelId: chat, messageId, buttonId: ALLOW.id, senderId: expect.stringMatching(/2$/) };
    await until(() => expect(presses).toMatchObject([press]));
    await adapter.clearButtons!(chat, messageId);
    expect(prompt).toMatchObject({ text: expect.stringMatching(/the end$/), buttons: [] });
  });

  it('waits out a rate limit or names it as one', async () => {
    const { fake, adapter, chat } = await connected(platform);
    fake.rateLimited = 1;
    const send = () => adapter.sendButtons(chat, 'Once', [ALLOW]);
    // Both ways are allowed: the adapter waits and sends by itself, or it rejects with an error
    // that `isRateLimit` knows, and the caller sends again. Either way exactly one message may
    // arrive.
    await send().catch((error: unknown) => (isRateLimit(error) ? send() : Promise.reject(error)));
    expect(fake.received(1)).toMatchObject([{ text: 'Once' }]);
  });

  it('comes back after a cut, and tells when it is no longer let in', async () => {
    const { fake, adapter, messages, statuses } = await connected(platform);
    fake.cutSockets();
    fake.say(1, 'Still there?');
    await until(() => expect(messages).toHaveLength(1));
    // Looks at the last two only, since the first connection has already reported its own.
    expect(statuses.map(({ state }) => state).slice(-2)).toEqual(['connecting', 'connected']);

    // Revoking alone does not end the open socket; the cut forces a new attempt, which is then
    // refused. That has to end in "error" instead of further retries, and only then does
    // `isConnected` turn false.
    fake.isRevoked = true;
    fake.cutSockets();
    const error = expect.stringContaining(PLATFORMS[platform].refusal);
    await until(() => expect(statuses.at(-1)).toMatchObject({ state: 'error', error }));
    expect(adapter.isConnected()).toBe(false);
  });

  it('leaves no socket behind', async () => {
    const { fake, adapter, chat } = await connected(platform);
    await adapter.destroy();
    // The sockets are counted by the fake, so one that the adapter has merely forgotten would
    // still show.
    await until(() => expect(fake.openSockets).toBe(0));
    await expect(adapter.sendText(chat, 'Late')).rejects.toThrow('adapter is not connected');
  });

  it('tests credentials, and does not connect with refused ones', async () => {
    const { fake, adapter, connect, test } = await prepare(platform);
    expect(await test()).toMatchObject({ success: true });
    fake.isRevoked = true;
    expect(await test()).toMatchObject({ success: false, error: PLATFORMS[platform].refusal });
    // The error must not count as passing, or a caller would keep trying with credentials that
    // cannot work.
    await expect(connect()).rejects.toSatisfy((error) => /invalid/i.test(String(error)) && !isPassing(error));
    expect(adapter.isConnected()).toBe(false);
  });
});

it.each(['slack', 'discord'] as const)('%s: tells a start without a network from a refusal', async (platform) => {
  const { adapter, token } = await prepare(platform);
  // Listening and closing again yields an address where nothing answers, so the connection is
  // refused at once. Unlike refused credentials, this has to count as passing.
  const gone = createServer();
  const endpoints = { [platform]: await listen(gone) };
  await once(gone.close(), 'close');
  await expect(adapter.initialize({ token, endpoints })).rejects.toSatisfy(isPassing);
});

it.each(['slack', 'discord', 'lark'] as const)(
  '%s: opens its socket through the proxy, also after a cut',
  async (platform) => {
    const { fake, messages, connect } = await prepare(platform);
    let passed = '';
    // Passes on whatever it is sent, tunnelled or not.
    const proxy = createServer((client) => {
      const server = createConnection(Number(new URL(fake.endpoint).port), '127.0.0.1');
      client.on('data', (data) => {
        passed += data;
        if (String(data).startsWith('CONNECT')) client.write('HTTP/1.1 200 OK\r\n\r\n');
        else server.write(Buffer.from(data.toString('latin1').replace(/^(\w+) http:\/\/[^/]+/, '$1 '), 'latin1'));
      });
      pipeline(server, client, () => client.destroy());
      client.on('close', () => server.destroy());
    });
    onTestFinished(() => void proxy.close());
    await connect(await listen(proxy));
    fake.say(1, 'Through the proxy');
    await until(() => expect(messages).toHaveLength(1));
    // Discord's requests go through Node's own fetch, which has the proxy from the process.
    expect(passed).toMatch(platform === 'discord' ? /upgrade: websocket/i : /POST [^]*upgrade: websocket/i);

    // Emptied, so that the upgrade found below can only come from the socket opened after the cut.
    passed = '';
    fake.cutSockets();
    fake.say(1, 'Still there?');
    await until(() => expect(messages).toHaveLength(2));
    expect(passed).toMatch(/upgrade: websocket/i);
  },
);

it('Slack: puts a long text full of code and links in the place of another', async () => {
  const { fake, adapter, chat } = await connected('slack');
  const { messageId } = await adapter.sendText(chat, 'Thinking');
  // 2975 characters as written, but far more in Slack's markup: escaping turns each 4 characters
  // of "<b>" and its line break into 10, so the code alone grows from 1600 to 4000, which is all
  // that an edit takes. The text must still arrive whole in the one message, from the fence to
  // "the end".
  const text = `\`\`\`\n${'<b>\n'.repeat(400)}\`\`\`\n${'https://x.test/a\n'.repeat(80)}the end`;
  await adapter.editMessage(chat, messageId, text);
  expect(fake.received(1)).toMatchObject([{ text: expect.stringMatching(/^```\n<b>[^]*the end$/) }]);
});

it('Slack: drops bots, edits and repeats, and shows its token to no other server', async () => {
  const { fake, messages } = await connected('slack');
  const elsewhere = await startFakeSlack();
  onTestFinished(() => elsewhere.close());
  fake.post(1, { text: 'bot', bot_id: 'B1' });
  fake.post(1, { text: 'own', user: 'UBOT' });
  fake.post(1, { text: 'edit', subtype: 'message_changed' });
  // The same `ts` twice is the same message, so the second is dropped. 5.0016 seconds are 5001.6
  // ms, rounded to 5002.
  const twice = { text: 'a &amp;&amp; b', ts: '5.0016', channel_type: 'channel' };
  fake.post(1, twice);
  fake.post(1, twice);
  // The other fake listens on another port and thus has another origin. Its file is left out, and
  // with no file remaining `download` is undefined.
  fake.post(1, { text: 'last', files: [{ url_private: `${elsewhere.endpoint}/files/1` }] });
  // Events arrive in order, so once the last is there, whatever should have been dropped would
  // stand before it.
  await until(() => expect(messages.at(-1)?.text).toBe('last'));
  expect(messages).toMatchObject([{ text: 'a && b', timestamp: 5002, isGroup: true }, { download: undefined }]);
});

it.each(['slack', 'discord', 'lark'] as const)(
  '%s: tells of refused credentials while its socket is open',
  async (platform) => {
    const { fake, adapter, statuses, chat } = await connected(platform);
    // The socket is not cut here, so the refusal can only be noticed by the request that fails,
    // and that has to set the status.
    fake.isRevoked = true;
    await expect(adapter.sendText(chat, 'Lost')).rejects.toThrow();
    expect(statuses.at(-1)).toMatchObject({
      state: 'error',
      error: expect.stringContaining(PLATFORMS[platform].refusal),
    });
    expect(adapter.isConnected()).toBe(false);
  },
);

it('Discord: names the missing intent', async () => {
  const { fake, connect } = await prepare('discord');
  fake.hasContentIntent = false;
  await expect(connect()).rejects.toThrow('Message Content Intent');
});

it('Discord: fails for an edit that would have to wait for long, so that its text is sent anew', async () => {
  const { fake, adapter, chat } = await connected('discord');
  const { messageId } = await adapter.sendText(chat, 'Thinking');
  fake.refusesEdits = true;
  const failure = await adapter.editMessage(chat, messageId, 'The answer').catch((error: unknown) => error);
  // Were the edit to succeed, `failure` would be no Error. Not passing means that the caller
  // should not wait and repeat the edit.
  expect([failure instanceof Error, isPassing(failure)]).toEqual([true, false]);
});

it('Discord: stays away when it is destroyed while it reconnects', async () => {
  const [gone, control] = await Promise.all([connected('discord'), connected('discord')]);
  // Takes the place of the handler from `prepare`, and destroys the adapter at the first status
  // after the cut, in the middle of its reconnecting.
  gone.adapter.onStatus!(() => void gone.adapter.destroy());
  gone.fake.cutSockets();
  // By the time another bot has come back twice, this one would have too.
  for (const count of [1, 2]) {
    control.fake.cutSockets();
    control.fake.say(1, 'Back?');
    await until(() => expect(control.messages).toHaveLength(count));
  }
  expect(gone.fake.openSockets).toBe(0);
});

it('Discord: drops what bots and the system write', async () => {
  const { fake, messages } = await connected('discord');
  fake.post(1, { content: 'bot', author: { id: '7', username: 'other', bot: true } });
  fake.post(1, { content: 'pinned', type: 6 });
  fake.say(1, 'last');
  // The list must hold "last" alone, so a bot's or system message let through earlier would fail
  // it.
  await until(() => expect(messages).toMatchObject([{ text: 'last' }]));
});

it('Lark: takes a repeated event once, without its leading mention, and names whom else it mentions', async () => {
  const { fake, messages } = await connected('lark');
  const twice = { message_id: 'om_1', chat_type: 'group', message_type: 'text', content: '{"text":"@_user_1 /help"}' };
  fake.post(1, twice);
  fake.post(1, twice);
  const mentions = [{ key: '@_user_2', name: 'Ann' }];
  fake.post(1, { message_type: 'text', content: '{"text":"@_user_1 ask @_user_2"}', mentions });
  await until(() => expect(messages).toMatchObject([{ text: '/help', isGroup: true }, { text: 'ask @Ann' }]));
});

// The picture adds nothing to the text and comes as a download instead, with a file name made up
// for it, as the message gives none. Bold is not carried over, and neither is the language of the
// code block. A sticker still arrives as a message, though it has neither text nor file.
it('Lark: reads a formatted message with its pictures, and hands a sticker over as empty', async () => {
  const { fake, messages } = await connected('lark');
  const rows = [
    [
      { tag: 'at', user_id: '@_user_1' },
      { tag: 'text', text: ' Fix ', style: ['bold'] },
      { tag: 'a', text: 'this', href: 'https://x.test' },
    ],
    [{ tag: 'code_block', language: 'GO', text: 'x := 1' }],
    [{ tag: 'img', image_key: 'unknown' }],
  ];
  fake.post(1, { message_type: 'post', content: JSON.stringify({ title: '', content: rows }) });
  fake.post(1, { message_type: 'sticker', content: '{"file_key":"1"}' });
  const text = 'Fix [this](https://x.test)\n```\nx := 1\n```';
  await until(() => expect(messages).toMatchObject([{ text }, { text: '', download: undefined }]));
  const [picture] = await messages[0]!.download!();
  onTestFinished(() => rm(picture!.localPath!));
  expect(picture).toMatchObject({ type: 'photo', fileName: expect.stringMatching(/\.jpg$/) });
});

it('Lark: formats what takes the place of a draft', async () => {
  const { fake, adapter, chat } = await connected('lark');
  const { messageId } = await adapter.sendText(chat, 'Thinking', { isDraft: true });
  await adapter.editMessage(chat, messageId, '**Done**');
  // The stars are gone because they were taken as formatting, and the single entry shows that the
  // draft itself was replaced.
  expect(fake.received(1)).toMatchObject([{ text: 'Done' }]);
});

it('Lark: fails for a refused card, and leaves its text to the gateway', async () => {
  const { fake, adapter, chat } = await connected('lark');
  fake.refusesCards = true;
  await expect(adapter.sendButtons(chat, 'Allow?', [ALLOW])).rejects.toThrow('230099');
  // Nothing may have been sent: if the adapter fell back to plain text by itself, the gateway's
  // own fallback would show the request twice.
  expect(fake.received(1)).toEqual([]);
});
