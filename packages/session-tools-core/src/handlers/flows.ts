import { attempt, errorResponse, jsonResponse, successResponse, type ToolResult } from '../response.ts';
import type { FlowRequest, SessionToolContext } from '../types.ts';

const unavailable = (tool: string) => errorResponse(`${tool} is not available in this context.`);

export async function handleListFlows(
  { listFlows }: SessionToolContext,
  { search }: { search?: string },
): Promise<ToolResult> {
  if (!listFlows) return unavailable('list_flows');
  return attempt('list flows', async () => {
    const flows = await listFlows(search);
    if (flows.length > 0) return jsonResponse(flows);
    return successResponse(search ? `No flows match "${search}".` : 'This workspace has no flows yet.');
  });
}

type RunFlowArguments = Pick<FlowRequest, 'params' | 'input' | 'wait'> & { flow: string; timeout_seconds?: number };

export async function handleRunFlow({ runFlow }: SessionToolContext, args: RunFlowArguments): Promise<ToolResult> {
  const { flow, params, input, wait, timeout_seconds: timeoutSeconds } = args;
  if (!runFlow) return unavailable('run_flow');
  if (!flow) return errorResponse('run_flow needs a flow slug. Call list_flows to see what is available.');
  return attempt(`run flow "${flow}"`, async () => {
    const result = await runFlow({ slug: flow, params, input: input || undefined, wait, timeoutSeconds });
    return result.ok ? jsonResponse(result) : errorResponse(JSON.stringify(result, null, 2));
  });
}

export async function handleGetFlowRun(
  { getFlowRun }: SessionToolContext,
  { flow, run_id: runId }: { flow: string; run_id?: string },
): Promise<ToolResult> {
  if (!getFlowRun) return unavailable('get_flow_run');
  return attempt('read the run', async () => {
    const run = await getFlowRun(flow, runId);
    if (run) return jsonResponse(run);
    return errorResponse(runId ? `No run "${runId}" for flow "${flow}".` : `Flow "${flow}" has no runs yet.`);
  });
}
