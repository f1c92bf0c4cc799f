/*
 * Keeps what one flow run leaves on disk: its spec, its params, one output for each step id, and a
 * result beside the log. The state of a run is rebuilt from the log first, and a stored result is
 * then laid over it. A run that resumes has to lose its old result, or reading it would keep
 * giving the earlier ending. Sweeping builds on the same reading to decide which old runs may go.
 */
import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import type { NodeOutput, Values } from '../tasks/refs.ts';
import type { RunFolder } from '../tasks/spec-folders.ts';
import { flowFolders } from './folders.ts';
import { replayFlowRunLog, type FlowRunLogEntry, type FlowRunRecord, type FlowRunResultRecord } from './run-log.ts';
import type { FlowSpec } from './spec.ts';

export type FlowRunFolder = RunFolder<FlowRunLogEntry>;
export type StoredFlowRun = FlowRunRecord & Partial<Pick<FlowRunResultRecord, 'failure' | 'said'>>;

export const RUN_RESULT = 'result.json';

/** Sorted as text, they are sorted by time. */
export const newFlowRunId = (): string => `run-${Date.now().toString(36)}-${randomBytes(3).toString('hex')}`;

export const writeRunSpec = (run: FlowRunFolder, spec: FlowSpec) => run.write(['spec.json'], spec);
export const readRunSpec = (run: FlowRunFolder) => run.read<FlowSpec>(['spec.json']);
export const writeRunParams = (run: FlowRunFolder, params: Values) => run.write(['params.json'], params);
export const readRunParams = (run: FlowRunFolder) => run.read<Values>(['params.json']);
export const writeRunResult = (run: FlowRunFolder, result: FlowRunResultRecord) => run.write([RUN_RESULT], result);
export const readRunResult = (run: FlowRunFolder) => run.read<FlowRunResultRecord>([RUN_RESULT]);
export const writeStepOutput = (run: FlowRunFolder, id: string, output: NodeOutput) =>
  run.write(['steps', `${id}.json`], output);
export const readStepOutput = (run: FlowRunFolder, id: string) => run.read<NodeOutput>(['steps', `${id}.json`]);

/** A run that goes on after its end would otherwise read as ended, whatever became of it. */
export const removeRunResult = (run: FlowRunFolder) => rmSync(run.path(RUN_RESULT)!, { force: true });

/** The result has the last word. */
export function readFlowRun(run: FlowRunFolder): StoredFlowRun | undefined {
  // Without a record from the log the result file isn't even read, so a lone result never makes a
  // run.
  const record = replayFlowRunLog(run.readLog());
  const result = record && readRunResult(run);
  if (!result) return record;
  // Just these fields come from the result and the rest stays as replayed. They replace the log's
  // values even where the result leaves one undefined.
  const { status, outputs, settledAt, tokensUsed, costUsd, failure, said } = result;
  return { ...record, status, outputs, settledAt, tokensUsed, costUsd, failure, said };
}

/** Of every attempt. */
export const sessionIdsOfRun = (run: FlowRunFolder): string[] =>
  run.readLog().flatMap((entry) => (entry.kind === 'step-spawned' ? [entry.sessionId] : []));

export interface SweptRun {
  runId: string;
  sessionIds: string[];
}

/** Removes all runs but the newest, the paused and the protected. Their sessions are the caller's to delete. */
export function sweepFlowRuns(
  root: string,
  slug: string,
  keep: number,
  options: { protect?: ReadonlySet<string> } = {},
): SweptRun[] {
  const ids = flowFolders.listRunIds(root, slug);
  // Counts on the ids coming oldest first. With 5 runs and keep 2 the first 3 are candidates; with
  // keep 9 the bound is 0 and none are. A bare -4 would count from the end and still pick one.
  return ids.slice(0, Math.max(0, ids.length - keep)).flatMap((runId) => {
    const run = flowFolders.run(root, slug, runId);
    try {
      if (options.protect?.has(runId) || readFlowRun(run)?.status === 'paused') return [];
      // Read before the folder goes, since the log inside it holds these ids.
      const sessionIds = sessionIdsOfRun(run);
      rmSync(run.path()!, { recursive: true, force: true });
      return [{ runId, sessionIds }];
    } catch {
      // The next start tries again.
      return [];
    }
  });
}
