import { isRecord } from '../utils/is-record.ts';
import { type ClosedPart, closedInValue, closedParts } from './closed-parts.ts';
import { isLauncher, isSecretName } from './open-words.ts';
import type { FolderSourceConfig, LoadedSource, SourceGuide } from './types.ts';

export const HIDDEN = '***';

export const withoutParts = (text: string, parts: readonly ClosedPart[]): string =>
  parts
    .toSorted((a, b) => b.text.length - a.text.length)
    .reduce((shown, part) => shown.replaceAll(part.text, HIDDEN), text);

export const maskedWord = (word: string): string => withoutParts(word, closedParts([word])[0]!);

/** Of `config.json`: what a value is, whatever it looks like. */
const OPEN_FIELDS: ReadonlySet<string> = new Set([
  'transport',
  'authType',
  'authScheme',
  'clientId',
  'headerName',
  'headerNames',
  'queryParam',
  'scopes',
  'audience',
  'method',
  'tokenField',
  'expiresInField',
  'googleService',
  'googleScopes',
  'googleOAuthClientId',
  'slackService',
  'slackUserScopes',
  'microsoftService',
  'microsoftScopes',
]);

function openValue(value: unknown, name: string): unknown {
  if (OPEN_FIELDS.has(name)) return value;
  if (Array.isArray(value)) return value.map((part) => openValue(part, name));
  if (isRecord(value)) return openFields(value);
  if (typeof value !== 'string') return value;
  if (name === 'command') return maskedWord(value);
  const parts = closedInValue(name, value);
  // Where a name tells that its text is a key, only the name stays.
  return parts.some((part) => part.text === value) && isSecretName(name) ? '' : withoutParts(value, parts);
}

const openFields = <Fields extends object>(fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, openValue(value, name)])) as Fields;

function openMcp({ args, ...mcp }: NonNullable<FolderSourceConfig['mcp']>): FolderSourceConfig['mcp'] {
  if (!args) return openFields(mcp);
  const isProgram = mcp.command !== undefined && !isLauncher(mcp.command);
  const parts = closedParts(args, isProgram);
  return { ...openFields(mcp), args: args.map((word, index) => withoutParts(word, parts[index]!)) };
}

/**
 * People and agents write keys straight into `config.json`. Windows and bundles get what is known to be none: see
 * `closed-parts.ts`.
 */
export function withoutInlineSecrets<Config extends Pick<FolderSourceConfig, 'mcp' | 'api' | 'browser'>>(
  config: Config,
): Config {
  const { mcp, api, browser } = config;
  return {
    ...config,
    ...(mcp && { mcp: openMcp(mcp) }),
    ...(api && { api: openFields(api) }),
    ...(browser?.startUrl && { browser: { ...browser, startUrl: maskedWord(browser.startUrl) } }),
  };
}

/** Every change of a source sends them all. */
const LONGEST_GUIDE = 100_000;

const guideForWindows = ({ raw }: SourceGuide): SourceGuide => ({
  raw: raw.length > LONGEST_GUIDE ? `${raw.slice(0, LONGEST_GUIDE).toWellFormed()}…` : raw,
});

/** Of the guide they show the text, which its sections would only repeat. */
export const sourcesForWindows = (sources: readonly LoadedSource[]): LoadedSource[] =>
  sources.map((source) => ({
    ...source,
    config: withoutInlineSecrets(source.config),
    guide: source.guide && guideForWindows(source.guide),
  }));
