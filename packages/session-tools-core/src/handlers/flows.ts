/*
 * Lets an agent list flows, start one and read a run. Each handler first checks that the session
 * has the service, then calls it within attempt, which turns a thrown error into an error response
 * naming the action. Results go back as JSON, while an empty or missing result gets a sentence
 * that says what was not found.
 */
import { z } from 'zod';
import { attempt, errorResponse, jsonResponse, successResponse, type ToolResult } from '../response.ts';
import type { SessionToolContext } from '../types.ts';

const unavailable = (tool: string) => errorResponse(`${tool} is not available in this context.`);

export const ListFlowsSchema = z.object({
  search: z.string().optional().describe('Part of the slug, title or description'),
});

export async function handleListFlows(
  { listFlows }: SessionToolContext,
  { search }: z.output<typeof ListFlowsSchema>,
): Promise<ToolResult> {
  if (!listFlows) return unavailable('list_flows');
  return attempt('list flows', async () => {
    const flows = await listFlows(search);
    if (flows.length > 0) return jsonResponse(flows);
    return successResponse(search ? `No flows match "${search}".` : 'This workspace has no flows yet.');
  });
}

export const RunFlowSchema = z.object({
  flow: z.string().describe("The flow's slug"),
  params: z.record(z.string(), z.unknown()).optional().describe("Values for the flow's parameters, by their names"),
  input: z.string().optional().describe('Text for the whole run'),
  wait: z.boolean().optional().describe('Whether to wait for the end of the run'),
  timeout_seconds: z.number().positive().optional().describe('How long to wait; the run goes on afterwards'),
});

export async function handleRunFlow(
  { runFlow }: SessionToolContext,
  args: z.output<typeof RunFlowSchema>,
): Promise<ToolResult> {
  const { flow, params, input, wait, timeout_seconds: timeoutSeconds } = args;
  if (!runFlow) return unavailable('run_flow');
  // The schema requires a string but lets an empty one through, so it is caught here before the
  // engine sees it.
  if (!flow) return errorResponse('run_flow needs a flow slug. Call list_flows to see what is available.');
  return attempt(`run flow "${flow}"`, async () => {
    // An empty input is sent as undefined, the same as none at all.
    const result = await runFlow({ slug: flow, params, input: input || undefined, wait, timeoutSeconds });
    // A result that is not ok is marked as an error but kept whole, so that details such as a hint
    // still reach the agent.
    return result.ok ? jsonResponse(result) : errorResponse(JSON.stringify(result, null, 2));
  });
}

export const GetFlowRunSchema = z.object({
  flow: z.string().describe("The flow's slug"),
  run_id: z.string().optional().describe('The latest run when left out'),
});

export async function handleGetFlowRun(
  { getFlowRun }: SessionToolContext,
  { flow, run_id: runId }: z.output<typeof GetFlowRunSchema>,
): Promise<ToolResult> {
  if (!getFlowRun) return unavailable('get_flow_run');
  return attempt('read the run', async () => {
    // The service's type allows a plain value as well as a promise, and await copes with both.
    const run = await getFlowRun(flow, runId);
    if (run) return jsonResponse(run);
    return errorResponse(runId ? `No run "${runId}" for flow "${flow}".` : `Flow "${flow}" has no runs yet.`);
  });
}
