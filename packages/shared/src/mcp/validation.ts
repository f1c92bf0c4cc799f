/*
 * Tests whether a remote or a local MCP server can be reached and whether its tools use property
 * names that model providers accept. Both tests pass the listed tools to judgeTools and turn a
 * failure into a result with a type and a text. The local one also limits how long the start may
 * take, and replaces the secrets of its settings before an error is put into words.
 */
import { ErrorCode, McpError, type Tool } from '@modelcontextprotocol/sdk/types.js';
import { mergeHeaders } from '../sources/api/request.ts';
import { SIGN_IN_REFUSED } from '../sources/types.ts';
import { listAllTools, VeltoMcpClient } from './client.ts';
import { createConnectWatchdog, startLimits } from './connect-watchdog.ts';
import { LocalServerTransport, type StdioConfig } from './local-server-transport.ts';
import { ANTHROPIC_PROPERTY_NAME_PATTERN, findInvalidProperties } from './property-names.ts';
import { hideSecrets, secretsOf } from './quoted-secrets.ts';
import { createSdkClient } from './sdk-client.ts';
import { describeStdioFailure, type StdioAttempt } from './stdio-failure.ts';
import { normalizeMcpUrl } from './url.ts';
import type { McpValidationResult } from './validation-result.ts';
import { messageOf } from '../utils/message-of.ts';

export type { McpValidationResult };

interface McpValidationInput {
  mcpUrl: string;
  mcpHeaders?: Record<string, string>;
  mcpAccessToken?: string;
}

/**
 * A single rejected name fails the whole server, yet the tools are still returned with the
 * findings.
 */
function judgeTools(listed: Tool[]): McpValidationResult {
  const tools = listed.map(({ name }) => name);
  const invalidProperties = listed.flatMap(({ name, inputSchema }) =>
    findInvalidProperties(inputSchema).map(({ path, key }) => ({
      toolName: name,
      propertyPath: path,
      propertyKey: key,
    })),
  );
  if (invalidProperties.length === 0) return { success: true, tools };
  // Each tool is named once: three bad names in one tool read as "3 invalid property name(s) in 1
  // tool(s)".
  const names = [...new Set(invalidProperties.map(({ toolName }) => toolName))];
  const finding = `${invalidProperties.length} invalid property name(s) in ${names.length} tool(s): ${names.join(', ')}`;
  const error = `Server has ${finding}. Property names must match ${ANTHROPIC_PROPERTY_NAME_PATTERN.source}`;
  return { success: false, errorType: 'invalid-schema', error, invalidProperties, tools };
}

export function classifyConnectionError(error: unknown): McpValidationResult {
  const message = messageOf(error);
  // The word boundaries keep a longer number such as 4013 from counting as a refusal.
  const needsAuth = /\b40[13]\b|unauthorized|forbidden|authentication/i.test(message);
  return { success: false, error: message || 'Validation failed', errorType: needsAuth ? 'needs-auth' : 'failed' };
}

/** Tests a remote server. Never throws. */
export async function validateMcpConnection(input: McpValidationInput): Promise<McpValidationResult> {
  const { mcpUrl, mcpHeaders, mcpAccessToken } = input;
  const headers = mergeHeaders(mcpHeaders, mcpAccessToken ? { Authorization: `Bearer ${mcpAccessToken}` } : undefined);
  const client = new VeltoMcpClient({ transport: 'http', url: normalizeMcpUrl(mcpUrl), headers });
  try {
    // The server's info comes along even when names were rejected; the local test adds it only on
    // success.
    return { ...judgeTools(await client.listTools()), serverInfo: client.getServerInfo() };
  } catch (error) {
    return classifyConnectionError(error);
  } finally {
    // A rejection inside `finally` would replace the result already chosen, so it is swallowed.
    await client.close().catch(() => {});
  }
}

/** Starts a local server, tests it and ends it. Never throws. */
export async function validateStdioMcpConnection(
  input: StdioConfig & { timeout?: number },
): Promise<McpValidationResult> {
  const { command, args = [] } = input;
  const { wholeMs, ...limits } = startLimits(input);
  // Updated as the test proceeds, so that the catch block knows which phase failed and which limit
  // applied.
  const attempt: Omit<StdioAttempt, 'stderr'> = { command, phase: 'connect', ...limits };
  const transport = new LocalServerTransport(input);
  const client = createSdkClient('velto-agent-validator');
  const watchdog = createConnectWatchdog(limits.idleMs, limits.ceilingMs);
  // Set before connecting, since connecting starts the process and its first output should already
  // reach the watchdog.
  transport.onstderr = watchdog.kick;
  const startedAt = Date.now();
  try {
    // The watchdog covers connecting only: it is stopped on success and failure alike, before the
    // tools are listed.
    await Promise.race([client.connect(transport, { timeout: wholeMs }), watchdog.promise]).finally(watchdog.stop);
    attempt.phase = 'list-tools';
    // Listing gets what is left of the whole time, but no less than its own limit. With 60 s in
    // all, a limit of 10 s and 55 s spent, 5 s would remain, so 10 s apply.
    attempt.listMs = Math.max(limits.listMs, wholeMs - (Date.now() - startedAt));
    const result = judgeTools(await listAllTools(client, attempt.listMs));
    // Here the name and version are the command and its arguments, not what the server says of
    // itself.
    return result.success ? { ...result, serverInfo: { name: command, version: args.join(' ') } } : result;
  } catch (error) {
    // describeStdioFailure recognises a timeout by the word "Timeout", so the library's timeout
    // error is reduced to that word.
    const isTimeout = error instanceof McpError && error.code === ErrorCode.RequestTimeout;
    const message = isTimeout ? 'Timeout' : messageOf(error);
    const secrets = secretsOf(input);
    // Secrets are replaced before describeStdioFailure shortens stderr to its last 500 characters,
    // as one cut in half there would no longer match.
    const reason = describeStdioFailure(
      hideSecrets(message, secrets),
      hideSecrets({ ...attempt, stderr: transport.stderr }, secrets),
    );
    return { success: false, errorType: 'failed', error: reason };
  } finally {
    await client.close().catch(() => {});
    await transport.close().catch(() => {});
  }
}

/**
 * Used only for results that bring no error text of their own.
 */
const ERROR_TEXTS = {
  failed: 'Server unreachable - check the URL and your network.',
  'needs-auth': SIGN_IN_REFUSED.words,
  pending: 'Connection is still pending - try again.',
  'invalid-schema': 'Server has tools with invalid property names.',
  unknown: 'Connection failed - check source configuration.',
};

/**
 * The result's own text goes first, and a missing type counts as `unknown`. A failed stdio source
 * gets a separate sentence, since advice about a URL doesn't apply to it.
 */
export function getValidationErrorMessage(result: McpValidationResult, context?: { transport?: string }): string {
  const { error, errorType = 'unknown' } = result;
  if (error) return error;
  if (errorType === 'failed' && context?.transport === 'stdio') return 'Server process not running or failed to start.';
  return ERROR_TEXTS[errorType];
}
