/*
 * Runs a whole server process against fake chat platforms and a fake model, and controls it
 * through an RPC client as the application would. The same steps run for each platform in ROWS:
 * connect, pair, long answer, file, permission, question. They build on one another, since each
 * platform keeps one session throughout. Afterwards the server is restarted, and the last test
 * looks back over all that happened. Client, server and the maps of fakes and sessions are shared
 * by all platforms, so checks pick out their own session or chat.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { MessagingBinding, MessagingConfigInfo, PlatformId } from '@velto/shared/protocol/messaging';
import type { Session, SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import type { FakeChatPlatform } from '@velto/test-kit/chat-platforms/fake-chat-platform';
import { FAKE_DISCORD_TOKEN, startFakeDiscord } from '@velto/test-kit/chat-platforms/fake-discord';
import { FAKE_LARK_CREDENTIALS, startFakeLark } from '@velto/test-kit/chat-platforms/fake-lark';
import type { FakeModelServer } from '@velto/test-kit/models/fake-model-server';
import { FAKE_SLACK_CREDENTIALS, startFakeSlack } from '@velto/test-kit/chat-platforms/fake-slack';
import { FAKE_TELEGRAM_TOKEN, startFakeTelegram } from '@velto/test-kit/chat-platforms/fake-telegram';
import { startFakeWhatsApp, type FakeWhatsApp } from '@velto/test-kit/chat-platforms/fake-whatsapp';
import type { RecordedRequest, ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { seedConnection, startTestServer, type TestServer } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { insist, until } from '@velto/test-kit/waiting';
import type { WsRpcClient } from '../transport/ws-rpc-client.ts';

/**
 * The fakes know people by number; where a platform's ids look different, ownerId is built from
 * it, as "U1" for Slack.
 */
const OWNER = 1;
const STRANGER = 2;
/**
 * Turns off for the single test what describe.concurrent turns on, as each step needs the state
 * that the one before it left.
 */
const IN_TURN = { concurrent: false };
/** More than one message holds on any platform. */
const LONG_ANSWER = Array.from({ length: 330 }, (_, index) => `Line${index} ${'x'.repeat(90)}`);

/**
 * What differs between the platforms; the steps themselves are written once.
 */
interface Row {
  platform: PlatformId;
  start(home: TestHome): Promise<FakeChatPlatform>;
  /** What the user does in the settings. */
  connect(fake: FakeChatPlatform): Promise<unknown>;
  /** Strangers' messages never leave the worker, so they are not even refused. */
  ignoresStrangers?: boolean;
  /** Where a paired chat admits all its members until it is given a list: the owner's id for that list. */
  ownerId?: string;
}

/**
 * The connect functions reach the client through invoke when they are called, so they can stand
 * here before there is a server.
 */
const ROWS: Row[] = [
  {
    platform: 'telegram',
    start: startFakeTelegram,
    connect: () => invoke(C.messaging.SAVE_TELEGRAM, FAKE_TELEGRAM_TOKEN),
  },
  {
    platform: 'discord',
    start: startFakeDiscord,
    connect: () => invoke(C.messaging.SAVE_DISCORD, FAKE_DISCORD_TOKEN),
    ownerId: `${OWNER}`,
  },
  {
    platform: 'slack',
    start: startFakeSlack,
    connect: () => invoke(C.messaging.SAVE_SLACK, FAKE_SLACK_CREDENTIALS),
    ownerId: `U${OWNER}`,
  },
  {
    platform: 'lark',
    start: startFakeLark,
    connect: () => invoke(C.messaging.SAVE_LARK, FAKE_LARK_CREDENTIALS),
    ownerId: `ou_${OWNER}`,
  },
  {
    platform: 'whatsapp',
    start: ({ configDir }) => startFakeWhatsApp(configDir),
    // There is no token to save: the link is begun, and the fake scans only once the server
    // reports that it waits for this.
    async connect(fake) {
      await invoke(C.messaging.WA_START_CONNECT);
      await reachState('whatsapp', 'reconnect_required');
      (fake as FakeWhatsApp).scan();
    },
    ignoresStrangers: true,
  },
];

let home: TestHome;
let model: FakeModelServer;
let server: TestServer;
let client: WsRpcClient;
let workspaceId: string;
/**
 * Holds the events of all sessions, so a reader must filter by session.
 */
const events: SessionEvent[] = [];
const fakes = new Map<PlatformId, FakeChatPlatform>();
const sessionIds = new Map<PlatformId, string>();

/**
 * Looks the client up at each call, and so also works with the one that a restart brings.
 */
const invoke = <T>(channel: string, ...args: unknown[]) => client.invoke(channel, ...args) as Promise<T>;

/**
 * Plays the model without any memory: the last user message alone decides the answer. The first
 * check that fits wins, so the order matters where a message holds several of the marks.
 */
function answer({ body }: RecordedRequest): ScriptedTurn {
  // Titles are asked of the same model; only the conversation's own requests carry tools.
  if (!(body.tools as unknown[] | undefined)?.length) return { text: 'A title' };
  const last = JSON.stringify((body.messages as { role: string }[]).findLast(({ role }) => role === 'user'));
  // Searches the JSON text, so the path ends at the closing quote or at an escape: from please
  // write /h/slack.txt" it takes /h/slack.txt.
  const path = /please write (\S+?)["\\]/.exec(last)?.[1];
  const question = { question: 'Red or blue?', options: ['red', 'blue'] };
  if (last.includes('answered your question')) return { text: 'A fine colour.' };
  if (last.includes('tool_result')) return { text: 'It is written.' };
  if (path) return { tools: [{ name: 'Write', input: { file_path: path, content: 'new' } }] };
  if (last.includes('ask me')) return { tools: [{ name: 'mcp__session__AskUser', input: question }] };
  // The 330 lines come to about 32,500 characters.
  if (last.includes('at length')) return { text: LONG_ANSWER.join('\n'), pieceSize: 4000 };
  return { text: last.includes('still there') ? 'Still here.' : 'I have the file.' };
}

/**
 * Also used for the restart, with the same home and fakes. The fakes must run by then, as their
 * endpoints are passed in the environment.
 */
async function startServer(): Promise<void> {
  const endpoints = Object.fromEntries([...fakes].map(([platform, { endpoint }]) => [platform, endpoint]));
  server = await startTestServer(home, { VELTO_MESSAGING_ENDPOINTS: JSON.stringify(endpoints) });
  client = await server.connect();
  // The first client only learns the workspace's id; a second one is then connected for that
  // workspace and gets the events.
  workspaceId = (await invoke<{ id: string }[]>(C.workspaces.GET))[0]!.id;
  client.destroy();
  client = await server.connect(workspaceId);
  client.on(C.sessions.EVENT, (event) => events.push(event as SessionEvent));
}

async function stopServer(): Promise<void> {
  client.destroy();
  await server.stop();
}

/**
 * Asks the server again and again, since a platform connects in its own time.
 */
const reachState = (platform: PlatformId, state: string) =>
  until(async () => {
    const { runtime } = await invoke<MessagingConfigInfo>(C.messaging.GET_CONFIG);
    expect(runtime[platform]).toMatchObject({ state });
  });

/** Waits for a message of the bot that holds the text. */
const read = (fake: FakeChatPlatform, person: number, text: string) =>
  until(() => {
    const received = fake.received(person);
    const found = received.find((message) => message.text.includes(text));
    // An error means "not yet" to until. The last one shows what did arrive, cut to 200 characters
    // each so that the long answer does not bury it.
    if (!found) throw new Error(`No "${text}" in ${JSON.stringify(received.map((each) => each.text.slice(0, 200)))}`);
    return found;
  });

const history = async (sessionId: string) => (await invoke<Session>(C.sessions.GET_MESSAGES, sessionId)).messages;

/**
 * Needs a session that is already paired, as its binding is looked up and taken to exist.
 */
async function admitOnly(sessionId: string, senderId: string): Promise<void> {
  const bindings = await invoke<MessagingBinding[]>(C.messaging.GET_BINDINGS);
  const { id } = bindings.find((binding) => binding.sessionId === sessionId)!;
  await invoke(C.messaging.SET_BINDING_ACCESS, id, { mode: 'allow-list', allowedSenderIds: [senderId] });
}

// The model's address must be in the configuration, and the fakes must listen, before the server
// starts.
beforeAll(async () => {
  home = makeTestHome();
  model = await startFakeAnthropic(answer);
  await seedConnection(home, model.url);
  for (const { platform, start } of ROWS) fakes.set(platform, await start(home));
  await startServer();
});

// The server stops before the fakes it is connected to, and the folder goes last, when nobody uses
// it.
afterAll(async () => {
  await stopServer();
  await Promise.all([model, ...fakes.values()].map((each) => each.close()));
  home.dispose();
});

// The platforms go side by side, each through its steps in order.
describe.concurrent.each(ROWS)('$platform', ({ platform, connect, ignoresStrangers, ownerId }) => {
  let fake: FakeChatPlatform;
  let sessionId: string;

  it('pairs a chat by its code, and lets no stranger begin one', IN_TURN, async () => {
    fake = fakes.get(platform)!;
    await connect(fake);
    await reachState(platform, 'connected');
    // The mode "ask" is what makes the later writing step stop for permission.
    sessionId = (await invoke<Session>(C.sessions.CREATE, workspaceId, { name: 'Named', permissionMode: 'ask' })).id;
    sessionIds.set(platform, sessionId);
    const { code } = await invoke<{ code: string }>(C.messaging.GENERATE_CODE, sessionId, platform);

    // Three ways in that must fail: a new session, binding to an existing one, and a wrong code.
    // The last test counts sessions and bindings to prove it.
    for (const text of ['/new', `/bind ${sessionId}`, '/pair 0']) fake.say(STRANGER, text);
    // Waits for a reply to the stranger before the owner pairs; where strangers are ignored there
    // is none to wait for.
    if (!ignoresStrangers) await read(fake, STRANGER, 'Usage');
    fake.say(OWNER, `/pair ${code}`);
    await read(fake, OWNER, 'Paired with');
  });

  it('brings a long answer whole and in order', IN_TURN, async () => {
    fake.say(OWNER, 'Tell me at length');
    // The last line can only come with the last message, so all of the answer is there to be
    // compared.
    await read(fake, OWNER, LONG_ANSWER.at(-1)!);
    // Puts the lines of all messages together again. A line cut between two messages would come
    // out shorter and fail as surely as a missing one.
    expect(fake.received(OWNER).flatMap(({ text }) => text.match(/Line\d+ x+/g) ?? [])).toEqual(LONG_ANSWER);
  });

  it('keeps a file with the session', IN_TURN, async () => {
    // The content names the platform, so a file that ended up with another platform's session
    // would show.
    fake.sendFile(OWNER, 'notes.txt', `Notes from ${platform}`, 'Take this');
    await read(fake, OWNER, 'I have the file.');
    const [file] = (await history(sessionId)).flatMap(({ attachments = [] }) => attachments);
    expect([file?.name, readFileSync(file!.storedPath, 'utf8')]).toEqual(['notes.txt', `Notes from ${platform}`]);
  });

  it('lets only the owner allow a tool, while the turn runs', IN_TURN, async () => {
    // Without a list these platforms admit every member of the paired chat, and the stranger's
    // press would count.
    if (ownerId) await admitOnly(sessionId, ownerId);
    const path = join(home.path, `${platform}.txt`);
    fake.say(OWNER, `please write ${path}`);
    const prompt = await read(fake, OWNER, 'Permission required');
    expect(existsSync(path)).toBe(false);
    if (fake.press) {
      const [allow, deny] = prompt.buttons;
      // The stranger presses "deny": if that counted, the tool would be refused and the file never
      // written.
      fake.press(STRANGER, prompt, deny!.id);
      const press = () => fake.press!(OWNER, prompt, allow!.id);
      await insist(press, () => expect(existsSync(path)).toBe(true));
    } else {
      // Without buttons the chat only points to the application, and the client answers in its
      // place.
      expect(prompt.text).toContain('in the desktop app');
      const asked = await until(() => {
        const [event] = events
          .filter((each) => each.type === 'permission_request')
          .filter((each) => each.sessionId === sessionId);
        // Until the event has come this throws, which until takes as a reason to try again.
        return event!.request;
      });
      await invoke(C.sessions.RESPOND_TO_PERMISSION, sessionId, asked.requestId, true, false);
    }
    await read(fake, OWNER, 'It is written.');
    expect(readFileSync(path, 'utf8')).toBe('new');
    // Once decided, the prompt must lose its buttons, or it could be pressed again.
    await until(() => expect(fake.received(OWNER).flatMap(({ buttons }) => buttons)).toEqual([]));
  });

  it('takes the answer to a question from the owner only', IN_TURN, async () => {
    fake.say(OWNER, 'Now ask me');
    await read(fake, OWNER, 'Red or blue?');
    // The stranger speaks first, while the question is open. Were it taken as the answer, its
    // words would reach the model, whose requests are searched in the last test.
    fake.say(STRANGER, 'a colour of the stranger');
    fake.say(OWNER, 'blue');
    await read(fake, OWNER, 'A fine colour.');
  });
});

it('goes on after a restart, with what was written meanwhile and nothing twice', async () => {
  await stopServer();
  // Written while no server runs, so the fakes must hold the messages until it is back.
  for (const fake of fakes.values()) fake.say(OWNER, 'Are you still there?');
  await startServer();
  for (const [platform, fake] of fakes) {
    await read(fake, OWNER, 'Still here.');
    const asked = (await history(sessionIds.get(platform)!)).map(({ content }) => content);
    expect(asked.filter((text) => text.includes('still there'))).toHaveLength(1);
    // Two is one "A fine colour." from before the restart and one "Still here." after it; a third
    // would mean that something was sent again.
    expect(fake.received(OWNER).filter(({ text }) => /Still here|fine colour/.test(text))).toHaveLength(2);
  }
});

it('has done nothing for the strangers, and logged no token', async () => {
  const bindings = await invoke<MessagingBinding[]>(C.messaging.GET_BINDINGS);
  // Sorted, as the platforms are paired side by side in no fixed order. One binding for each
  // session the tests made, and no more.
  expect(bindings.map(({ sessionId }) => sessionId).toSorted()).toEqual([...sessionIds.values()].toSorted());
  // One session per platform: the stranger's "/new" has made none.
  expect(await invoke<Session[]>(C.sessions.GET)).toHaveLength(ROWS.length);
  expect(JSON.stringify(model.requests)).not.toContain('of the stranger');
  const { botToken, appToken } = FAKE_SLACK_CREDENTIALS;
  const secrets = [FAKE_TELEGRAM_TOKEN, FAKE_DISCORD_TOKEN, botToken, appToken, FAKE_LARK_CREDENTIALS.appSecret];
  // Compares the list of tokens found, so that a failure shows which one was logged.
  expect(secrets.filter((secret) => server.output().includes(secret))).toEqual([]);
});
