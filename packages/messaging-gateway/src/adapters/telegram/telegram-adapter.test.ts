/*
 * Drives the Telegram adapter against a fake Telegram that is started anew before each test. The
 * tests post messages and press buttons on the fake, then look at what reached the arrays
 * messages, presses and statuses, or at the calls and messages the fake has recorded. Most of them
 * end a batch with settle(), which sends a marker text, waits for it and takes it out again, so
 * that they compare only their own messages.
 */
import { readFileSync, rmSync } from 'node:fs';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { setupI18n } from '@velto/shared/i18n/setup';
import { messageOf } from '@velto/shared/utils/message-of';
import {
  FAKE_TELEGRAM_TOKEN as token,
  startFakeTelegram,
  type FakeTelegram,
} from '@velto/test-kit/chat-platforms/fake-telegram';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { until } from '@velto/test-kit/waiting';
import { isPassing, retryAfterMs } from '../../outbound/failures.ts';
import type { AdapterStatus, ButtonPress, IncomingMessage } from '../contract.ts';
import { AttachmentTooLargeError, MAX_ATTACHMENT_BYTES } from '../download-attachment.ts';
import { reconnectDelayMs } from './polling.ts';
import { TelegramAdapter } from './telegram-adapter.ts';
import { testCredentials } from './test-credentials.ts';

/**
 * The Bot API gives groups negative chat ids, while a private chat has the positive id of its
 * user.
 */
const FORUM = -100;

let telegram: FakeTelegram;
let adapter: TelegramAdapter;
let messages: IncomingMessage[];
let presses: ButtonPress[];
let statuses: AdapterStatus[];

const callsOf = (name: string) => telegram.calls.filter(({ method }) => method === name).map(({ params }) => params);

/** Updates are handled in order, so all before this one is done when it has arrived. */
async function settle(): Promise<void> {
  telegram.say(1, 'last');
  await until(() => expect(messages.at(-1)?.text).toBe('last'));
  messages.pop();
}

beforeEach(async () => {
  [messages, presses, statuses] = [[], [], []];
  telegram = await startFakeTelegram();
  adapter = new TelegramAdapter();
  // The handlers are set before initialize, so even the first update finds them. The texts "fail"
  // and "hang" never reach the array: one throws, the other waits on a promise that nothing
  // settles.
  adapter.onMessage(async (message) => {
    if (message.text === 'fail') throw new Error('The handler failed');
    if (message.text === 'hang') await new Promise(() => {});
    messages.push(message);
  });
  adapter.onButtonPress(async (press) => void presses.push(press));
  adapter.onStatus((status) => statuses.push(status));
  await adapter.initialize({ token, endpoints: { telegram: telegram.endpoint } });
});

afterEach(async () => {
  // Comes first, so that a test which broke off with faked timers leaves neither the cleanup nor
  // the next test waiting on a clock that stands still.
  vi.useRealTimers();
  await adapter.destroy();
  await telegram.close();
});

it.each([
  [` ${token} `, { success: true, botName: 'Fake Bot', botUsername: 'fake_bot' }],
  ['  ', { success: false, error: 'Token is empty' }],
  ['1:wrong', { success: false, error: 'Unauthorized' }],
])('tests the token %j', async (given, result) => {
  expect(await testCredentials(given, { telegram: telegram.endpoint })).toEqual(result);
});

it('has words for the user when it starts with a token that was revoked', async () => {
  await setupI18n().changeLanguage('en');
  const start = new TelegramAdapter().initialize({ token: '1:revoked', endpoints: { telegram: telegram.endpoint } });
  // The rejection carries an engine text that still has to be translated. If the start did not
  // reject, String would make "undefined" of its result and the comparison below would fail.
  const reason = String(await start.catch(messageOf));
  expect(translateEngineText(reason)).toBe('Telegram no longer accepts this bot token.');
});

it('takes only attempts to pair from a group that is not the paired one', async () => {
  // Only the first two get through, the second without the bot's name. "/pairing" is another word,
  // and " /pair" does not begin with the command.
  for (const text of ['/pair 1', '/PAIR@fake_bot', '/pairing', ' /pair', 'hello']) telegram.post(1, FORUM, { text });
  telegram.post(1, FORUM, { photo: [telegram.store('x')] });
  await adapter.sendButtons(`${FORUM}`, 'Well?', [{ id: 'yes', label: 'Yes' }]);
  telegram.press(1, telegram.received(FORUM)[0]!, 'yes');
  await settle();
  expect(messages.map(({ text }) => text)).toEqual(['/pair 1', '/PAIR']);
  expect(presses).toEqual([]);
  // The press is not handed on but is answered all the same, because Telegram's apps show a button
  // as busy until then. The answer may come after settle() has returned, hence the wait.
  await until(() => expect(callsOf('answerCallbackQuery')).toHaveLength(1));
});

it('keeps the topics of the paired forum apart', async () => {
  expect(await adapter.getChatInfo(`${FORUM}`)).toEqual({ type: 'supergroup', isForum: true, title: 'Fake Forum' });
  adapter.setAcceptedSupergroupChatId(`${FORUM}`);
  const { threadId } = await adapter.createForumTopic(`${FORUM}`, 'Builds');
  telegram.post(1, FORUM, { text: 'topic', message_thread_id: threadId, is_topic_message: true });
  telegram.post(1, FORUM, { text: '/stop@other_bot' });
  // A reply can carry a thread id without is_topic_message. The 99 must not be taken for a topic,
  // so this message is expected with no threadId.
  telegram.post(1, FORUM, { text: 'a reply in the general topic', message_thread_id: 99 });
  telegram.post(1, FORUM, { text: '/compact@Fake_Bot now' });
  await settle();
  // Three of the four posts arrive: the command for another bot is dropped. The bot's own name is
  // cut from "/compact@Fake_Bot now" although its case differs.
  expect(messages).toMatchObject([
    { threadId, isGroup: true, senderId: '1' },
    { threadId: undefined },
    { text: '/compact now' },
  ]);

  await adapter.sendFile(`${FORUM}`, Buffer.from('# Plan'), 'plan.md', 'The plan', { threadId });
  expect(telegram.received(FORUM)).toMatchObject([{ text: 'The plan', file: { name: 'plan.md', content: '# Plan' } }]);
  // A file goes out as a multipart form, whose fields are text, so the thread id arrives as a
  // string.
  expect(callsOf('sendDocument')).toMatchObject([{ message_thread_id: `${threadId}` }]);

  await adapter.sendButtons(`${FORUM}`, 'Well?', [{ id: 'yes', label: 'Yes' }], { threadId });
  telegram.press(1, telegram.received(FORUM).at(-1)!, 'yes');
  await until(() => expect(presses).toMatchObject([{ buttonId: 'yes', threadId }]));
});

it('takes what somebody forwards as a quote, but not their own words', async () => {
  const from = (id: number) => ({ forward_origin: { type: 'user', date: 1, sender_user: { id } } });
  // The origin is user 2 but the sender is user 1, so each line gets a quote mark and "/stop" no
  // longer stands at the start as a command. The third post has user 1 as its origin and stays a
  // command.
  telegram.post(1, 1, { text: '/stop\nnow', ...from(2) });
  telegram.post(1, 1, { caption: 'a plan', photo: [telegram.store('x')], forward_origin: { type: 'channel' } });
  telegram.post(1, 1, { text: '/stop', ...from(1) });
  await settle();
  expect(messages.map(({ text }) => text)).toEqual(['> /stop\n> now', '> a plan', '/stop']);
});

it('keeps the address of a link that only shows words, also of a forwarded one', async () => {
  // Offsets count UTF-16 units. The emoji takes two and the space one, so "this" starts at 3 and
  // "that" at 12. The bold entry between them must leave no mark in the text.
  const links = [
    { type: 'text_link', offset: 3, length: 4, url: 'https://a.example' },
    { type: 'bold', offset: 8, length: 3 },
    { type: 'text_link', offset: 12, length: 4, url: 'https://b.example' },
  ];
  telegram.post(1, 1, { text: '😀 this and that', entities: links });
  telegram.post(1, 1, { caption: 'Or this', photo: [telegram.store('x')], caption_entities: links.slice(0, 1) });
  await settle();
  expect(messages.map(({ text }) => text)).toEqual([
    '😀 [this](https://a.example) and [that](https://b.example)',
    'Or [this](https://a.example)',
  ]);
});

it('hands over a sticker as empty, so that its sender is told, and nothing that Telegram itself writes', async () => {
  telegram.post(1, 1, { sticker: telegram.store('x') });
  telegram.post(1, 1, { pinned_message: {} });
  await settle();
  expect(messages).toMatchObject([{ text: '' }]);
});

it('takes an album as one message, wherever its caption stands, and keeps no half of it', async () => {
  const lost = telegram.store('lost');
  // Makes the fake refuse the download of this one file. One lost file must fail the whole album,
  // not yield the other file alone.
  telegram.failNext(lost.file_id, 404);
  for (const [album, file, caption] of [
    ['whole', telegram.store('one')],
    ['whole', telegram.store('two'), 'Compare them'],
    ['half', telegram.store('three')],
    ['half', lost],
  ]) {
    telegram.post(1, 1, { photo: [file], caption, media_group_id: album });
  }
  // The four posts make two messages, one for each media_group_id. The caption of the first album
  // stands on its second file and still becomes the text of the whole.
  await settle();
  expect(messages).toHaveLength(2);
  const files = await messages[0]!.download!();
  onTestFinished(() => files.forEach((file) => rmSync(file.localPath!)));
  expect(files.map((file) => readFileSync(file.localPath!, 'utf8'))).toEqual(['one', 'two']);
  expect(messages[0]!.text).toBe('Compare them');
  await expect(messages[1]!.download!()).rejects.toThrow('404');
});

it('takes the pieces of a long text as one message, but no sticker or command after them', async () => {
  // Telegram limits a message to 4096 characters, so two texts of 4000 look like pieces of a
  // longer one, and the short text after them is its end.
  const pieces = ['a', 'b'].map((letter) => letter.repeat(4000));
  for (const text of [...pieces, 'the end']) telegram.say(1, text);
  telegram.post(1, 1, { sticker: telegram.store('x') });
  telegram.say(1, '/stop');
  await until(() => expect(messages).toHaveLength(3));
  // A message put together from texts alone still offers a download, which gives an empty list.
  expect(await messages[0]!.download!()).toEqual([]);
  expect(messages.map(({ text }) => text)).toEqual([[...pieces, 'the end'].join('\n'), '', '/stop']);
});

it('downloads the largest photo, and fails for a file that is too large or lost', async () => {
  const lost = telegram.store('lost');
  telegram.failNext(lost.file_id, 404);
  telegram.post(1, 1, { photo: [telegram.store('small'), telegram.store('large')] });
  // One byte over the limit by its announced size, though the stored file is empty: the refusal
  // rests on the number Telegram gives.
  telegram.post(1, 1, { video: { ...telegram.store(''), file_size: MAX_ATTACHMENT_BYTES + 1 } });
  telegram.post(1, 1, { document: lost });
  await settle();
  const photo = { type: 'photo', mimeType: 'image/jpeg', fileName: expect.stringMatching(/^photo-\d+\.jpg$/) };
  // Handing over a message fetches nothing. The file is asked for only when download() is called,
  // so the failures below reach its caller and not the polling.
  expect(callsOf('getFile')).toEqual([]);
  const [file] = await messages[0]!.download!();
  onTestFinished(() => rmSync(file!.localPath!));
  expect([file, readFileSync(file!.localPath!, 'utf8')]).toMatchObject([photo, 'large']);
  await expect(messages[1]!.download!()).rejects.toThrow(AttachmentTooLargeError);
  await expect(messages[2]!.download!()).rejects.toThrow('404');
});

it('sends plain text when the markup is refused, and leaves other failures to be tried again', async () => {
  // After this refusal the text is sent again as it was given, so the fake receives "**hello**"
  // with its asterisks.
  telegram.failNext('sendMessage', 400, "Bad Request: can't parse entities");
  await adapter.sendText('1', '**hello**');
  telegram.failNext('sendMessage', 429, 'Too Many Requests: retry after 7');
  // The seconds in Telegram's answer come out as milliseconds, 7 as 7000. The adapter does not
  // repeat this call or the next one itself, so only the first text is received at the end.
  expect(await adapter.sendText('1', 'limited').catch(retryAfterMs)).toBe(7000);
  telegram.failNext('sendMessage');
  expect(await adapter.sendText('1', 'cut').catch(isPassing)).toBe(true);
  expect(telegram.received(1).map(({ text }) => text)).toEqual(['**hello**']);
});

it('goes on polling after a handler has failed, and while one takes long', async () => {
  telegram.say(1, 'hang');
  telegram.say(1, 'fail');
  await settle();
  // A handler that throws or never ends says nothing about the link, so no status is reported.
  expect(statuses).toEqual([]);
});

it.each([
  ['a revoked token', 401, 'error'],
  ['another poller', 409, 'connecting'],
  ['a cut connection', undefined, 'connecting'],
])('tells of %s, and comes back by itself', async (_, code, state) => {
  await settle();
  // Only these two are faked. setImmediate stays real for the step below, and so does the network
  // traffic with the fake.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  telegram.failNext('getUpdates', code);
  await new Promise((resolve) => adapter.onStatus((status) => resolve(statuses.push(status))));
  expect([adapter.isConnected(), statuses[0]?.state]).toEqual([false, state]);
  // For a cut connection the status is reported before the library sets its own timer for the next
  // try. One turn of the event loop lets that happen, or the clock would be moved too early.
  await new Promise(setImmediate);
  // Covers the longest first delay, the 30 seconds after a conflict; the revoked token needs 5.
  vi.advanceTimersByTime(30_000);
  vi.useRealTimers();
  await settle();
  expect([adapter.isConnected(), statuses[1]?.state]).toEqual([true, 'connected']);
});

it('waits longer after each failure, up to five minutes', () => {
  expect([1, 2, 7].map((attempt) => reconnectDelayMs(attempt, false))).toEqual([5000, 10_000, 300_000]);
  // The fifth conflict would wait 480 seconds and is cut to 300.
  expect([1, 4, 5].map((attempt) => reconnectDelayMs(attempt, true))).toEqual([30_000, 240_000, 300_000]);
});

it('does not begin to poll when it was destroyed while it connected', async () => {
  const late = new TelegramAdapter();
  const starting = late.initialize({ token, endpoints: { telegram: telegram.endpoint } });
  // Runs while initialize is still under way. That call must then resolve without starting to
  // poll, typing is skipped quietly, and sending a text is refused.
  await late.destroy();
  await starting;
  expect(late.isConnected()).toBe(false);
  await late.sendTyping('1');
  await expect(late.sendText('1', 'hello')).rejects.toThrow('Telegram adapter not initialized');
});
