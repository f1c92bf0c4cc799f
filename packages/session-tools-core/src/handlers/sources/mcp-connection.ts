/*
 * Tests an MCP source and words the outcome as a `ConnectionResult`. A stdio source is handed
 * whole to its validator; any other goes to `testRemote`, which first works out in which form the
 * stored credential is sent. Both describe a working server through `describeServer`, but tool
 * names are listed only for stdio.
 */
import type { McpCheck, SourceServices } from '../../source-services.ts';
import type { ToolSourceConfig } from '../../types.ts';
import { failed, parseFields, passed, usableToken, withoutToken, type ConnectionResult } from './connection.ts';

const NAMED_TOOLS = 5;
const MAX_ERROR_LENGTH = 2_000;

export async function testMcpConnection(context: SourceServices, config: ToolSourceConfig): Promise<ConnectionResult> {
  const { transport, command, url } = config.mcp ?? {};
  if (transport !== 'stdio') {
    const missing = 'No MCP URL or command configured';
    return url ? testRemote(context, config, url) : failed(missing, `✗ ${missing}`);
  }
  if (!command) return failed('No command configured', '✗ No command configured for stdio MCP source');
  const testing = `ℹ Testing stdio MCP: ${command}`;
  const check = await context.validateStdioMcpConnection({ config });
  const error = check.error || 'MCP validation failed';
  if (!check.success) return failed(error, testing, `✗ ${error}`);
  return passed(testing, '✓ MCP server started successfully', ...describeServer(check, toolLines(check)));
}

function toolLines({ toolNames = [] }: McpCheck): string[] {
  // Seven tools give the first five and ", ..." under "Examples"; exactly five are listed in full
  // under "Tools".
  const names = toolNames.slice(0, NAMED_TOOLS).join(', ');
  if (!names) return [];
  return [toolNames.length > NAMED_TOOLS ? `  Examples: ${names}, ...` : `  Tools: ${names}`];
}

/**
 * A count of 0 is still shown, as only undefined means the number is not known.
 */
const describeServer = ({ toolCount, serverName, serverVersion }: McpCheck, tools: string[] = []) => [
  ...(toolCount === undefined ? [] : [`  Tools available: ${toolCount}`]),
  ...tools,
  ...(serverName ? [`  Server: ${serverName} v${serverVersion || 'unknown'}`] : []),
];

const SIGN_IN_ADVICE = {
  oauth: ['  Use source_oauth_trigger to authenticate'],
  bearer: [],
  headers: ['  Use source_credential_prompt to enter credentials'],
  none: ['  Set "authType" in config.json: "oauth" for a sign-in, "bearer" for a token'],
};

async function testRemote(context: SourceServices, config: ToolSourceConfig, url: string) {
  const { authType, headers, headerNames = [] } = config.mcp ?? {};
  // Sessions send a stored token also where the source names no kind of sign-in.
  const usesToken = authType !== 'none';
  const token = usesToken || headerNames.length > 0 ? await usableToken(context, config) : null;
  // A record of fields becomes headers and anything else an access token, so the credential is not
  // sent both ways. Being spread last, these headers override configured ones of the same
  // spelling.
  const secretHeaders = token && headerNames.length > 0 ? parseFields(token) : undefined;
  const accessToken = usesToken && token && !secretHeaders ? token : undefined;
  const check = await context.validateMcpConnection({ url, headers: { ...headers, ...secretHeaders }, accessToken });
  const testing = `ℹ Testing MCP server: ${url}`;
  if (check.success) return passed(testing, '✓ MCP server connected', ...describeServer(check));
  if (check.needsAuth) {
    const advice = SIGN_IN_ADVICE[headerNames.length > 0 ? 'headers' : (authType ?? 'none')];
    // A proxy wants a password of its own, and a server may only speak of one.
    const isRefused = /\bHTTP 40[13]: /.test(check.error ?? '');
    return { ...passed(testing, '⚠ MCP server requires authentication', ...advice), isRefused };
  }
  // Redacted before it is cut: a cut through the middle of the token would leave a piece that the
  // replacement no longer matches.
  const error = withoutToken(check.error || 'MCP connection failed', token).slice(0, MAX_ERROR_LENGTH);
  return failed(error, testing, `✗ ${error}`);
}
