/*
 * Tests one configured source and answers with a report for the model. handleSourceTest checks the
 * schema first, then the connection, then the icon, completeness and sign-in, and each check
 * yields a section of lines that may carry a warning. The outcome of the connection test is
 * written back to the config before the source is activated in the session. Only a source without
 * errors whose connection succeeded is enabled and activated, and activation also waits until the
 * user has signed in. A failed save or activation becomes a line of the report instead of an
 * exception.
 */
import { z } from 'zod';
import { errorResponse, errorText, successResponse, type ToolResult } from '../../response.ts';
import { getSourceConfigPath, sourceExists } from '../../source-helpers.ts';
import type { SessionToolContext, ToolSourceConfig } from '../../types.ts';
import { validateJsonFileHasFields, validateSourceConfigBasic } from '../../validation.ts';
import { sourceSlug } from '../fields.ts';
import { testApiConnection } from './api-connection.ts';
import { awaitsSignIn, checkAuthStatus, checkCompleteness, checkIcon, lacksSignIn, type Section } from './checks.ts';
import { failed, passed, type ConnectionResult } from './connection.ts';
import { testMcpConnection } from './mcp-connection.ts';

/**
 * Two checks that complement each other: one reads the file on disk for the fields it must have,
 * the other judges the values of the loaded config. Both must pass. A slug such as "docs-" is
 * judged as "docs", in a copy, so the config itself keeps its hyphen.
 */
function checkSchema({ workspacePath }: SessionToolContext, config: ToolSourceConfig) {
  const file = validateJsonFileHasFields(getSourceConfigPath(workspacePath, config.slug), ['slug', 'name', 'type']);
  // The slug of a source may end in a hyphen, unlike other slugs.
  const basic = validateSourceConfigBasic({ ...config, slug: config.slug.replace(/-+$/, '') });
  const lines = [
    file.valid ? '✓ Config schema valid' : '✗ Config schema invalid:',
    ...file.errors.map(({ message }) => `  - ${message}`),
    ...basic.errors.map(({ path, message }) => `  - ${path}: ${message}`),
  ];
  return { lines, valid: file.valid && basic.valid };
}

function testLocalConnection({ fs }: SessionToolContext, { local }: ToolSourceConfig): ConnectionResult {
  if (!local?.path) return failed('No local path configured', '✗ No local path configured');
  const { path } = local;
  if (fs.exists(path))
    return passed(`✓ Local path exists: ${path}`, `  Type: ${fs.isDirectory(path) ? 'Directory' : 'File'}`);
  return failed('Path not found', `✗ Local path not found: ${path}`, '  Verify the path exists and is accessible');
}

/** What the test says is saved and shown to the model. */
async function testConnection(context: SessionToolContext, config: ToolSourceConfig): Promise<ConnectionResult> {
  // Both the lines and the error can quote the service's answer, so both go through hideSecrets
  // before they are saved or shown. An undefined error stays undefined, which handleSourceTest
  // relies on to tell that there was none.
  const { lines, error, ...result } = await connect(context, config);
  const hide = (text: string) => context.hideSecrets({ config }, text);
  return { ...result, lines: lines.map(hide), error: error && hide(error) };
}

async function connect(context: SessionToolContext, config: ToolSourceConfig): Promise<ConnectionResult> {
  if (config.type === 'api') return testApiConnection(context, config);
  if (config.type === 'mcp') return testMcpConnection(context, config);
  if (config.type === 'local') return testLocalConnection(context, config);
  return passed('ℹ No connection test available for this source type');
}

/** Reads the file again: the test took its time, and a sign-in or a failed refresh may have changed it. */
function record(context: SessionToolContext, slug: string, { success, error }: ConnectionResult, enable: boolean) {
  const config = context.loadSourceConfig(slug);
  if (!config) return [];
  // An error outweighs success. Without either of them the source counts as untested, not as
  // failed.
  const connectionStatus = error ? 'failed' : success ? 'connected' : 'untested';
  // A server that asks for a sign-in passes the test, but that doesn't make the user signed in.
  const outcome = awaitsSignIn(config) ? {} : ({ connectionStatus, connectionError: error } as const);
  // Without an error, connectionError is set to undefined and so replaces the one from an earlier
  // test. While a sign-in is awaited, the saved status and error stay as they were and only
  // lastTestedAt moves on. The enabled flag is written only to turn a source on.
  try {
    context.saveSourceConfig({ ...config, ...outcome, lastTestedAt: Date.now(), ...(enable && { enabled: true }) });
  } catch (failure) {
    return ['', `⚠ Test results were not saved: ${errorText(failure)}`];
  }
  return ['', '_Config updated with test results._', ...(enable ? ['✓ Source auto-enabled in config'] : [])];
}

async function activate(context: SessionToolContext, slug: string, wasDisabled: boolean): Promise<Section> {
  if (!context.activateSourceInSession) {
    // Only a source that has just been enabled needs this note; for one that was enabled before,
    // nothing is added.
    const note =
      'ℹ Config updated. Restart session to load tools (mid-session activation not available in this backend).';
    return { lines: wasDisabled ? [note] : [] };
  }
  const warn = (what: string) => ({
    lines: [`⚠ Config updated, but session activation ${what}. Restart session to load tools.`],
    hasWarning: true,
  });
  try {
    const activation = await context.activateSourceInSession(slug);
    if (!activation.ok) return warn(`failed: ${activation.reason || 'unknown error'}`);
    // Any other availability means that the tools come with the restart of the current turn.
    if (activation.availability === 'now') return { lines: ['✓ Source is active in this session'] };
    return { lines: ['✓ Source activated — the current turn will auto-restart with tools available'] };
  } catch (error) {
    return warn(`threw: ${errorText(error)}`);
  }
}

const WAITS_FOR_USER = 'ℹ The source joins this session as soon as the user has signed in.';
const SKIPPED =
  'ℹ Skipping activation because connection test did not succeed (status: disconnected). Re-run source_test once the endpoint is reachable.';

function verdict(hasErrors: boolean, hasWarnings: boolean): string {
  if (hasErrors) return '✗ Validation failed with errors';
  return hasWarnings ? '⚠ Validation passed with warnings' : '✓ Validation passed';
}

export const SourceTestSchema = z.object({
  sourceSlug,
  autoEnable: z.boolean().optional().describe('Whether a source that works is enabled and activated; true by default'),
});

export async function handleSourceTest(
  context: SessionToolContext,
  { sourceSlug: slug, autoEnable }: z.output<typeof SourceTestSchema>,
): Promise<ToolResult> {
  if (!sourceExists(context.workspacePath, slug)) return errorResponse(`Source '${slug}' not found in workspace.`);
  const config = context.loadSourceConfig(slug);
  if (!config) return errorResponse(`Failed to load source config for '${slug}'.`);

  const schema = checkSchema(context, config);
  const connection = await testConnection(context, config);
  // The sections appear in the report in the order of these keys. A connection that did not
  // succeed is a warning here; it becomes an error only if the result also carries one.
  const sections: Record<string, Section> = {
    'Schema Validation': schema,
    'Icon Status': checkIcon(context, config),
    'Completeness Check': checkCompleteness(context, config),
    'Connection Test': { lines: connection.lines, hasWarning: !connection.success },
    Authentication: await checkAuthStatus(context, config),
  };
  const hasErrors = !schema.valid || connection.error !== undefined;
  // Leaving autoEnable out counts as true, hence the comparison with false.
  const wantsActivation = autoEnable !== false && !hasErrors;
  const activates = wantsActivation && connection.success === true;
  const wasDisabled = config.enabled === false;
  // The flag is saved before activate runs, whose messages already say that the config was
  // updated. A source that waits for its user is enabled here too, though not yet activated.
  const recorded = record(context, slug, connection, activates && wasDisabled);
  const waitsForUser = lacksSignIn(config) || connection.isRefused;
  // With a valid schema, no error and no success, wantsActivation is true and activates is false,
  // so SKIPPED is shown. With autoEnable false or with errors, no line is added.
  const activation =
    activates && !waitsForUser
      ? await activate(context, slug, wasDisabled)
      : { lines: wantsActivation ? [activates ? WAITS_FOR_USER : SKIPPED] : [] };

  const hasWarnings = [...Object.values(sections), activation].some(({ hasWarning }) => hasWarning);
  const body = Object.entries(sections).map(([title, { lines }]) => [`## ${title}`, ...lines].join('\n'));
  const result = `**Result: ${verdict(hasErrors, hasWarnings)}**`;
  const report = [body.join('\n\n'), ...recorded, ...activation.lines, '', '---', result].join('\n');
  // Overrides the false from successResponse, so that a failed test is flagged as an error but
  // keeps its report without the "[ERROR]" prefix.
  return { ...successResponse(report), isError: hasErrors };
}
