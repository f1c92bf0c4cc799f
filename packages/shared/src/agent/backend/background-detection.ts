/*
 * Turns a finished tool call into an event about work that outlives it or was stopped by it. The
 * tool's name selects the reader; a launch is then recognised by phrases and ids in the result
 * text, while a stop is read from the input. One call gives one event at the most, and the caller
 * gets it in a list that is empty when nothing was found.
 */
import { isParentTaskTool } from '@velto/core/tool-names';
import type { ShellBackgroundedEvent, ShellKilledEvent, TaskBackgroundedEvent } from './events.ts';
import { parseWorkflowIdFromTranscriptPath } from './tool-content.ts';

type BackgroundStart = TaskBackgroundedEvent | ShellBackgroundedEvent | ShellKilledEvent;

interface Call {
  toolUseId: string;
  name: string;
  input: Record<string, unknown>;
  result: string;
  turnId?: string;
}

/**
 * An empty string counts as absent, so `??` moves on to the next candidate.
 */
const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
/**
 * Leaves the key out altogether, so that spreading the answer adds no field set to undefined.
 */
const optional = <Key extends string>(key: Key, value: string | undefined) =>
  (value ? { [key]: value } : {}) as { [name in Key]?: string };

const AGENT_ID = /agentId:\s*([A-Za-z0-9_-]+)/;
const ASYNC_LAUNCH = /working in the background|output_file:|async agent launched/i;
/** Ends the report of a sub-agent that is done: the gate may have kept it in the turn, whatever the model asked for. */
const FINAL_USAGE = /duration_ms: \d+<\/usage>/;
/**
 * The order of the patterns decides, not the position in the text: the first that matches supplies
 * the id.
 */
const SHELL_IDS = [
  /shell_id:\s*([A-Za-z0-9_-]+)/,
  /"backgroundTaskId":\s*"([A-Za-z0-9_-]+)"/,
  /running in background with ID:\s*([A-Za-z0-9_-]+)/,
  // Said of a command that was still at work at its time limit.
  /moved to the background \(ID:\s*([A-Za-z0-9_-]+)/,
];
const WORKFLOW_LAUNCH = /Workflow launched in background\.?\s*Task ID:\s*(\S+)/i;

const intentOf = ({ input }: Call) => text(input._intent) ?? text(input.description);

function backgroundedTask(call: Call): BackgroundStart | undefined {
  const taskId = AGENT_ID.exec(call.result)?.[1];
  // An agent id alone is not enough: 'agentId: a1' with an empty input counts as a finished task.
  const isLaunch = call.input.run_in_background === true || ASYNC_LAUNCH.test(call.result);
  if (!taskId || !isLaunch || FINAL_USAGE.test(call.result)) return undefined;
  return {
    type: 'task_backgrounded',
    toolUseId: call.toolUseId,
    taskId,
    ...optional('turnId', call.turnId),
    ...optional('intent', intentOf(call)),
  };
}

const shellIdIn = (result: string) => SHELL_IDS.map((pattern) => pattern.exec(result)?.[1]).find(Boolean);

/**
 * Uses the same patterns as the event, so both agree on what goes on.
 */
export const goesOnInShell = (result: string): boolean => shellIdIn(result) !== undefined;

function backgroundedShell(call: Call): BackgroundStart | undefined {
  const shellId = shellIdIn(call.result);
  if (!shellId) return undefined;
  return {
    type: 'shell_backgrounded',
    toolUseId: call.toolUseId,
    shellId,
    ...optional('turnId', call.turnId),
    ...optional('intent', intentOf(call)),
    ...optional('command', text(call.input.command)),
  };
}

function backgroundedWorkflow(call: Call): BackgroundStart | undefined {
  const taskId = WORKFLOW_LAUNCH.exec(call.result)?.[1];
  if (!taskId) return undefined;
  // Skips blanks but no line break, so an empty summary does not take the next line for its text.
  // From 'Summary: Checks all' it keeps 'Checks all'.
  const summary = /Summary:[^\S\r\n]*(.*)/.exec(call.result)?.[1]?.trim();
  return {
    type: 'task_backgrounded',
    toolUseId: call.toolUseId,
    taskId,
    kind: 'workflow',
    ...optional('turnId', call.turnId),
    ...optional('intent', text(call.input._intent) ?? summary),
    ...optional('workflowId', parseWorkflowIdFromTranscriptPath(call.result)),
  };
}

function stoppedShell({ name, input, turnId }: Call): BackgroundStart | undefined {
  // `TaskStop` may carry either field, and `task_id` goes first. Without a usable id there is no
  // event.
  const shellId = text(name === 'KillShell' ? input.shell_id : (input.task_id ?? input.shell_id));
  return shellId ? { type: 'shell_killed', shellId, ...optional('turnId', turnId) } : undefined;
}

/** Finds the work that goes on, or was stopped, after a finished tool call. */
export function detectBackgroundEvents(
  toolUseId: string,
  entry: { name: string; input: Record<string, unknown> },
  result: string,
  isError: boolean,
  turnId?: string,
): BackgroundStart[] {
  const call: Call = { toolUseId, ...entry, result, ...optional('turnId', turnId) };
  const event = detect(call, isError);
  return event ? [event] : [];
}

function detect(call: Call, isError: boolean): BackgroundStart | undefined {
  // Has to come before the next check, since a stop needs no result text: `{ task_id: 'b7' }` with
  // an empty result still reports b7 as stopped.
  if (call.name === 'KillShell' || call.name === 'TaskStop') return stoppedShell(call);
  if (isError || !call.result) return undefined;
  if (isParentTaskTool(call.name)) return backgroundedTask(call);
  if (call.name === 'Bash') return backgroundedShell(call);
  return call.name === 'Workflow' ? backgroundedWorkflow(call) : undefined;
}
