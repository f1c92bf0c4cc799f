/*
 * Checks that the handlers turn down what they should not act on: made-up session ids, paths that
 * lead elsewhere, damaged files and a workspace whose folder is gone. All suites share one set of
 * handlers and one workspace, and most requests go through outcome, which turns an error into text
 * so that refusals and answers can be compared. Besides the answers, the tests look at the disk,
 * since a request may be refused and still leave something behind. Each suite has to put back what
 * it moves or damages, because the next one uses the same folders.
 */
import {
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { writeBlockOutput } from '@velto/shared/air/storage/index';
import { flowFolders } from '@velto/shared/flows/folders';
import { CONFIG_FILE } from '@velto/shared/config/paths';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { getPassedOverFiles } from '@velto/shared/utils/disk/passed-over-files';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { WsRpcClient } from '../transport/ws-rpc-client.ts';
import { startHandlers, type TestHandlers } from './handlers-fixture.ts';

let handlers: TestHandlers;
/** A window of this machine may name any file, which its user can have picked. */
let elsewhere: WsRpcClient;
/**
 * Other paths are built from this one: its parent is the workspace root, and two levels up is the
 * folder that holds the root.
 */
let sessionsFolder: string;

beforeAll(async () => {
  // The fresh config folder has to be there before the handlers start, so that they work on it.
  freshConfigFolder();
  handlers = await startHandlers();
  elsewhere = handlers.connect();
  sessionsFolder = join(handlers.engine.manager.getWorkspaces()[0]!.rootPath, 'sessions');
  // With one real session present, a request that hits the wrong target has something to remove,
  // and the comparison of the folder would show it.
  await handlers.engine.manager.createSession(handlers.engine.workspaceId);
});
afterAll(() => handlers.close());

/** What a request came to: its error, or its answer. */
const outcome = (channel: string, ...args: unknown[]) =>
  elsewhere.invoke(channel, ...args).catch((error: Error) => `refused: ${error.message}`);

/**
 * The plain values that count as giving nothing. Empty arrays and { success: false } are judged
 * separately, because includes compares objects by identity.
 */
const NOTHING = [undefined, null, false, '', 'refused'];
/**
 * Consistent in itself, one character of text with size 1, so that the session id is what is wrong
 * with the request.
 */
const FILE = { type: 'text', name: 'a.txt', mimeType: 'text/plain', size: 1, text: 'a', path: '' };

describe('a session id that a client made up', () => {
  // The arguments listed are those that follow the session id, which the test puts in front.
  const requests: [channel: string, ...rest: unknown[]][] = [
    [C.sessions.GET_MESSAGES],
    [C.sessions.SEND_MESSAGE, 'Hello'],
    [C.sessions.CANCEL],
    [C.sessions.DELETE],
    [C.sessions.KILL_SHELL, 'shell'],
    [C.sessions.STOP_TASK, 'task'],
    [C.sessions.RESPOND_TO_PERMISSION, 'request', true, true],
    [C.sessions.RESPOND_TO_CREDENTIAL, 'request', {}],
    [C.sessions.ANSWER_QUESTION, 'yes'],
    [C.sessions.GET_PENDING_PLAN_EXECUTION],
    [C.sessions.GET_PERMISSION_MODE_STATE],
    [C.sessions.GET_MODEL],
    [C.sessions.SET_MODEL, 'ws', 'model'],
    [C.sessions.GET_FILES],
    [C.sessions.WATCH_FILES],
    [C.sessions.GET_NOTES],
    [C.sessions.SET_NOTES, 'notes'],
    [C.sessions.COMMAND, { type: 'rename', name: 'Mine' }],
    [C.sessions.COMMAND, { type: 'copyPath' }],
    [C.sessions.COMMAND, { type: 'setPermissionMode', mode: 'allow-all' }],
    [C.file.STORE_ATTACHMENT, FILE],
  ];
  it.each(requests)('%s gives and changes nothing', async (channel, ...rest) => {
    const before = readdirSync(sessionsFolder);
    // The ids are one that merely looks plausible, one that climbs out of the folder, an empty
    // one, and two that are not strings at all.
    for (const id of ['261226-made-up', '../../..', '', null, { id: 1 }]) {
      const answer = await outcome(channel, id, ...rest);
      // Messages differ from channel to channel, so a refusal is cut down to one word before it is
      // looked up.
      const said = typeof answer === 'string' && answer.startsWith('refused') ? 'refused' : answer;
      const isEmpty = Array.isArray(said) && !said.length;
      const isFailure = (said as { success?: boolean } | null)?.success === false;
      expect(NOTHING.includes(said as string) || isEmpty || isFailure, `${id}: ${JSON.stringify(answer)}`).toBe(true);
    }
    // Compares the names in the folder, so a session folder that was made or removed shows up, but
    // not a change inside one.
    expect(readdirSync(sessionsFolder)).toEqual(before);
  });
});

describe('a path that a client sends', () => {
  const outside = '/var/tmp/velto-refusals';
  const secret = join(outside, 'secret.txt');
  // The link lies in the home folder while its target does not, so a check of the path as written,
  // without following links, would let it through.
  const link = join(homedir(), 'link.txt');
  const key = join(homedir(), '.ssh', 'id_rsa');
  beforeAll(() => {
    mkdirSync(outside, { recursive: true });
    mkdirSync(join(homedir(), '.ssh'), { recursive: true });
    for (const path of [secret, key]) writeFileSync(path, 'secret');
    symlinkSync(secret, link);
  });
  afterAll(() => {
    // Removing a link takes away the link itself and not its target. With force, a path that was
    // never made is no error.
    for (const path of [outside, link, key]) rmSync(path, { recursive: true, force: true });
  });

  const channels: [channel: string, ...rest: unknown[]][] = [
    [C.file.READ],
    [C.file.READ_BINARY],
    [C.file.READ_DATA_URL],
    [C.file.READ_PREVIEW_DATA_URL, 64],
    [C.file.READ_ATTACHMENT],
    [C.file.READ_USER_ATTACHMENT],
    [C.file.WRITE, 'changed'],
    [C.shell.OPEN_FILE],
    [C.shell.SHOW_IN_FOLDER],
  ];
  it.each(channels)('%s refuses what lies outside, links that lead there and secrets', async (channel, ...rest) => {
    // The fifth path begins with the home folder but leaves it: with a home of /home/u, three
    // steps up end at the root and the rest names the secret. A check that compares beginnings
    // without resolving the path would accept it. The last three are a relative path, a NUL
    // character, which no path may hold, and no string at all.
    const paths = [secret, link, key, CONFIG_FILE, `${homedir()}/../../..${secret}`, 'relative.txt', '\0', null];
    for (const path of paths) {
      const answer = await outcome(channel, path, ...rest);
      // Only null or an error passes. Even an empty text would fail here, as it could be the
      // content of a file.
      expect(answer === null || String(answer).startsWith('refused'), `${path}: ${JSON.stringify(answer)}`).toBe(true);
    }
  });

  it('is written as a new file, so that a write that fails leaves the old text', async () => {
    const [path, old] = [join(sessionsFolder, '../plan.md'), join(sessionsFolder, '../plan-as-it-was.md')];
    writeFileSync(path, 'Old');
    // A hard link is a second name for the same file. Writing in place would change the text under
    // both names, while putting a new file at the path leaves the old text under the second one.
    linkSync(path, old);
    await handlers.call(C.file.WRITE, path, 'New');
    expect([path, old].map((file) => readFileSync(file, 'utf8'))).toEqual(['New', 'Old']);
  });

  it('never leaves the workspace for its pictures', async () => {
    const { workspaceId } = handlers.engine;
    // The first two climb out of the workspace, one of them with a leading slash. The third stays
    // inside but is not a picture.
    for (const path of ['../icon.png', '/../../icon.svg', 'config.json']) {
      expect(await outcome(C.workspace.READ_IMAGE, workspaceId, path)).toMatch(/^refused/);
      expect(await outcome(C.workspace.WRITE_IMAGE, workspaceId, path, 'AAAA', 'image/png')).toMatch(/^refused/);
    }
    // This is where '../icon.png' leads from the workspace root.
    expect(existsSync(join(sessionsFolder, '../../icon.png'))).toBe(false);
  });
});

// Each row pairs a request with a file it reads, relative to the workspace root.
it.each([
  [C.projects.GET, 'projects/shed/config.json'],
  [C.colleagues.LIST, 'colleagues/ada/colleague.json'],
  [C.folders.GET, 'folders.json'],
  [C.labels.LIST, 'labels/config.json'],
  [C.statuses.LIST, 'statuses/config.json'],
  [C.views.LIST, 'views.json'],
  [C.triggers.GET, 'triggers.json'],
])('%s leaves out what a damaged file holds, and the user is told of the file', async (channel, name) => {
  const file = join(dirname(sessionsFolder), name);
  mkdirSync(dirname(file), { recursive: true });
  // A lone brace is not valid JSON. The request below must still be answered, since call does not
  // turn an error into text as outcome does.
  writeFileSync(file, '{');
  await handlers.call(channel, handlers.engine.workspaceId);
  expect(getPassedOverFiles()).toContain(file);
  // Removed so that the damaged file does not reach the tests that follow.
  rmSync(file);
});

describe('a workspace whose folder is away', () => {
  let root: string;
  beforeAll(() => {
    root = join(sessionsFolder, '..');
    // The folder is moved aside and not deleted, so that afterAll can bring it back with its
    // contents.
    renameSync(root, `${root}-away`);
  });
  afterAll(() => {
    // Clears whatever a failed test left at the old place, because renaming onto a folder with
    // contents fails. Usually nothing is there, which force accepts.
    rmSync(root, { recursive: true, force: true });
    renameSync(`${root}-away`, root);
  });

  // Moved back, the real folder would land inside the one that was made.
  it('is not made again by looking at it', async () => {
    const groups = [
      C.sources,
      C.skills,
      C.labels,
      C.statuses,
      C.views,
      C.projects,
      C.folders,
      C.colleagues,
      C.air,
      C.flows,
    ];
    for (const channel of groups.flatMap((group): string[] => Object.values(group))) {
      // Channels are chosen by how the action after the colon begins: projects:getOne is called,
      // projects:create is not. Whether the answer is a refusal does not matter here, only that no
      // folder appears.
      if (/:(?:get|list|read)/.test(channel)) await outcome(channel, handlers.engine.workspaceId, 'garden');
      expect(existsSync(root), channel).toBe(false);
    }
  });

  // These saves go straight to storage, as work does that finishes after the folder went away.
  // They are wrapped in functions so that expect can catch what they throw.
  it.each<[work: string, save: () => void]>([
    ['a run', () => flowFolders.run(root, 'digest', 'run').write(['steps', 'a.json'], { text: 'Done' })],
    ['a canvas', () => writeBlockOutput(root, 'canvas', { blockId: 'a', text: 'Done', completedAt: 1 })],
  ])('is not made again by the answer that %s was waiting for', (_work, save) => {
    expect(save).toThrow('cannot be reached');
    expect(existsSync(root)).toBe(false);
  });

  // Reads are listed beside changes. Deletes matter as well: a project that is not found is
  // normally just logged, but here the user has to hear that the folder is away.
  it.each<[channel: string, ...rest: unknown[]]>([
    [C.labels.LIST],
    [C.sources.GET],
    [C.flows.LIST],
    [C.labels.CREATE, { name: 'New' }],
    [C.statuses.REORDER, ['done', 'todo']],
    [C.projects.CREATE, { name: 'New' }],
    [C.projects.DELETE, 'garden'],
    [C.projects.DELETE_ASSET, 'garden', 'a.txt'],
    [C.folders.DELETE, 'folder'],
    [C.air.CREATE_CANVAS, 'New'],
    [C.air.DELETE_CANVAS_ASSET, 'canvas', 'a.txt'],
    [C.colleagues.CREATE, { name: 'Ada', role: 'Reviewer' }],
    [C.sources.DELETE, 'mail'],
    [C.flows.DELETE, 'digest'],
    [C.sessions.CREATE],
    [C.workspace.SETTINGS_UPDATE, 'name', 'New'],
    [C.automations.CREATE, 'LabelAdd', { actions: [{ type: 'prompt', prompt: 'New' }] }],
  ])('refuses %s', async (channel, ...rest) => {
    // The reason is checked too, since a refusal on other grounds, such as an unknown slug, would
    // hide the real cause.
    expect(await outcome(channel, handlers.engine.workspaceId, ...rest)).toMatch('cannot be reached');
    expect(existsSync(root)).toBe(false);
  });
});
