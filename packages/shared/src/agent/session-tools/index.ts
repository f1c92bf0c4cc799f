import { createSdkMcpServer, tool } from '../claude/sdk.ts';
import { SESSION_BACKEND_TOOL_NAMES, TOOL_DESCRIPTIONS } from '@velto/session-tools-core/tool-defs';
import type { SessionToolDef, SessionToolName } from '@velto/session-tools-core/tool-table';
import type { SessionToolContext } from '@velto/session-tools-core/types';
import { DOC_REFS } from '../../docs/refs.ts';
import { untilWritten } from '../../utils/disk/awaited-writes.ts';
import {
  convertResult,
  getSessionScopedToolCallbacks,
  sessionToolsCache,
  setLastPlanFilePath,
} from '../session-callback-registry.ts';
import { createBrowserTool } from './browser-tool.ts';
import { createLLMTool } from './call-llm/tool.ts';
import { attachSessionSelfManagementBindings, createClaudeContext } from './context.ts';
import { getOfferedSessionTools } from './offered.ts';
import { createSpawnSessionTool } from './spawn-session.ts';

export { attachSessionSelfManagementBindings, createClaudeContext } from './context.ts';

type SdkTool = NonNullable<Parameters<typeof createSdkMcpServer>[0]['tools']>[number];

const withReference = (name: SessionToolName, path: string) =>
  [name, `${TOOL_DESCRIPTIONS[name]}\n\n**Reference:** ${path}`] as const;

const CLAUDE_TOOL_DESCRIPTIONS: Readonly<Record<string, string>> = {
  ...TOOL_DESCRIPTIONS,
  ...Object.fromEntries([
    withReference('config_validate', DOC_REFS.sources),
    withReference('source_test', DOC_REFS.sources),
    withReference('skill_validate', DOC_REFS.skills),
    withReference('mermaid_validate', DOC_REFS.mermaid),
  ]),
};

export function createSessionToolContext(sessionId: string, workspacePath: string): SessionToolContext {
  const callbacks = () => getSessionScopedToolCallbacks(sessionId);
  const context = createClaudeContext({
    sessionId,
    workspacePath,
    onPlanSubmitted(planPath) {
      setLastPlanFilePath(sessionId, planPath);
      return callbacks()?.onPlanSubmitted?.(planPath);
    },
    onAuthRequest: (request) => callbacks()?.onAuthRequest?.(request),
    onQuestionAsked: (request) => callbacks()?.onQuestionAsked?.(request),
  });
  attachSessionSelfManagementBindings(context, sessionId);
  return context;
}

function toSdkTool({ name, description, inputSchema, readOnly, handler }: SessionToolDef, context: SessionToolContext) {
  if (!handler) return [];
  const run = async (args: Record<string, unknown>) => convertResult(await untilWritten(() => handler(context, args)));
  const extras = readOnly ? { annotations: { readOnlyHint: true } } : undefined;
  return [tool(name, CLAUDE_TOOL_DESCRIPTIONS[name] ?? description, inputSchema.shape, run, extras)];
}

/** The tools without a handler, as this backend brings them. */
const BACKEND_TOOLS: Readonly<Record<string, (context: SessionToolContext) => unknown>> = {
  browser_tool: ({ sessionId }) => createBrowserTool(sessionId),
  call_llm: ({ sessionId, sessionPath }) =>
    createLLMTool({ sessionPath, getQueryFn: () => getSessionScopedToolCallbacks(sessionId)?.queryFn }),
  spawn_session: ({ sessionId }) => createSpawnSessionTool(sessionId),
};

/** A prompt would name a tool that the agent doesn't get. */
function assertClaudeBackendSessionToolParity(): void {
  const missing = [...SESSION_BACKEND_TOOL_NAMES].filter((name) => !BACKEND_TOOLS[name]);
  if (missing.length === 0) return;
  throw new Error(`Claude session tools missing backend adapter implementations: ${missing.join(', ')}`);
}

function buildTools(sessionId: string, workspacePath: string, profile?: string): SdkTool[] {
  const context = createSessionToolContext(sessionId, workspacePath);
  const offered = getOfferedSessionTools(profile);
  const backendTools = offered.filter(({ executionMode }) => executionMode === 'backend').map(({ name }) => name);
  assertClaudeBackendSessionToolParity();
  return [
    ...offered.flatMap((definition) => toSdkTool(definition, context)),
    ...backendTools.map((name) => BACKEND_TOOLS[name]!(context) as SdkTool),
  ];
}

/** The server, named "session", that offers an agent the tools of its session. Its tools are built once. */
export function getSessionScopedTools(
  sessionId: string,
  workspaceRootPath: string,
  _workspaceId: string,
  profile?: string,
) {
  const key = `${sessionId}::${workspaceRootPath}::${profile ?? 'default'}`;
  const tools =
    (sessionToolsCache.get(key) as SdkTool[] | undefined) ?? buildTools(sessionId, workspaceRootPath, profile);
  sessionToolsCache.set(key, tools);
  return createSdkMcpServer({ name: 'session', version: '1.0.0', tools });
}
