/*
 * Examines how completely a source is set up: icon, guide, tagline and sign-in. Each check yields
 * a `Section`, built from `fine` and `warning`, with lines to show and a flag for shortcomings.
 * The sign-in part rests on `signInAdvice`, whose answer decides whether a source needs signing in
 * at all; the two predicates use it directly, and `checkAuthStatus` goes on to ask the credential
 * manager.
 */
import { join } from 'node:path';
import { getSourceGuidePath, getSourcePath } from '../../source-helpers.ts';
import type { SessionToolContext, ToolSourceConfig } from '../../types.ts';

export interface Section {
  lines: string[];
  hasWarning?: boolean;
}

const fine = (...lines: string[]): Section => ({ lines });
const warning = (...lines: string[]): Section => ({ lines, hasWarning: true });

/**
 * The first test takes a single code point, the second short sequences. A family of three people
 * joined by two zero-width joiners has 2+1+2+1+2 = 8 UTF-16 units and just fits.
 */
const isEmoji = (text: string) =>
  /^\p{Emoji}$/u.test(text) || (text.length <= 8 && /[\u{1F300}-\u{1FAD6}]/u.test(text));

export function checkIcon(context: SessionToolContext, { slug, icon, type, api }: ToolSourceConfig): Section {
  const folder = getSourcePath(context.workspacePath, slug);
  // A local file wins over the configured icon, and png over svg over jpg.
  const file = ['png', 'svg', 'jpg'].find((extension) => context.fs.exists(join(folder, `icon.${extension}`)));
  if (file) return fine(`✓ Icon file exists (${file.toUpperCase()})`);
  if (icon && isEmoji(icon)) return fine(`✓ Emoji icon configured: ${icon}`);
  // `URL.parse` gives null for a missing or malformed address where the constructor would throw,
  // so the hint about the host simply drops out.
  const host = type === 'api' && URL.parse(api?.baseUrl ?? '')?.hostname;
  return warning(
    ...(icon && context.isIconUrl(icon) ? [`ℹ Icon URL configured but download not available: ${icon}`] : []),
    '⚠ No icon configured',
    '  Options:',
    '  - Add icon.png or icon.svg to source folder',
    '  - Set "icon" field to a URL or emoji in config.json',
    ...(host ? [`  - Icon may be auto-fetched from ${host}`] : []),
  );
}

/**
 * 1023 stays "1023 bytes", 1536 becomes "1.5 KB" and 1048576 "1.0 MB".
 */
function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} bytes`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

function checkGuide({ fs, workspacePath }: SessionToolContext, slug: string): Section {
  const path = getSourceGuidePath(workspacePath, slug);
  if (!fs.exists(path)) {
    return warning('⚠ No guide.md file', '  Recommended: Add guide.md with usage instructions for the agent');
  }
  try {
    // Splitting leaves empty strings at leading or trailing whitespace; without the filter an
    // empty guide would count as one word.
    const words = fs.readFile(path).split(/\s+/).filter(Boolean).length;
    const advice = words < 50 ? ['  ℹ Guide is short - consider adding more context'] : [];
    return fine(`✓ guide.md exists (${words} words, ${formatSize(fs.stat(path).size)})`, ...advice);
  } catch {
    // The guide is known to exist by now, so a failed read or stat costs only the figures.
    return fine('✓ guide.md exists');
  }
}

function checkTagline({ tagline, description }: ToolSourceConfig): Section {
  if (tagline) {
    // Length earns advice, not a warning: 100 characters pass silently, 101 add the line.
    const advice = tagline.length > 100 ? ['  ℹ Tagline is long - consider shortening to < 100 chars'] : [];
    return fine(`✓ Tagline: "${tagline}"`, ...advice);
  }
  if (!description) return warning('⚠ No tagline configured', '  Add "tagline": "Brief description" to config.json');
  return warning(
    '⚠ Found "description" field instead of "tagline"',
    '  Rename "description" to "tagline" in config.json',
  );
}

export function checkCompleteness(context: SessionToolContext, config: ToolSourceConfig): Section {
  const parts = [checkGuide(context, config.slug), checkTagline(config)];
  if (config.name) parts.push(fine(`✓ Name: "${config.name}"`));
  // One warning marks the whole section. A missing name adds neither a line nor a warning.
  return { lines: parts.flatMap(({ lines }) => lines), hasWarning: parts.some(({ hasWarning }) => hasWarning) };
}

function signInAdvice({ type, provider = '', mcp, api }: ToolSourceConfig): string | undefined {
  const authType = type === 'mcp' ? mcp?.authType : type === 'api' ? api?.authType : undefined;
  // Tested before `authType`, so an API source of these providers needs a sign-in even if its
  // config names no auth type.
  if (type === 'api' && ['google', 'slack', 'microsoft'].includes(provider)) {
    return `source_${provider}_oauth_trigger to authenticate`;
  }
  if (authType === 'oauth') return 'source_oauth_trigger to authenticate';
  return authType && authType !== 'none' ? 'source_credential_prompt to enter credentials' : undefined;
}

/**
 * A source for which there is no sign-in advice lacks nothing, even when it is not marked
 * authenticated.
 */
export const lacksSignIn = (config: ToolSourceConfig): boolean =>
  !config.isAuthenticated && signInAdvice(config) !== undefined;

/** The source was signed out, or its token was refused, and nobody has signed in since. */
export const awaitsSignIn = (config: ToolSourceConfig): boolean =>
  config.connectionStatus === 'needs_auth' && lacksSignIn(config);

export async function checkAuthStatus(
  { credentialManager }: SessionToolContext,
  config: ToolSourceConfig,
): Promise<Section> {
  const advice = signInAdvice(config);
  if (!advice) return fine('ℹ Source does not require authentication');
  if (!config.isAuthenticated) return warning('⚠ Source not authenticated', `  Use ${advice}`);
  try {
    // Refreshing is tried only when no token comes back, and the order decides which wording is
    // shown.
    if (await credentialManager.getToken({ config })) return fine('✓ Source is authenticated (token valid)');
    if (await credentialManager.refresh({ config })) return fine('✓ Source is authenticated (token refreshed)');
  } catch {
    // A throw leaves the state of the token open, so the source's own flag is believed and the
    // line claims nothing about the token.
    return fine('✓ Source is authenticated');
  }
  return warning(
    '⚠ Source marked authenticated but token missing or refresh failed',
    '  Re-authenticate to refresh credentials',
  );
}
