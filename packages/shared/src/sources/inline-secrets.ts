import { SECRET_ENV_NAME, type FolderSourceConfig, type LoadedSource, type SourceGuide } from './types.ts';

/** Of a variable, a header or a parameter in an address. */
export const isSecretName = (name: string): boolean => SECRET_ENV_NAME.test(name) || /^cookie$/i.test(name);

const HIDDEN = '***';
const ADDRESS_PASSWORD = /(?<=:\/\/[^\s/:@]*:)[^\s/]+(?=@)/g;
/** A long run of letters and digits in an address: a key in place of a user's name, or as a part of the path. */
const ADDRESS_KEY = /(?<=\/)(?=[\w=-]*\d)(?=[\w=-]*\w{20})[\w=-]{24,}(?=[/@?#]|$)/g;
/** "--token=x", "API_KEY=x", "?key=x". */
const ASSIGNMENT = /(?<![\w-])([\w-]+)=(?=([^\s&;]+))/g;
/** "Authorization: Bearer x", and a field of JSON. */
const FIELD = /(?<![\w/-])([\w-]+)"?: *"?(?=(?:(?:Bearer|Basic|Token) )?([^\s"/][^\s"]*))/gi;

function secretsInWord(word: string): string[] {
  const named = [...word.matchAll(ASSIGNMENT), ...word.matchAll(FIELD)].filter(([, name]) => isSecretName(name!));
  const inAddress = word.includes('://') ? [...word.matchAll(ADDRESS_PASSWORD), ...word.matchAll(ADDRESS_KEY)] : [];
  return [...named.map(([, , value]) => value!), ...inAddress.map(([value]) => value)];
}

/** For each word of a command line, or each address, the secrets in it. */
export function secretsInWords(words: readonly string[]): string[][] {
  return words.map((word, index) => {
    const before = words[index - 1] ?? '';
    const followsSecretOption = /^--?[\w-]+$/.test(before) && isSecretName(before) && !word.startsWith('-');
    return followsSecretOption && word ? [word] : secretsInWord(word);
  });
}

const masked = (words: readonly string[]): string[] =>
  secretsInWords(words).map((secrets, index) =>
    secrets
      .toSorted((a, b) => b.length - a.length)
      .reduce((word, secret) => word.replaceAll(secret, HIDDEN), words[index]!),
  );

export const maskedWord = (word: string): string => masked([word])[0]!;

const blanked = (values: Record<string, string>) =>
  Object.fromEntries(
    Object.entries(values).map(([name, value]) => [name, isSecretName(name) ? '' : maskedWord(value)]),
  );

/** People and agents write keys straight into `config.json`. Windows get their names only. */
export function withoutInlineSecrets(config: FolderSourceConfig): FolderSourceConfig {
  const shown = structuredClone(config);
  const { mcp, api } = shown;
  if (mcp?.env) mcp.env = blanked(mcp.env);
  if (mcp?.headers) mcp.headers = blanked(mcp.headers);
  if (mcp?.args) mcp.args = masked(mcp.args);
  if (mcp?.url) mcp.url = maskedWord(mcp.url);
  if (api?.baseUrl) api.baseUrl = maskedWord(api.baseUrl);
  if (api?.defaultHeaders) api.defaultHeaders = blanked(api.defaultHeaders);
  return shown;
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
