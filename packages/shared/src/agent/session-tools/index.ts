import { createSdkMcpServer, tool } from '../claude/sdk.ts';
import { TOOL_DESCRIPTIONS, type SessionToolDef } from '@velto/session-tools-core/tool-defs';
import type { SessionToolContext } from '@velto/session-tools-core/types';
import { DOC_REFS } from '../../docs/refs.ts';
import {
  convertResult,
  getSessionScopedToolCallbacks,
  sessionToolsCache,
  setLastPlanFilePath,
} from '../session-callback-registry.ts';
import { attachSessionSelfManagementBindings, createClaudeContext } from './context.ts';
import { getOfferedSessionTools, isSessionToolOffered } from './offered.ts';
import { createSpawnSessionTool } from './spawn-session.ts';

export { attachSessionSelfManagementBindings, createClaudeContext } from './context.ts';

type SdkTool = NonNullable<Parameters<typeof createSdkMcpServer>[0]['tools']>[number];

const withReference = (name: keyof typeof TOOL_DESCRIPTIONS, path: string) =>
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

function createContext(sessionId: string, workspacePath: string): SessionToolContext {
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
  const run = async (args: Record<string, unknown>) => convertResult(await handler(context, args));
  const extras = readOnly ? { annotations: { readOnlyHint: true } } : undefined;
  return [tool(name, CLAUDE_TOOL_DESCRIPTIONS[name] ?? description, inputSchema.shape, run, extras)];
}

function buildTools(sessionId: string, workspacePath: string, profile?: string): SdkTool[] {
  const context = createContext(sessionId, workspacePath);
  const tools = getOfferedSessionTools(profile).flatMap((definition) => toSdkTool(definition, context));
  if (isSessionToolOffered('spawn_session', profile))
    tools.push(createSpawnSessionTool(sessionId) as unknown as SdkTool);
  return tools;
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
