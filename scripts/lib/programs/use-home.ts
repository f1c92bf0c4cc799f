// Uses everything that a home holds, on a day of the user's, and tells what there was and what the window would name.
// Arguments: how many days from now it is, and "fill" for a home in which nothing is yet.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startHandlers } from '@velto/server-core/handlers/handlers-fixture';
import { loadPreferences, updatePreferences } from '@velto/shared/config/preferences/preferences';
import { setColorTheme } from '@velto/shared/config/settings';
import { permissionsConfigCache } from '@velto/shared/permissions/rules/permissions-config';
import { getSetAsideFiles } from '@velto/shared/utils/disk/json-store';
import { getFileSlips } from '@velto/shared/utils/disk/last-sound';
import { getPassedOverFiles } from '@velto/shared/utils/disk/passed-over-files';

const DAY_MS = 24 * 60 * 60_000;
const [day, task] = process.argv.slice(2);
const now = Date.now;
// Moves the clock by whole days: 2 adds 172,800,000 ms. The real function is kept in a constant,
// or this one would call itself. Only callers of Date.now see the shift; new Date() without
// arguments still gives the real time.
Date.now = () => now() + Number(day) * DAY_MS;

/**
 * The lists answer with things of different shapes, and some keep their name in a nested config.
 */
interface Named {
  id?: string;
  slug?: string;
  name?: string;
  config?: Named;
}

const { call, engine, close } = await startHandlers(() => [
  { type: 'text_complete', text: 'Fine' },
  { type: 'complete' },
]);
const { workspaceId } = engine;
const ask = <T = Named>(channel: string, ...args: unknown[]) => call<T>(channel, workspaceId, ...args);
const [{ rootPath }] = engine.manager.getWorkspaces() as unknown as [{ rootPath: string }];

/**
 * Makes things called Mine one after another, since later steps build on earlier ones: the
 * permissions file needs the folder of the source, and the prompt needs the session.
 */
async function fill(): Promise<void> {
  const yaml = 'title: Mine\nid: mine\ngoal: G\nnodes:\n  - id: a\n    title: A\n    prompt: Do it\n';
  updatePreferences({ notes: 'Mine' });
  await ask('labels:create', { name: 'Mine' });
  await ask('folders:create', { name: 'Mine' });
  await ask('projectFolders:create', { name: 'Mine' });
  for (const kind of ['source', 'skill', 'automation', 'flow'])
    await ask('entityFolders:create', kind, { name: 'Mine' });
  await ask('views:save', [{ id: 'mine', name: 'Mine', expression: 'isDone' }]);
  await ask('triggers:save', { id: 'mine', name: 'Mine', transport: 'webhook' });
  await ask('projects:create', { name: 'Mine' });
  await ask('colleagues:create', { name: 'Mine', role: 'Tester' });
  await ask('skills:create', 'mine', { name: 'Mine', description: 'Mine' }, 'Do it');
  await ask('sources:create', {
    name: 'Mine',
    provider: 'x',
    type: 'mcp',
    mcp: { transport: 'http', url: 'http://127.0.0.1:1' },
  });
  await ask('tasks:create', { yaml });
  await ask('flows:save', {
    yaml: 'id: mine\ntitle: Mine\ndescription: Mine\nsteps:\n  - id: a\n    prompt: Do it\n',
    isNew: true,
  });
  await ask('air:createCanvas', 'Mine');
  const actions = [{ type: 'deny', reason: 'No' }];
  await ask('automations:create', 'PreToolUse', { name: 'Mine', matcher: 'Bash', actions });
  await call('permissions:setDenied', { scope: 'app', type: 'bash', pattern: '^app-denied', denied: true });
  await call('permissions:setDenied', {
    scope: 'workspace',
    workspaceId,
    type: 'bash',
    pattern: '^own-denied',
    denied: true,
  });
  // Written straight into the folder of the source. The rule shows up in the listing because that
  // passes the slug "mine" as an active source.
  writeFileSync(join(rootPath, 'sources/mine/permissions.json'), '{"deniedMcpPatterns": ["source-denied"]}');
  const { id } = await ask<{ id: string }>('sessions:create', { name: 'Mine' });
  await engine.ask(id, 'Hello');
  // Sessions are saved through a queue, so what is still waiting in it is written before the home
  // is listed.
  await engine.manager.flushAllSessions();
}

/**
 * Turns a synchronous throw into a rejected promise. Otherwise it would escape while the array in
 * work is being built, and the entries after it would never start.
 */
const run = async (change: () => unknown): Promise<void> => void change();

/** What somebody does on a day: everything that has a file is saved again. */
async function work(): Promise<void> {
  const name = `Day ${day}`;
  // A refusal stops none of the others, and the outcomes aren't looked at: what went wrong with
  // files is asked for afterwards, by the second call of listNamed.
  await Promise.allSettled([
    ask('labels:create', { name }),
    ask('folders:create', { name }),
    ask('projectFolders:create', { name }),
    ask('colleagues:create', { name, role: 'Tester' }),
    ask('projects:create', { name }),
    ask('triggers:save', { id: `day-${day}`, name, transport: 'webhook' }),
    ask('automations:create', 'Stop', { name, actions: [{ type: 'prompt', prompt: 'Rest' }] }),
    ask('air:createCanvas', name),
    run(() => updatePreferences({ name })),
    run(() => setColorTheme(`theme-${day}`)),
    ask('sessions:create', { name }),
  ]);
}

/**
 * Each value is a channel and the arguments that follow the workspace id, and each key is the
 * prefix in the result. So "source folders" calls entityFolders:get with the workspace id and
 * "source".
 */
const LISTS: Record<string, unknown[]> = {
  labels: ['labels:list'],
  statuses: ['statuses:list'],
  views: ['views:list'],
  folders: ['folders:get'],
  'project folders': ['projectFolders:get'],
  'source folders': ['entityFolders:get', 'source'],
  'skill folders': ['entityFolders:get', 'skill'],
  'automation folders': ['entityFolders:get', 'automation'],
  'flow folders': ['entityFolders:get', 'flow'],
  triggers: ['triggers:get'],
  projects: ['projects:get'],
  colleagues: ['colleagues:list'],
  skills: ['skills:get'],
  sources: ['sources:get'],
  tasks: ['tasks:list'],
  flows: ['flows:list'],
};

/**
 * Takes the first that is there of the name, the name in the config, the slug and the id. A thing
 * with the slug "mine" and a config named "Mine" gives "Mine".
 */
const nameOf = (thing: Named | string): string =>
  typeof thing === 'string' ? thing : String(thing.name ?? thing.config?.name ?? thing.slug ?? thing.id);

async function list(): Promise<string[]> {
  const found: string[] = [];
  for (const [list, [channel, ...args]] of Object.entries(LISTS)) {
    // A list that is refused counts as empty, so the loss shows as entries missing from the result
    // rather than as a crash.
    const things = await ask<(Named | string)[]>(channel as string, ...args).catch(() => []);
    found.push(...things.map((thing) => `${list}: ${nameOf(thing)}`));
  }
  const canvases = await ask<Named[]>('air:listCanvases');
  found.push(...canvases.map(({ id }) => `canvases: ${id}`));
  const chats = await call<Named[]>('sessions:get');
  found.push(...chats.map((chat) => `chats: ${chat.id}`));
  // The messages are read but not reported, and a chat that can't be read doesn't end the listing.
  for (const { id } of chats) await call('sessions:getMessages', id).catch(() => {});
  found.push(`workspaces: ${engine.manager.getWorkspaces().length}`, `notes: ${loadPreferences().notes}`);
  const rules = permissionsConfigCache.getMergedConfig({ workspaceRootPath: rootPath, activeSourceSlugs: ['mine'] });
  // JSON would turn a regular expression into an empty object, so its source is put in instead.
  // The search below can then find the denials wherever they stand in the rules: "^app-denied"
  // gives "denials: app-denied".
  const denied = JSON.stringify(rules, (_key, value: unknown) => (value instanceof RegExp ? value.source : value));
  found.push(...(denied.match(/\w+-denied/g) ?? []).map((pattern) => `denials: ${pattern}`));
  const { automationCount = 0 } = engine.manager.getWorkspaceAutomationSummary(workspaceId) ?? {};
  return automationCount > 0 ? [...found, 'automations'] : found;
}

/**
 * Gathers the paths of files with which something is wrong, from the records kept by the storage
 * modules, the problems of sources, and the tasks and flows that don't validate.
 */
async function listNamed(): Promise<string[]> {
  const problems = await ask<{ file: string }[]>('sources:getProblems');
  const files = [getSetAsideFiles(), getFileSlips()].flat().map(({ path }) => path);
  const invalid: string[] = [];
  // Their own pages tell what is wrong with these.
  for (const slug of await ask<string[]>('tasks:list')) {
    const { validation } = await ask<{ validation: { valid: boolean } }>('tasks:get', slug);
    if (!validation.valid) invalid.push(join(rootPath, 'tasks', slug, 'task.yaml'));
  }
  // The list of flows already tells which are valid, while each task has to be fetched for that.
  for (const { slug, valid } of await ask<{ slug: string; valid: boolean }[]>('flows:list')) {
    if (!valid) invalid.push(join(rootPath, 'flows', slug, 'flow.yaml'));
  }
  return [
    ...files,
    ...getPassedOverFiles(),
    ...problems.map(({ file }) => join(rootPath, file === 'config.json' ? 'sources/mine/config.json' : file)),
    ...invalid,
  ];
}

if (task === 'fill') await fill();
/**
 * The order matters: the home is listed before the day's work adds to it, so what work makes is
 * found only by a later start. The files are named once before and once after that work, so one
 * that is wrong both times appears twice.
 */
const found = await list();
const named = await listNamed();
await work();
console.log(`\n${JSON.stringify({ found, named: [...named, ...(await listNamed())] })}`);
await close();
process.exit();
