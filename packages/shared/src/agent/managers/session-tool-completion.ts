/*
 * Tells the host when a finished session tool needs the user: to look at a submitted plan or to
 * sign in to a source. The tool's name decides which callback is called, and any other tool passes
 * without effect. A failing callback ends up in the debug log.
 */
import type { SessionToolName } from '@velto/session-tools-core/tool-table';
import { messageOf } from '../../utils/message-of.ts';
import type { AgentHostCallbacks } from '../backend/types.ts';
import type { AuthRequest, AuthRequestType, CredentialInputMode } from '../user-requests.ts';
import type { AgentSource } from './source-record.ts';

const AUTH_TOOLS: { readonly [Tool in SessionToolName]?: AuthRequestType } = {
  source_oauth_trigger: 'oauth',
  source_google_oauth_trigger: 'oauth-google',
  source_slack_oauth_trigger: 'oauth-slack',
  source_microsoft_oauth_trigger: 'oauth-microsoft',
  source_credential_prompt: 'credential',
};

/** The sign-in that a finished session tool asked for, if it was one of those. */
function authRequestFromTool(
  toolName: string,
  args: Record<string, unknown>,
  sessionId: string,
  sources: AgentSource[],
): AuthRequest | undefined {
  // The own-property check keeps a tool name such as "constructor" from finding an inherited
  // member.
  const type = Object.hasOwn(AUTH_TOOLS, toolName) ? AUTH_TOOLS[toolName as SessionToolName] : undefined;
  const { sourceSlug } = args;
  if (!type || typeof sourceSlug !== 'string' || !sourceSlug) return undefined;
  // A slug that matches no source still gives a request, with the slug standing in as the name.
  const source = sources.find(({ config }) => config.slug === sourceSlug);
  const request = {
    type,
    requestId: `${Date.now()}-auth`,
    sessionId,
    sourceSlug,
    sourceName: source?.config.name ?? sourceSlug,
  };
  // Only a credential prompt carries a mode and texts for input; without a mode it asks for a
  // bearer token.
  if (type !== 'credential') return request;
  const { labels, description, hint } = args as Partial<AuthRequest>;
  return { ...request, mode: (args.mode as CredentialInputMode | undefined) ?? 'bearer', labels, description, hint };
}

/** Never rejects: nobody waits for this, and a rejection that nobody catches ends a server's process. */
export async function tellToolCompletion(
  host: Pick<AgentHostCallbacks, 'onPlanSubmitted' | 'onAuthRequest' | 'onDebug'>,
  session: { id: string; sources: AgentSource[] },
  toolName: string,
  args: Record<string, unknown>,
): Promise<void> {
  try {
    if (toolName === 'SubmitPlan' && typeof args.planPath === 'string') {
      host.onDebug?.(`SubmitPlan completed: ${args.planPath}`);
      // The await matters: a promise returned without it would reject outside this try, and the
      // catch would never see it.
      return await host.onPlanSubmitted?.(args.planPath);
    }
    const request = authRequestFromTool(toolName, args, session.id, session.sources);
    if (request) await host.onAuthRequest?.(request);
  } catch (error) {
    host.onDebug?.(`A host callback failed: ${messageOf(error)}`);
  }
}
