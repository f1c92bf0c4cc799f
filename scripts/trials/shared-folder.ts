import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { canvasChanges, type AirCanvas } from '@velto/shared/air/spec';
import { canContain, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { settle } from '../lib/settle.ts';

/** Two computers change all lists of one shared folder at once; what was acknowledged has to be there on both. */
export default async function run(): Promise<string[]> {
  const counts = await changeTogether(60_000);
  return [...counts].map(([list, count]) => `${list}: ${count} changes kept`);
}

interface Computer {
  name: string;
  ask: <T = unknown>(channel: string, ...args: unknown[]) => Promise<T>;
  close(): Promise<void>;
}

interface Thing {
  id: string;
  name: string;
}

/** A list that can be added to, changed in one member and taken from. */
interface List {
  read(on: Computer): Promise<Thing[]>;
  add(on: Computer, name: string): Promise<string>;
  rename?(on: Computer, id: string, name: string): Promise<unknown>;
  remove?(on: Computer, id: string): Promise<unknown>;
}

const idOf = async (made: Promise<{ id: string }>) => (await made).id;

const folders = (group: string, ...kind: string[]): List => ({
  read: (on) => on.ask(`${group}:get`, ...kind),
  add: (on, name) => idOf(on.ask(`${group}:create`, ...kind, { name })),
  rename: (on, id, name) => on.ask(`${group}:update`, ...kind, id, { name }),
  remove: (on, id) => on.ask(`${group}:delete`, ...kind, id),
});

interface Matcher extends Thing {
  event: string;
  index: number;
}

async function readAutomations(on: Computer): Promise<Matcher[]> {
  const file = await on.ask<{ automations: Record<string, Thing[]> } | null>('automations:get');
  return Object.entries(file?.automations ?? {}).flatMap(([event, matchers]) =>
    matchers.map((matcher, index) => ({ ...matcher, event, index })),
  );
}

async function onAutomation(on: Computer, id: string, act: string, ...change: unknown[]): Promise<void> {
  const { event, index } = (await readAutomations(on)).find((matcher) => matcher.id === id)!;
  await on.ask(`automations:${act}`, event, index, ...change, id);
}

async function changeCards(on: Computer, change: (canvas: AirCanvas) => AirCanvas): Promise<void> {
  const [{ id }] = (await on.ask<Thing[]>('air:listCanvases')) as [Thing];
  const canvas = await on.ask<AirCanvas>('air:getCanvas', id);
  await on.ask('air:changeCanvas', id, canvasChanges(canvas, change(canvas)));
}

const cardOf = (id: string, prompt: string) =>
  ({ id, prompt, x: 0, y: 0, enabled: true, status: 'idle', createdAt: 0 }) as const;

const LISTS: Record<string, List> = {
  labels: {
    read: (on) => on.ask('labels:list'),
    add: (on, name) => idOf(on.ask('labels:create', { name })),
    remove: (on, id) => on.ask('labels:delete', id),
  },
  folders: folders('folders'),
  'project folders': folders('projectFolders'),
  'source folders': folders('entityFolders', 'source'),
  views: {
    read: (on) => on.ask('views:list'),
    async add(on, name) {
      await on.ask('views:save', [...(await on.ask<Thing[]>('views:list')), { id: name, name, expression: 'isDone' }]);
      return name;
    },
    async remove(on, id) {
      const views = await on.ask<Thing[]>('views:list');
      await on.ask(
        'views:save',
        views.filter((view) => view.id !== id),
      );
    },
  },
  automations: {
    read: readAutomations,
    async add(on, name) {
      const matcher = { name, cron: '0 0 1 1 *', actions: [{ type: 'prompt', prompt: 'Rest' }] };
      await on.ask('automations:create', 'SchedulerTick', matcher);
      return (await readAutomations(on)).find((made) => made.name === name)!.id;
    },
    rename: (on, id, name) => onAutomation(on, id, 'rename', name),
    remove: (on, id) => onAutomation(on, id, 'delete'),
  },
  triggers: {
    read: (on) => on.ask('triggers:get'),
    async add(on, name) {
      await on.ask('triggers:save', { id: name, name, transport: 'webhook' });
      return name;
    },
    rename: (on, id, name) => on.ask('triggers:save', { id, name, transport: 'webhook' }),
    remove: (on, id) => on.ask('triggers:delete', id),
  },
  projects: {
    read: async (on) => (await on.ask<{ config: Thing }[]>('projects:get')).map(({ config }) => config),
    add: (on, name) => idOf(on.ask('projects:create', { name })),
  },
  colleagues: {
    read: (on) => on.ask('colleagues:list'),
    add: (on, name) => idOf(on.ask('colleagues:create', { name, role: 'Tester' })),
    rename: (on, id, name) => on.ask('colleagues:update', id, { name }),
    remove: (on, id) => on.ask('colleagues:delete', id),
  },
  cards: {
    async read(on) {
      const [{ id }] = (await on.ask<Thing[]>('air:listCanvases')) as [Thing];
      const { blocks } = await on.ask<AirCanvas>('air:getCanvas', id);
      return blocks.map((block) => ({ id: block.id, name: block.prompt }));
    },
    async add(on, name) {
      await changeCards(on, (canvas) => ({ ...canvas, blocks: [...canvas.blocks, cardOf(name, name)] }));
      return name;
    },
    rename: (on, id, name) =>
      changeCards(on, (canvas) => ({
        ...canvas,
        blocks: canvas.blocks.map((block) => (block.id === id ? { ...block, prompt: name } : block)),
      })),
    remove: (on, id) =>
      changeCards(on, (canvas) => ({ ...canvas, blocks: canvas.blocks.filter((block) => block.id !== id) })),
  },
};

/** A list is kept as short as people have it. */
const MOST_OF_ONE = 8;

/** Gives, by list, how many changes were acknowledged; throws when one is missing. */
export async function changeTogether(ms: number): Promise<Map<string, number>> {
  const folder = mkdtempSync(join(tmpdir(), 'velto-shared-'));
  const computers: Computer[] = [];
  try {
    for (const name of ['one', 'two']) computers.push(await startComputer(name, folder));
    await computers[0]!.ask('air:createCanvas', 'Shared');
    const counts = new Map<string, number>();
    const end = Date.now() + ms;
    const results = await Promise.allSettled(
      Object.entries(LISTS).map(async ([name, list]) => {
        const kept = new Map((await list.read(computers[0]!)).map((thing) => [thing.id, thing.name]));
        let count = 0;
        const work = async (on: Computer) => {
          const own: string[] = [];
          for (let number = 1; Date.now() < end; number++) {
            const title = `${on.name}-${number}`;
            const id = await list.add(on, title);
            if (kept.has(id)) throw new Error(`${name}: two things were given the id ${id}`);
            kept.set(id, title);
            own.push(id);
            count++;
            if (list.rename) {
              await list.rename(on, own[0]!, `${title} again`);
              kept.set(own[0]!, `${title} again`);
              count++;
            }
            if (own.length <= MOST_OF_ONE || !list.remove) continue;
            const oldest = own.shift()!;
            await list.remove(on, oldest);
            kept.delete(oldest);
            count++;
          }
        };
        await Promise.all(computers.map(work));
        for (const on of computers)
          await settle(async () => findLost(name, kept, await list.read(on)), { patienceMs: 5000 });
        counts.set(name, count);
      }),
    );
    const faults = results.flatMap((result) => (result.status === 'rejected' ? [String(result.reason)] : []));
    if (faults.length > 0) throw new Error(faults.join('\n'));
    return counts;
  } finally {
    for (const computer of computers) await computer.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}

function findLost(list: string, kept: ReadonlyMap<string, string>, found: readonly Thing[]): string | false {
  const names = new Map(found.map(({ id, name }) => [id, name]));
  const wrong = [...kept]
    .filter(([id, name]) => names.get(id) !== name)
    .map(([id, name]) => `${name} is ${names.get(id)}`);
  const back = [...names.keys()].filter((id) => !kept.has(id));
  return (wrong.length > 0 || back.length > 0) && `${list}: lost ${wrong.join(', ')}; came back: ${back.join(', ')}`;
}

async function startComputer(name: string, folder: string): Promise<Computer> {
  const home = makeTestHome();
  const server = await startTestServer(home, {}, canContain());
  const lobby = await server.connect();
  mkdirSync(folder, { recursive: true });
  const { id } = (await lobby.invoke('workspaces:create', folder, 'Shared')) as { id: string };
  lobby.destroy();
  const client: WsRpcClient = await server.connect(id);
  return {
    name,
    ask: <T>(channel: string, ...args: unknown[]) => client.invoke(channel, id, ...args) as Promise<T>,
    async close() {
      client.destroy();
      await server.stop();
      home.dispose();
    },
  };
}
