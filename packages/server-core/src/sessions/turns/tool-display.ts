/*
 * Gives a tool call the label that the chat shows for it. One fixed table holds the names that
 * agents use bare, the other the tools of the MCP server called session. A name found in neither
 * gives no metadata at all.
 */
import type { ToolDisplayMeta } from '@velto/core/index';

const NATIVE_TOOLS: Readonly<Record<string, string>> = {
  Read: 'Read',
  Write: 'Write',
  Edit: 'Edit',
  Bash: 'Terminal',
  Grep: 'Search',
  Glob: 'Find Files',
  Task: 'Agent',
  Agent: 'Agent',
  WebFetch: 'Fetch URL',
  WebSearch: 'Web Search',
  TodoWrite: 'Update Todos',
  NotebookEdit: 'Edit Notebook',
};

const SESSION_TOOLS: Readonly<Record<string, string>> = {
  SubmitPlan: 'Submit Plan',
  call_llm: 'LLM Query',
  config_validate: 'Validate Config',
  skill_validate: 'Validate Skill',
  mermaid_validate: 'Validate Mermaid',
  source_test: 'Test Source',
  source_oauth_trigger: 'OAuth',
  source_google_oauth_trigger: 'Google Auth',
  source_slack_oauth_trigger: 'Slack Auth',
  source_microsoft_oauth_trigger: 'Microsoft Auth',
  source_credential_prompt: 'Enter Credentials',
  transform_data: 'Transform Data',
  render_template: 'Render Template',
  update_user_preferences: 'Update Preferences',
  send_developer_feedback: 'Send Feedback',
  browser_tool: 'Browser',
};

/** How the chat names a tool call; stored with it, so that a reloaded session shows the same. */
export function resolveToolDisplayMeta(
  toolName: string,
  _input: Record<string, unknown>,
  _workspaceRootPath: string,
): ToolDisplayMeta | undefined {
  // The server name ends at the first double underscore that works: mcp__session__call_llm gives
  // session and call_llm, hence LLM Query. Without the prefix, server stays undefined.
  const [, server, tool = ''] = /^mcp__(.+?)__(.+)$/.exec(toolName) ?? [];
  // A tool of another MCP server is looked up by its full name, which NATIVE_TOOLS does not hold.
  const displayName = server === 'session' ? SESSION_TOOLS[tool] : NATIVE_TOOLS[toolName];
  return displayName ? { displayName, category: 'native' } : undefined;
}
