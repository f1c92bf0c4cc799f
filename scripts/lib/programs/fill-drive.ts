// Makes one thing of each kind on a drive that has room for no, a little or all of it. Tells what is left of those that
// were refused. The argument is a small drive.
import { mkdirSync, readdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startHandlers } from '@velto/server-core/handlers/handlers-fixture';

const drive = process.argv[2]!;
const root = join(drive, 'work');
const filler = join(drive, 'filler');
/**
 * How many blocks are free before an attempt. Each of the 12 kinds is tried with each of the 7
 * values, which makes 84 attempts under names such as label-0 and label-7.
 */
const ROOM_IN_BLOCKS = [0, 1, 2, 3, 4, 5, 7];

const { call, close } = await startHandlers();
mkdirSync(root);
const { id } = await call<{ id: string }>('workspaces:create', root, 'Full');
const ask = (channel: string, ...args: unknown[]) => call(channel, id, ...args);

const step = '\n  - id: a\n    title: A\n    prompt: Do it\n';
const source = { provider: 'x', type: 'mcp', mcp: { transport: 'http', url: 'http://127.0.0.1:1' } };
const KINDS: Record<string, (name: string) => Promise<unknown>> = {
  label: (name) => ask('labels:create', { name }),
  folder: (name) => ask('folders:create', { name }),
  project: (name) => ask('projects:create', { name }),
  colleague: (name) => ask('colleagues:create', { name, role: 'Tester' }),
  skill: (name) => ask('skills:create', name, { name, description: 'Tests' }, 'Do it. '.repeat(1000)),
  source: (name) => ask('sources:create', { name, ...source }),
  task: (name) => ask('tasks:create', { yaml: `id: ${name}\ntitle: T\ngoal: G\nnodes:${step}` }),
  flow: (name) => ask('flows:save', { yaml: `id: ${name}\ntitle: F\ndescription: D\nsteps:${step}`, isNew: true }),
  canvas: (name) => ask('air:createCanvas', name),
  trigger: (name) => ask('triggers:save', { id: name, name, transport: 'webhook' }),
  automation: (name) => ask('automations:create', 'Stop', { name, actions: [{ type: 'prompt', prompt: 'Rest' }] }),
  chat: (name) => ask('sessions:create', { name }),
};

/** Empty folders and those that git is not to see are no things yet. */
const listFiles = (): string[] =>
  readdirSync(root, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name !== '.gitignore')
    .map(({ parentPath, name }) => join(parentPath, name));

/**
 * Writes one file over all the free space but the given blocks. With 1000 blocks of 4096 bytes
 * available and 3 to be left, it is 997 × 4096 = 4,083,712 bytes. They are all held in memory
 * first, so the drive has to be small.
 */
function leaveRoom(blocks: number): void {
  const { bavail, bsize } = statfsSync(drive);
  writeFileSync(filler, Buffer.alloc((bavail - blocks) * bsize));
}

let refused = 0;
const left: string[] = [];
for (const [kind, make] of Object.entries(KINDS)) {
  for (const blocks of ROOM_IN_BLOCKS) {
    // Taken anew for every attempt, so that files of earlier attempts don't count as left by this
    // one.
    const before = new Set(listFiles());
    leaveRoom(blocks);
    // Either outcome becomes a boolean, so a refusal doesn't end the loop.
    const isRefused = await make(`${kind}-${blocks}`).then(
      () => false,
      () => true,
    );
    // Must go before the next round, whose free space is measured while the old filler would still
    // take it up.
    rmSync(filler);
    if (!isRefused) continue;
    refused++;
    // A refused attempt should add no file, so whatever is new here was left half done.
    left.push(...listFiles().filter((file) => !before.has(file)));
  }
}
// The line break before it keeps the JSON on a line of its own, whatever was printed before.
console.log(`\n${JSON.stringify({ refused, left })}`);
await close();
process.exit();
