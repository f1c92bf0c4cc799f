import type { Api, ProviderHeaders } from '@earendil-works/pi-ai';

const KEY_HEADERS = new Set(['x-api-key', 'api-key']);

/** The vendors' clients read the variable as "Name: value" lines. */
const headerNames = (variable = '') =>
  variable.split('\n').flatMap((line) => /^([^:]+):/.exec(line)?.[1]?.trim() || []);

/**
 * The vendors' clients add headers from the environment to every request, whatever its server. In this process the
 * variables can't be taken away, so these headers undo theirs; where one of theirs replaces the key, the key is put
 * back.
 */
export function undoShellHeaders(api: Api, apiKey: string, env = process.env): ProviderHeaders {
  const isAnthropic = api === 'anthropic-messages';
  if (!isAnthropic && !api.includes('openai')) return {};
  const names = isAnthropic ? headerNames(env.ANTHROPIC_CUSTOM_HEADERS) : headerNames(env.OPENAI_CUSTOM_HEADERS);
  if (!isAnthropic) names.push('OpenAI-Organization', 'OpenAI-Project');
  const ownValue = (name: string) => {
    if (name === 'authorization') return `Bearer ${apiKey}`;
    return KEY_HEADERS.has(name) ? apiKey : null;
  };
  return Object.fromEntries(names.map((name) => [name, ownValue(name.toLowerCase())]));
}
