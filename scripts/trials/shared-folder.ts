/*
 * Lets two computers work in one shared folder and checks that neither loses what the other did.
 * The first trial changes the lists in `LISTS` from both sides at once and notes acknowledged
 * changes in one map per list, against which both computers are then read. The adapters in `LISTS`
 * hide how each list is called, so one loop can drive them all. The second trial has a chat go on
 * in turns on both computers and reads from the model's last request what the agent was told.
 */
import { canvasChanges, type AirCanvas } from '@velto/shared/air/spec';
import type { Session } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { turnsIn } from '../lib/chat-server.ts';
import { settle } from '../lib/settle.ts';
import { type Computer, withTwoComputers } from '../lib/two-computers.ts';

/** Two computers change all lists of one shared folder at once; what was acknowledged has to be there on both. */
export default async function run(): Promise<string[]> {
  const counts = await changeTogether(60_000);
  const told = await talkInTurns();
  return [...[...counts].map(([list, count]) => `${list}: ${count} changes kept`), `the last agent was told ${told}`];
}

interface Thing {
  id: string;
  name: string;
}

/** A list that can be added to, changed in one member and taken from. */
interface List {
  read(on: Computer): Promise<Thing[]>;
  add(on: Computer, name: string): Promise<string>;
  /**
   * This and `remove` are optional. `changeUntil` leaves out the step that a list lacks, and a
   * list without `remove` only grows.
   */
  rename?(on: Computer, id: string, name: string): Promise<unknown>;
  remove?(on: Computer, id: string): Promise<unknown>;
}

const idOf = async (made: Promise<{ id: string }>) => (await made).id;

/**
 * `kind` goes before the other arguments of each call. For `source folders` an addition becomes
 * `entityFolders:create` with `source` and then the name, while the other two lists pass no kind.
 */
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

/**
 * Turns the matchers, which are grouped by event, into one flat list. Each keeps its event and its
 * place within that event, because `onAutomation` has to address it by these. A result of `null`
 * gives an empty list.
 */
async function readAutomations(on: Computer): Promise<Matcher[]> {
  const file = await on.ask<{ automations: Record<string, Thing[]> } | null>('automations:get');
  return Object.entries(file?.automations ?? {}).flatMap(([event, matchers]) =>
    matchers.map((matcher, index) => ({ ...matcher, event, index })),
  );
}

async function onAutomation(on: Computer, id: string, act: string, ...change: unknown[]): Promise<void> {
  // The place is looked up again for each change, because additions and removals on either
  // computer can move a matcher. The id is sent along as the last argument, since the place may
  // shift again before the call arrives.
  const { event, index } = (await readAutomations(on)).find((matcher) => matcher.id === id)!;
  await on.ask(`automations:${act}`, event, index, ...change, id);
}

/**
 * Sends the difference between the canvas as read and as changed, not the whole canvas, as the
 * other computer may be changing it too. `change` has to return a new canvas: if it altered the
 * given one, both sides of the comparison would be the same object.
 */
async function changeCards(on: Computer, change: (canvas: AirCanvas) => AirCanvas): Promise<void> {
  // Works on the first canvas in the list, so there has to be one; `changeTogether` creates it
  // before any list is touched.
  const [{ id }] = (await on.ask<Thing[]>('air:listCanvases')) as [Thing];
  const canvas = await on.ask<AirCanvas>('air:getCanvas', id);
  await on.ask('air:changeCanvas', id, canvasChanges(canvas, change(canvas)));
}

const cardOf = (id: string, prompt: string) =>
  ({ id, prompt, x: 0, y: 0, enabled: true, status: 'idle', createdAt: 0 }) as const;

/**
 * JSON is also valid YAML, so this text can be given where a flow's `yaml` is expected.
 */
const flowOf = (id: string, title: string) =>
  JSON.stringify({ id, title, description: 'Test', steps: [{ id: 'a', prompt: 'Rest' }] });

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
      // `views:save` takes the whole list, so the present views are read first and sent back with
      // the new one at the end. The name serves as the id.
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
      // This schedule is due once a year, at midnight on 1 January, so the automation should not
      // run by itself during the trial.
      const matcher = { name, cron: '0 0 1 1 *', actions: [{ type: 'prompt', prompt: 'Rest' }] };
      await on.ask('automations:create', 'SchedulerTick', matcher);
      // The id is found by reading the list again. That works because the name holds the
      // computer's name and a number that is not used twice.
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
    // A save under an id that is already in use serves as the rename.
    rename: (on, id, name) => on.ask('triggers:save', { id, name, transport: 'webhook' }),
    remove: (on, id) => on.ask('triggers:delete', id),
  },
  projects: {
    // Projects have neither a rename nor a removal here, so each round makes one change and the
    // list keeps growing.
    read: async (on) => (await on.ask<{ config: Thing }[]>('projects:get')).map(({ config }) => config),
    add: (on, name) => idOf(on.ask('projects:create', { name })),
  },
  colleagues: {
    read: (on) => on.ask('colleagues:list'),
    add: (on, name) => idOf(on.ask('colleagues:create', { name, role: 'Tester' })),
    rename: (on, id, name) => on.ask('colleagues:update', id, { name }),
    remove: (on, id) => on.ask('colleagues:delete', id),
  },
  skills: {
    read: async (on) =>
      (await on.ask<{ slug: string; metadata: Thing }[]>('skills:get')).map(({ slug, metadata }) => ({
        id: slug,
        name: metadata.name,
      })),
    async add(on, name) {
      const { slug } = await on.ask<{ slug: string }>('skills:create', name, { name, description: 'Test' }, 'Rest');
      return slug;
    },
    rename: (on, id, name) => on.ask('skills:rename', id, name),
    remove: (on, id) => on.ask('skills:delete', id),
  },
  flows: {
    read: async (on) =>
      (await on.ask<{ slug: string; title: string }[]>('flows:list')).map(({ slug, title }) => ({
        id: slug,
        name: title,
      })),
    async add(on, name) {
      await on.ask('flows:save', { yaml: flowOf(name, name), isNew: true });
      return name;
    },
    // The title changes but the id stays, so the flow is still found under the same key in `kept`.
    rename: (on, id, name) => on.ask('flows:save', { yaml: flowOf(id, name) }),
    remove: (on, id) => on.ask('flows:delete', id),
  },
  cards: {
    async read(on) {
      const [{ id }] = (await on.ask<Thing[]>('air:listCanvases')) as [Thing];
      const { blocks } = await on.ask<AirCanvas>('air:getCanvas', id);
      // A card has no name of its own, so its prompt stands in for one, both here and in `rename`.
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
export const changeTogether = (ms: number): Promise<Map<string, number>> =>
  withTwoComputers(async (...computers) => {
    await computers[0].ask('air:createCanvas', 'Shared');
    const counts = new Map<string, number>();
    // One end for all lists, which are changed side by side. The whole trial therefore takes about
    // `ms` and the time to settle, not `ms` for each list.
    const end = Date.now() + ms;
    const change = async ([name, list]: [string, List]) => {
      // What is in the list from the start counts as kept too, so its loss would also be found.
      const kept = new Map((await list.read(computers[0])).map((thing) => [thing.id, thing.name]));
      // Both computers write to the same `kept`, but each renames and removes only what it added
      // itself, so they do not overwrite each other's entries.
      const changed = await Promise.all(computers.map((on) => changeUntil(end, on, list, kept)));
      counts.set(name, changed[0]! + changed[1]!);
      for (const on of computers) {
        // A change made on one computer may reach the other a little later, so the list is read
        // again until nothing is wrong or the patience runs out.
        await settle(async () => findLost(name, kept, await list.read(on)), { patienceMs: 5000 });
      }
    };
    // Waits for all lists even when one fails, so that a single error can name the faults of each.
    const results = await Promise.allSettled(Object.entries(LISTS).map(change));
    const faults = results.flatMap((result) => (result.status === 'rejected' ? [String(result.reason)] : []));
    if (faults.length > 0) throw new Error(faults.join('\n'));
    return counts;
  });

/** Gives the number of changes; `kept` follows what both computers were told is saved. */
async function changeUntil(end: number, on: Computer, list: List, kept: Map<string, string>): Promise<number> {
  // The ids that this computer added, oldest first. The first one takes each rename until it is
  // removed.
  const own: string[] = [];
  // Counts additions, renames and removals. The loop's header adds the one for the addition, also
  // after `continue`: two rounds with a rename and no removal give 4.
  let count = 0;
  // A busy machine may need all the time for the first.
  for (let number = 1; number <= 2 || Date.now() < end; number++, count++) {
    const name = `${on.name}-${number}`;
    const id = await list.add(on, name);
    // `kept` also holds what the other computer added, so this finds an id that both were given.
    if (kept.has(id)) throw new Error(`Two things were given the id ${id}`);
    // Noted only after the call has returned, because only an acknowledged change has to survive.
    kept.set(id, name);
    own.push(id);
    if (list.rename) {
      await list.rename(on, own[0]!, `${name} again`);
      kept.set(own[0]!, `${name} again`);
      count++;
    }
    // The ninth addition brings the list to 9, which is more than 8, so the oldest goes. From then
    // on each round adds one and removes one.
    if (own.length <= MOST_OF_ONE || !list.remove) continue;
    const oldest = own.shift()!;
    await list.remove(on, oldest);
    kept.delete(oldest);
    count++;
  }
  return count;
}

/**
 * Compares in both directions: a kept thing that is missing or has an older name, and a thing that
 * is there although it was removed. Gives `false` when both are empty, which tells `settle` to
 * stop. A kept `x-1` that is not found is reported as `x-1 is undefined`.
 */
function findLost(list: string, kept: ReadonlyMap<string, string>, found: readonly Thing[]): string | false {
  const names = new Map(found.map(({ id, name }) => [id, name]));
  const wrong = [...kept]
    .filter(([id, name]) => names.get(id) !== name)
    .map(([id, name]) => `${name} is ${names.get(id)}`);
  const back = [...names.keys()].filter((id) => !kept.has(id));
  return (wrong.length > 0 || back.length > 0) && `${list}: lost ${wrong.join(', ')}; came back: ${back.join(', ')}`;
}

/**
 * With five, the first computer asks questions 1, 3 and 5, and the second asks 2 and 4.
 */
const QUESTIONS = 5;

/** A chat goes on in turns on both; each agent has to know what was said on the other. Gives what the last was sent. */
export async function talkInTurns(): Promise<string> {
  const model = await startFakeAnthropic();
  // The answer takes its number from the last turn in the request: `q1 a1 q2` gives `answer-2`. An
  // agent that was not sent the newest question would therefore give the wrong answer.
  model.respond(({ body }) => ({ text: `answer-${turnsIn(JSON.stringify(body.messages)).match(/\d+$/)?.[0]}` }));
  try {
    return await withTwoComputers(async (one, two) => {
      const { id } = await one.ask<Session>('sessions:create', {});
      let sent = '';
      for (let number = 1; number <= QUESTIONS; number++) {
        const { client } = number % 2 ? one : two;
        const isListed = async () =>
          ((await client.invoke('sessions:get')) as Session[]).some((chat) => chat.id === id);
        // The computer that asks next has to know the chat first, which matters most when the
        // second one takes its first turn.
        await settle(async () => !(await isListed()) && 'A new chat is not listed on the other computer');
        const read = async () => (await client.invoke('sessions:getMessages', id)) as Session;
        // Before question 3 the four messages of the first two turns have to be there. Asking
        // sooner could start the agent without the other computer's last answer.
        await settle(
          async () => (await read()).messages.length < (number - 1) * 2 && 'The other computer lacks an answer',
        );
        await client.invoke('sessions:sendMessage', id, `question-${number}`);
        // The text alone is not enough, since the turn may still be going on when the answer is
        // already complete.
        const isAnswered = ({ messages, isProcessing }: Session) =>
          !isProcessing && messages.at(-1)?.content === `answer-${number}`;
        await settle(async () => !isAnswered(await read()) && `Question ${number} has no answer`);
        // The model may get other requests as well, so the last one that holds this question is
        // taken.
        const asked = model.requests.findLast(({ body }) =>
          JSON.stringify(body.messages).includes(`question-${number}`),
        );
        sent = turnsIn(JSON.stringify(asked?.body.messages));
      }
      const { client } = two;
      // The first computer deletes the chat, and the second has to stop listing it.
      await one.client.invoke('sessions:delete', id);
      const list = async () => (await client.invoke('sessions:get')) as Session[];
      await settle(async () => (await list()).some((chat) => chat.id === id) && 'A deleted chat stays listed');
      return sent;
    }, model.url);
  } finally {
    await model.close();
  }
}
