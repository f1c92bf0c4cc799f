/*
 * Runs the registry end to end against fake adapters and sessions, from saving a token to pairing,
 * restarting and disconnecting. Each test builds its own fixture, lets the adapters fail or answer
 * as it needs, and reads the outcome from the public status, the chat's messages or the files on
 * disk. Retries are driven by moving the clock, so the waiting times chosen here depend on the
 * delays used when connecting.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { TestMessaging } from '../gateway-fixture.ts';

const statusOf = ({ registry }: TestMessaging, platform: 'telegram' | 'whatsapp' = 'telegram') =>
  registry.getConfig('w').runtime[platform];

it('stores nothing of a refused token, and tells a failed connection without its token', async () => {
  const test = new TestMessaging();
  await expect(test.registry.saveTelegramToken('w', 'wrong')).rejects.toThrow('Unauthorized');
  // The credentials are tested before anything is written, so a refusal leaves neither a stored
  // token nor an enabled platform.
  expect([test.credentials.stored.size, statusOf(test).configured]).toEqual([0, false]);

  // The error repeats the token inside an address. "1:token" has seven characters, enough to count
  // as a secret, and is replaced in the error, the status and the log.
  test.onAdapter = (adapter) => (adapter.beforeConnect = () => Promise.reject(new Error('No /bot1:token/getMe')));
  await expect(test.connect()).rejects.toThrow('No /bot[secret]/getMe');
  // Unlike a refused token, one that merely fails to connect stays configured, which is what lets
  // the restart below succeed without saving it again.
  expect(statusOf(test)).toMatchObject({ state: 'error', configured: true, lastError: 'No /bot[secret]/getMe' });
  expect(JSON.stringify(test.logged)).not.toContain('1:token');
  expect(() => test.registry.generatePairingCode('w', 's1', 'telegram')).toThrow('Telegram is not connected');

  test.onAdapter = undefined;
  const chat = await test.restart();
  expect(statusOf(test)).toMatchObject({ state: 'connected', identity: 'velto_bot' });
  // A failure reported after the connection was made must reach the status as well.
  chat.setStatus({ state: 'error', error: 'The token was revoked' });
  expect(statusOf(test)).toMatchObject({ connected: false, lastError: 'The token was revoked' });
});

it.each([
  ['fetch failed', 'waits', 'connected'],
  ['Telegram did not answer in time (bot.init)', 'waits', 'connected'],
  ['401: Unauthorized', 'waits', 'error'],
  ['fetch failed', 'disconnects', 'disconnected'],
])('after a start with "%s", a user who %s finds the bot %s', async (reason, user, state) => {
  const test = new TestMessaging();
  await test.connect();
  test.onAdapter = (adapter) => (adapter.beforeConnect = () => Promise.reject(new Error(reason)));
  await test.restart();
  // An hour of failures brings the retry delay to its limit of 60 seconds, so the further minute
  // below is sure to contain one more attempt.
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(statusOf(test)).toMatchObject({ state: 'error', lastError: reason });

  // From here on the platform would accept a connection. The 401 row still ends in an error
  // because that reason is not retried, and a disconnect cancels the retry that was waiting.
  test.onAdapter = undefined;
  if (user === 'disconnects') await test.registry.disconnectPlatform('w', 'telegram');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(statusOf(test).state).toBe(state);
});

it('connects a bot anew whose link was given up for a passing reason, and no other', async () => {
  const test = new TestMessaging();
  const bot = await test.connect('lark');
  bot.setStatus({ state: 'error', error: 'pullConnectConfig failed: code=1, msg=system busy' });
  // The first retry comes after 5 seconds. The lost adapter is replaced by a second one, not
  // revived.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(test.adapters.map((adapter) => adapter.isConnected())).toEqual([false, true]);
  test.adapters.at(-1)!.setStatus({ state: 'error', error: 'app secret invalid' });
  await vi.advanceTimersByTimeAsync(3_600_000);
  // An invalid secret won't mend itself: even an hour later no third adapter has been made.
  expect(test.adapters).toHaveLength(2);
});

it('lets a disconnect win over a connection that is still being made', async () => {
  const test = new TestMessaging();
  // Holds the connection open halfway, so that the disconnect is sure to come in between.
  const answer = Promise.withResolvers<void>();
  test.onAdapter = (adapter) => (adapter.beforeConnect = () => answer.promise);
  const saving = test.connect();
  // Lets the pending promises run, which brings the save to the point where its adapter is
  // connecting.
  await vi.advanceTimersByTimeAsync(0);
  await test.registry.disconnectPlatform('w', 'telegram');
  answer.resolve();
  // The save does not reject: an attempt that was overtaken ends quietly, with its adapter
  // destroyed and the credential gone.
  expect((await saving).isConnected()).toBe(false);
  expect([statusOf(test).state, test.credentials.stored.size]).toEqual(['disconnected', 0]);
});

it('ends a removed workspace’s bot, even one that hangs', async () => {
  const test = new TestMessaging();
  // This promise never settles, so the removal has to finish without waiting for it; otherwise the
  // test would hang.
  const destroy = vi.spyOn(await test.connect(), 'destroy').mockReturnValue(new Promise(() => {}));
  await Promise.all([test.registry.removeWorkspace('w'), vi.runAllTimersAsync()]);
  expect(destroy).toHaveBeenCalledOnce();
});

it('refuses one bot in two workspaces, also with a renewed token', async () => {
  const { registry } = new TestMessaging();
  // Both tokens begin with bot id 1 and are saved at the same time. Without the queue per
  // platform, each save could look for the other's token before it was stored, and both would
  // succeed.
  const saves = [registry.saveTelegramToken('w', '1:old'), registry.saveTelegramToken('other', '1:new')];
  expect(await Promise.allSettled(saves)).toMatchObject([{ status: 'fulfilled' }, { status: 'rejected' }]);
  // Another bot id is accepted in the workspace that was just refused.
  await registry.saveTelegramToken('other', '2:token');
});

// The first content is cut off in the middle of a word; the second is valid JSON whose owners are
// not a list. Both must count as unreadable.
it.each(['{"enabled": tr', '{"enabled": true, "platforms": {"telegram": {"enabled": true, "owners": 7}}}'])(
  'stays closed when its settings read %s, and keeps them',
  async (content) => {
    const test = new TestMessaging();
    await test.paired();
    await test.restart(() => writeFileSync(test.file('config.json'), content));
    // No second adapter after the restart: the bot is not started from settings that can't be
    // read.
    expect(test.adapters).toHaveLength(1);

    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    const chat = await test.connect().finally(() => warn.mockRestore());
    // After connecting anew, a stranger still gets no answer, so losing the settings does not open
    // the bot to everyone.
    await chat.write('hello', { senderId: 'eve' });
    expect(test.sessions.sendMessage).not.toHaveBeenCalled();
    // The unreadable file is set aside under a new name, not overwritten, so its content can still
    // be recovered.
    expect(readdirSync(test.file('')).join()).toContain('config.json.unreadable-');
  },
);

it('reads the bindings of an older build, without those that are damaged', () => {
  const test = new TestMessaging();
  const old = { id: 'b', workspaceId: 'w', sessionId: 's1', platform: 'slack', channelId: 'c', config: {} };
  mkdirSync(join(test.folder, 'legacy'));
  // The entry lacks an access mode and an enabled flag, and must be read as open and enabled. The
  // null beside it is dropped without losing its neighbour.
  writeFileSync(join(test.folder, 'legacy', 'bindings.json'), JSON.stringify([null, old]));
  expect(test.registry.getBindings('w')).toMatchObject([{ id: 'b', accessMode: 'open', enabled: true }]);
});

it('pairs a forum and gives each name of an automation one topic in it', async () => {
  const test = new TestMessaging();
  const chat = await test.connect();
  const bind = (topicName: string) =>
    test.registry.bindAutomationSession({ workspaceId: 'w', sessionId: 's1', topicName });
  const pairGroup = (channelId: string) =>
    chat.write(`/pair ${test.registry.generateSupergroupPairingCode('w', 'telegram').code}`, { channelId });
  // A supergroup without topics can't hold one topic per automation, so pairing it is refused and
  // nothing can be bound yet.
  chat.chatInfo = { type: 'supergroup' };
  await pairGroup('-1');
  expect(chat.texts('-1')[0]).toContain('does not have topics enabled');
  expect(await bind('News')).toEqual({ ok: false, reason: 'no-supergroup' });

  chat.chatInfo.isForum = true;
  await pairGroup('-1');
  // Both names are the same once trimmed. Asked for at the same moment, they must share topic 1
  // and not create two.
  expect(await Promise.all([bind('News'), bind(' News ')])).toMatchObject([{ threadId: 1 }, { threadId: 1 }]);
  expect(await bind(' ')).toEqual({ ok: false, reason: 'invalid-name' });
  await pairGroup('-2');
  // Topics belong to a group: after pairing another one, the same name gets a new topic there.
  expect(await bind('News')).toEqual({ ok: true, chatId: '-2', threadId: 2, reused: false });

  const restarted = await test.restart();
  // The topic is found again after a restart, so the name is stored and not just remembered.
  expect(await bind('News')).toMatchObject({ threadId: 2, reused: true });
  await test.emit('error', { error: 'Failed' });
  expect(restarted.shown).toMatchObject([{ channelId: '-2', threadId: 2 }]);

  // The failed send is how a deleted topic is noticed. The next binding must then create a new one
  // instead of reusing the dead id.
  restarted.beforeCall = () => Promise.reject(new Error('400: Bad Request: message thread not found'));
  await test.emit('error', { error: 'To a topic that was deleted' });
  expect(await bind('News')).toMatchObject({ ok: true, reused: false });
});

it('brings what an automation writes before the network is up to its topic', async () => {
  const test = new TestMessaging();
  const chat = await test.connect();
  const bind = () => test.registry.bindAutomationSession({ workspaceId: 'w', sessionId: 's1', topicName: 'News' });
  const { code } = test.registry.generateSupergroupPairingCode('w', 'telegram');
  await chat.write(`/pair ${code}`, { channelId: '-1' });
  await bind();
  // The bot is configured but can't connect, as when the application starts before the network is
  // up.
  test.onAdapter = (adapter) => (adapter.beforeConnect = () => Promise.reject(new TypeError('fetch failed')));
  await test.restart();
  // A known topic can be bound without a connection, and the text written meanwhile is held back
  // until a retry succeeds.
  expect(await bind()).toMatchObject({ ok: true, reused: true });
  await test.emit('text_complete', { text: 'Good morning' });
  await test.emit('complete');
  test.onAdapter = undefined;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(test.adapters.at(-1)!.texts('-1')).toEqual(['Good morning']);
  await test.registry.disconnectPlatform('w', 'telegram');
  // A platform that was disconnected on purpose is told apart from one that is merely offline:
  // here binding fails.
  expect(await bind()).toEqual({ ok: false, reason: 'no-adapter' });
});

it('follows WhatsApp’s link, and keeps it until it is forgotten', async () => {
  const test = new TestMessaging();
  const worker = await test.connect('whatsapp');
  worker.emitEvent!({ type: 'connected', jid: '49170' });
  // A single failed send is no loss of the link, so the status must stay connected.
  worker.emitEvent!({ type: 'error', message: 'One send failed' });
  expect(statusOf(test, 'whatsapp')).toMatchObject({ state: 'connected', identity: '49170' });
  await expect(test.registry.submitWhatsAppPhone('w', '+49 170-12')).rejects.toThrow('too short');

  // No login folder exists yet, so this restart makes no adapter and asks for a new link. The next
  // one finds the folder and makes the second adapter counted below.
  await test.restart();
  expect(statusOf(test, 'whatsapp').lastError).toBe('WhatsApp needs to be linked again.');
  await test.restart(() => mkdirSync(test.file('whatsapp-auth/keys'), { recursive: true }));
  expect(test.adapters).toHaveLength(2);
  await test.registry.forgetPlatform('w', 'whatsapp');
  expect(existsSync(test.file('whatsapp-auth'))).toBe(false);
});

it('serves a WhatsApp account in one workspace only, also after a restart, until it is disconnected there', async () => {
  const test = new TestMessaging();
  // Links an account and reports the state together with the number of answers to a command. A
  // refused worker must show an error and also stay silent, hence the 0.
  const link = async (workspaceId: string, jid: string) => {
    await test.registry.startWhatsAppConnect(workspaceId);
    const worker = test.adapters.at(-1)!;
    worker.emitEvent!({ type: 'connected', jid });
    await worker.write('/status');
    return [test.registry.getConfig(workspaceId).runtime.whatsapp.state, worker.shown.length];
  };
  expect(await link('w', '49170')).toEqual(['connected', 1]);
  expect(await link('other', '49170')).toEqual(['error', 0]);
  await test.restart();
  // The number still belongs to the first workspace after a restart, although its worker has not
  // linked anew.
  expect(await link('other', '49170')).toEqual(['error', 0]);
  expect(await link('other', '49171')).toEqual(['connected', 1]);

  await test.registry.disconnectPlatform('w', 'whatsapp');
  expect(await link('other', '49170')).toEqual(['connected', 1]);
  expect(await link('w', '49170')).toEqual(['error', 0]);
  // The link is removed on the phone.
  test.adapters.at(-2)!.emitEvent!({ type: 'disconnected', loggedOut: true });
  // The logout went to the last worker but one, which is that of "other", since the refused
  // attempt of "w" had made the newest. That frees the number for "w".
  expect(await link('w', '49170')).toEqual(['connected', 1]);
});

// Every row takes access away or switches something off. If that can't be saved, the user must
// hear that the old state would return with the next start.
it.each<[string, (test: TestMessaging) => unknown]>([
  ['locking down', ({ registry }) => registry.setPlatformAccessMode('w', 'telegram', 'owner-only')],
  ['removing an owner', ({ registry }) => registry.setPlatformOwners('w', 'telegram', [])],
  ['unbinding', ({ registry }) => registry.unbindSession('w', 's1')],
  ['disconnecting', ({ registry }) => registry.disconnectPlatform('w', 'telegram')],
  ['switching off', ({ registry }) => registry.updateConfig('w', { enabled: false })],
  ['forgetting', ({ registry }) => registry.forgetPlatform('w', 'telegram')],
])('%s tells when a restart would undo it', async (_, change) => {
  const test = new TestMessaging();
  await test.paired();
  rmSync(test.file(''), { recursive: true });
  // With a file where the folder was, every write beneath it fails, whatever rights the test runs
  // with.
  writeFileSync(test.file(''), 'A file in place of the folder');
  // The async wrapper turns an error thrown at once into a rejection, so that one check serves
  // both kinds of methods.
  await expect(async () => change(test)).rejects.toThrow('holds only until the next start');
});

it('tells a chat when its binding or its end could not be saved, and follows it all the same', async () => {
  const test = new TestMessaging();
  const chat = await test.connect('discord');
  const { code } = test.registry.generatePairingCode('w', 's1', 'discord');
  rmSync(test.file(''), { recursive: true });
  writeFileSync(test.file(''), 'A file in place of the folder');
  // The order matters: the second command ends the binding that the first one made, though neither
  // could be written to disk.
  for (const [command, bindings] of [[`/pair ${code}`, [{ sessionId: 's1' }]] as const, ['/unbind', []] as const]) {
    await chat.write(command);
    expect(chat.texts().at(-1)).toContain('could not be saved');
    expect(test.registry.getBindings('w')).toMatchObject(bindings);
  }
});
