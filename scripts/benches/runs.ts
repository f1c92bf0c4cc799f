/*
 * Measures what running flows and tasks adds to the work of their agents, and what stored flows
 * add to a start of the server. A fake model gives the same short answer to every prompt, so the
 * model's own speed stays out of the figures. One server process handles a task, a flow and the
 * flow's prompts sent by hand, one after another; it is then stopped, and fresh servers are timed
 * on the same home. The ends of the flow and of the chats arrive as pushed events, while the task
 * is polled.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import type { Workspace } from '@velto/shared/config/types';
import type { FlowRunUpdateDto } from '@velto/shared/protocol/flows';
import type { Session, SessionEvent } from '@velto/shared/protocol/sessions';
import type { TaskResultsDto } from '@velto/shared/protocol/tasks';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { median } from '../lib/measuring/median.ts';
import { familyOf } from '../lib/measuring/process-family.ts';

/**
 * The flow and the chats by hand both take their prompts from here, so the ratio compares equal
 * work. The ids run from s0 to s19.
 */
const STEPS = Array.from({ length: 20 }, (_, at) => ({ id: `s${at}`, prompt: `Do step ${at}` }));
const FLOWS = 200;

/**
 * JSON is also valid YAML, so no YAML writer is needed.
 */
const flowYaml = (id: string) => JSON.stringify({ id, title: id, description: '', steps: STEPS });

/** What runs add to the work of their agents, and what flows cost while they rest. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  const model = await startFakeAnthropic(() => ({ text: 'Done.' }));
  await seedConnection(home, model.url);
  const server = await startTestServer(home);
  try {
    const first = await server.connect();
    // This first connection names no workspace and only serves to learn the id and folder of one.
    // The destructuring needs at least one workspace in the answer.
    const [{ id, rootPath }] = (await first.invoke('workspaces:get')) as [Workspace];
    first.destroy();
    const client = await server.connect(id);
    const processes = await mostProcessesOfTask(client, id, server.pid);
    const flow = await timed(() => runFlow(client, id));
    const byHand = await timed(() => sendByHand(client, id));
    client.destroy();
    // The starts timed next use the same home, so this server has to be gone before them.
    await server.stop();
    const { withFlows, without } = await timesOfStart(home, rootPath);
    return [
      `flow of ${STEPS.length} steps: ${(flow / byHand).toFixed(2)} times the same messages sent to new chats by hand (${flow.toFixed(0)} ms, ${byHand.toFixed(0)} ms)`,
      `task of 60 steps, 4 at once: at most ${processes} processes below the server`,
      `start with ${FLOWS} flows: ${withFlows.toFixed(0)} ms; without: ${without.toFixed(0)} ms`,
    ];
  } finally {
    await server.stop();
    await model.close();
    home.dispose();
  }
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

async function runFlow(client: WsRpcClient, workspaceId: string): Promise<void> {
  const ended = Promise.withResolvers<string>();
  // Listening begins before the run is asked for, so even a flow that ends at once is heard. The
  // first status other than "running" settles the promise, and later ones change nothing.
  client.on('flows:runUpdated', (_id, update) => {
    const { status } = (update as FlowRunUpdateDto).snapshot;
    if (status !== 'running') ended.resolve(status);
  });
  await client.invoke('flows:save', workspaceId, { yaml: flowYaml('bench') });
  await client.invoke('flows:run', workspaceId, { slug: 'bench' });
  // A flow that ended in another way would give a time for work it didn't do, so it stops the
  // benchmark.
  if ((await ended.promise) !== 'completed') throw new Error('The flow did not complete');
}

async function sendByHand(client: WsRpcClient, workspaceId: string): Promise<void> {
  // Each step gets a chat of its own, and the next chat waits for the answer in this one.
  for (const { id: name, prompt } of STEPS) {
    const { id } = (await client.invoke('sessions:create', workspaceId, { name })) as Session;
    const answered = Promise.withResolvers<void>();
    // The event's session isn't compared: one chat is answered at a time, so a "complete" is taken
    // as this one's. Sending chats side by side would need that comparison.
    const stop = client.on(
      'sessions:event',
      (event) => (event as SessionEvent).type === 'complete' && answered.resolve(),
    );
    await client.invoke('sessions:sendMessage', id, prompt);
    await answered.promise;
    // Without this, the listeners of earlier chats would pile up and each later event would pass
    // through them too.
    stop();
  }
}

async function mostProcessesOfTask(client: WsRpcClient, workspaceId: string, pid: number): Promise<number> {
  // Three nodes with 20 replicas each make the 60 steps that the report names.
  const nodes = ['a', 'b', 'c'].map((id) => ({ id, prompt: 'Do', replicas: 20 }));
  await client.invoke('tasks:create', workspaceId, {
    yaml: JSON.stringify({ id: 'bench', title: 'T', goal: 'G', nodes }),
  });
  await client.invoke('tasks:run', workspaceId, { slug: 'bench' });
  // The sleep stands in the loop's update, so the first sample is taken right after the run is
  // asked for and the others 200 ms or more apart. A peak between two samples goes unseen.
  for (let most = 0; ; await sleep(200)) {
    // The family includes the server itself, hence the 1 taken off: a family of 9 counts as 8.
    most = Math.max(most, familyOf(pid).length - 1);
    const { runStatus } = (await client.invoke('tasks:getResults', workspaceId, 'bench')) as TaskResultsDto;
    // As long as there is no status the loop goes on; any status but "completed" ends it with an
    // error.
    if (runStatus === 'completed') return most;
    if (runStatus) throw new Error(`The task is ${runStatus}`);
  }
}

/** In turns, so that a change of the machine's load meets both alike. */
async function timesOfStart(home: TestHome, root: string): Promise<{ withFlows: number; without: number }> {
  const timeOfStart = async () => {
    const start = performance.now();
    const server = await startTestServer(home);
    const time = performance.now() - start;
    // Stopping comes after the time is taken, so it isn't part of it, but it must end before the
    // next start on this home.
    await server.stop();
    return time;
  };
  const withFlows: number[] = [];
  const without: number[] = [];
  for (let round = 0; round < 5; round++) {
    // The flows of the round before are removed, so that each round measures first without and
    // then with them. With force, a folder that doesn't exist is no error.
    rmSync(join(root, 'flows'), { recursive: true, force: true });
    without.push(await timeOfStart());
    writeFlows(root);
    withFlows.push(await timeOfStart());
  }
  return { withFlows: median(withFlows), without: median(without) };
}

function writeFlows(root: string): void {
  for (let index = 0; index < FLOWS; index++) {
    mkdirSync(join(root, 'flows', `flow-${index}`), { recursive: true });
    writeFileSync(join(root, 'flows', `flow-${index}`, 'flow.yaml'), flowYaml(`flow-${index}`));
  }
}
