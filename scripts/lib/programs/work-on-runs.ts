/*
 * Drives a flow and a task with a scripted agent whose answers depend only on the prompt, so a
 * step that is asked again after a kill gives the same output. The specs are saved first, then the
 * logs of the run are read, and each of the two is begun or resumed by what its log holds. A timer
 * approves the gate of the task. Once both have settled, the result line carries their states and
 * last outputs, to be compared between runs.
 */
import { createHash } from 'node:crypto';
import { writeSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { startEngine } from '@velto/server-core/sessions/engine-fixture';
import { flowFolders } from '@velto/shared/flows/folders';
import { FlowSpecSchema } from '@velto/shared/flows/spec';
import { saveFlowSpec } from '@velto/shared/flows/storage';
import { TaskSpecSchema } from '@velto/shared/tasks/spec';
import { saveTaskSpec, taskFolders } from '@velto/shared/tasks/storage';

// Starts a flow and a task under the given run id, or goes on with them, and tells what happens, a line each.

const runId = process.argv[2]!;
/**
 * Written synchronously, so a line is out before the program goes on and a later kill can't lose
 * it.
 */
const tell = (kind: string, text = '') => writeSync(1, `${kind} ${text}\n`);

/** Steps hang on those just before them, so the last outputs show any that went wrong. */
const steps = (count: number, first: string) =>
  Array.from({ length: count }, (_, at) => ({
    id: `s${at}`,
    prompt:
      at === 0 ? first : `\${nodes.s${Math.max(0, at - 2)}.output} ${at % 2 ? `\${nodes.s${at - 1}.output}` : ''}`,
  }));

/**
 * The seed enters at s0 and runs through the chain: s2 takes the output of s0, and s3 those of s1
 * and s2.
 */
const FLOW = FlowSpecSchema.parse({
  id: 'flow',
  title: 'Flow',
  description: '',
  steps: steps(20, '${params.seed}'),
  params: [{ name: 'seed' }],
});
/**
 * Covers replicas, a loop and an approval before a chain of 17 nodes, whose first takes the output
 * of the gate.
 */
const TASK = TaskSpecSchema.parse({
  id: 'task',
  title: 'Task',
  goal: 'Outlive kills',
  params: [{ name: 'seed' }],
  nodes: [
    { id: 'fan', prompt: '${params.seed} ${item}', replicas: 5 },
    { id: 'loop', prompt: 'Loop ${carry}', loop: { until: '${output} contains +++', max: 3 } },
    { id: 'gate', prompt: '${nodes.fan.output} ${nodes.loop.output}', approval: true },
    ...steps(17, '${nodes.gate.output}'),
  ],
});

const { manager, workspaceId } = await startEngine(async function* ({ message, agent }) {
  const { taskNodeId, name } = (await manager.getSession(agent.config!.session!.id))!;
  tell('asked', taskNodeId ?? name);
  // The random wait varies the order in which parallel steps finish, and so the point at which a
  // kill meets them.
  await sleep(Math.random() * 20);
  // What an attempt is told of one that was cut off is no part of its task.
  const task = message.replace(/^The last attempt was cut off.*\n+/, '');
  // A loop prompt comes back with one more plus at its end. With the last answer carried over, the
  // third round reaches "+++", which is also the last that max allows.
  const text = task.startsWith('Loop') ? `${task}+` : createHash('sha1').update(task).digest('hex');
  yield { type: 'text_complete', text };
  yield { type: 'complete' };
});
const flows = await manager.flowRunnerForWorkspace(workspaceId);
const tasks = await manager.taskRunnerForWorkspace(workspaceId);
saveFlowSpec(flows.root, FLOW);
saveTaskSpec(tasks.root, TASK);

/**
 * Read before either is started, since a run that has begun writes entries of its own and would
 * then look like one to resume.
 */
const flowLog = flowFolders.run(flows.root, 'flow', runId).readLog();
const taskLog = taskFolders.run(tasks.root, 'task', runId).readLog();
for (const entry of [...flowLog, ...taskLog]) {
  if ('state' in entry && entry.state === 'done')
    tell('finished', 'nodeId' in entry ? entry.nodeId : `Flow · ${entry.stepId}`);
}

const params = { seed: 'seed' };
if (flowLog.length > 0) flows.resume('flow', runId);
else flows.runFromWindow({ slug: 'flow', runId, params });
if (taskLog.length > 0) tasks.resume('task', runId);
else tasks.run({ slug: 'task', runId, params });

const flow = flows.get('flow', runId)!;
const task = tasks.get('task', runId)!;
// The gate can be reached at any moment, or be waiting already in a resumed run, so the state is
// checked every 20 ms.
setInterval(() => task.snapshot().status === 'paused' && task.decideApproval('gate', { decision: 'approved' }), 20);
const [{ snapshot }, { status }] = await Promise.all([flow.waitUntilSettled(), task.waitUntilSettled()]);
const { s19 } = flow.state.stepOutputs;
/**
 * Two outputs are needed here: s16 builds on s14 alone, so an error in s15 would not show in it.
 * In the flow, s19 builds on both s17 and s18.
 */
const { s15, s16 } = task.graph.nodeOutputs;
tell('result', JSON.stringify([snapshot.status, status, s19, s15, s16]));
