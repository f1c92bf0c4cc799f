const HANDOFF_TOOLS: ReadonlySet<string> = new Set([
  'mcp__session__SubmitPlan',
  'mcp__session__AskUser',
  'mcp__session__source_oauth_trigger',
  'mcp__session__source_google_oauth_trigger',
  'mcp__session__source_slack_oauth_trigger',
  'mcp__session__source_microsoft_oauth_trigger',
  'mcp__session__source_credential_prompt',
]);

/** After these it is the user's turn, so the model must not go on. */
export const isHandoffTool = (toolName = ''): boolean => HANDOFF_TOOLS.has(toolName);
