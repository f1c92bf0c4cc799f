import { isRecord } from '../utils/is-record.ts';
import { SECRET_ENV_NAME, type FolderSourceConfig, type LoadedSource, type SourceGuide } from './types.ts';

/** Short names that would also be found inside harmless ones. */
const SHORT_SECRET_NAME = /(?:^|[_-])(?:cookie|pass|passphrase|pwd|pat|jwt|bearer|sig|signature)$/i;

/** Of a variable, a header or a parameter in an address. */
export const isSecretName = (name: string): boolean => SECRET_ENV_NAME.test(name) || SHORT_SECRET_NAME.test(name);

const HIDDEN = '***';
const ADDRESS_PASSWORD = /(?<=:\/\/[^\s/:@]*:)[^\s/]+(?=@)/g;
/**
 * A key in place of a user's name, or as a part of the path: a long run of letters and digits, an id that nobody
 * guesses, or a bot's number with its token.
 */
const ADDRESS_KEY =
  /(?<=\/)(?:(?=[\w=-]*(?:\d|\w{24}))(?=[\w=-]*\w{20})[\w=-]{24,}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}|bot\d+:[\w-]{20,})(?=[/@?#]|$)/gi;
/** An argument of its own that is nothing but such a run. */
const BARE_KEY = /^(?!-)(?=.*\d)(?=.*\w{20})[\w-]{24,}={0,2}$/;
/** As providers mark their keys, whatever option or parameter such a key follows. */
const MARKED_KEY =
  /(?<![\w-])(?:[sr]k[-_]|gh[pousr]_|github_pat_|glpat-|xox[a-z]-|xapp-|AIza|hf_|ntn_|npm_)(?=[\w-]*\d)[\w-]{16,}/g;
const COOKIE = /(?<=\bcookie:[^"']{0,999}=)[^\s;"']{8,}/gi;
/** "--token=x", "API_KEY=x", "?key=x". */
const ASSIGNMENT = /(?<![\w-])([\w-]+)=(?=([^\s&;]+))/g;
/** As a word of its own, in which any sign belongs to the value. */
const WHOLE_ASSIGNMENT = /^(-[\w-]+|[A-Z\d_]+)=(\S+)$/;
/** Within a whole command: "serve --token x". */
const OPTION = /(?<![\w-])(--?[\w-]+) +["']?([^\s"'-][^\s"']*)/g;
/** "Authorization: Bearer x", and a field of JSON. */
const FIELD = /(?<![\w/-])([\w-]+)"?: *"?(?=(?:(?:Bearer|Basic|Token) )?([^\s"/][^\s"]*))/gi;

function secretsInWord(word: string): string[] {
  const [, name = '', value = ''] = WHOLE_ASSIGNMENT.exec(word) ?? [];
  if (isSecretName(name)) return [value];
  const all = (patterns: RegExp[]) => patterns.flatMap((pattern) => [...word.matchAll(pattern)]);
  const named = all([ASSIGNMENT, OPTION, FIELD]).filter((match) => isSecretName(match[1]!));
  const bare = all([MARKED_KEY, COOKIE, ...(word.includes('://') ? [ADDRESS_PASSWORD, ADDRESS_KEY] : [])]);
  return [...named.map((match) => match[2]!), ...bare.map(([key]) => key)];
}

/** For each word of a command line, or each address, the secrets in it. */
export function secretsInWords(words: readonly string[]): string[][] {
  return words.map((word, index) => {
    const before = words[index - 1] ?? '';
    const option = !word.startsWith('-') && /^--?[\w-]+$/.test(before) ? before : undefined;
    if (option && word && isSecretName(option)) return [word];
    // "-u ada:secret"
    const password = option && /^-(?:u|-user)$/.test(option) && /^[^:/]+:(.+)$/.exec(word)?.[1];
    if (password) return [password];
    const isBareKey = words.length > 1 && !option && BARE_KEY.test(word);
    return isBareKey ? [word] : secretsInWord(word);
  });
}

const masked = (words: readonly string[]): string[] =>
  secretsInWords(words).map((secrets, index) =>
    secrets
      .toSorted((a, b) => b.length - a.length)
      .reduce((word, secret) => word.replaceAll(secret, HIDDEN), words[index]!),
  );

export const maskedWord = (word: string): string => masked([word])[0]!;

/** Settings whose own names sound like those of secrets. */
const OPEN_FIELDS: ReadonlySet<string> = new Set([
  'authType',
  'authScheme',
  'authorizationUrl',
  'tokenUrl',
  'tokenField',
  'googleOAuthClientId',
]);

/** Every text in a value without the keys in it. Where a name tells that its text is one, only the name stays. */
export function withoutSecrets(value: unknown): unknown {
  if (typeof value === 'string') return maskedWord(value);
  if (Array.isArray(value)) {
    return value.every((part) => typeof part === 'string') ? masked(value) : value.map(withoutSecrets);
  }
  if (!isRecord(value)) return value;
  const shown = ([name, part]: [string, unknown]) =>
    typeof part === 'string' && isSecretName(name) && !OPEN_FIELDS.has(name) ? '' : withoutSecrets(part);
  return Object.fromEntries(Object.entries(value).map((field) => [field[0], shown(field)]));
}

/** People and agents write keys straight into `config.json`. Windows and bundles get their names only. */
export function withoutInlineSecrets<Config extends Pick<FolderSourceConfig, 'mcp' | 'api' | 'browser'>>(
  config: Config,
): Config {
  const { mcp, api, browser } = config;
  return {
    ...config,
    ...(mcp && { mcp: withoutSecrets(mcp) }),
    ...(api && { api: withoutSecrets(api) }),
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
