/*
 * Reads the models of an account page by page from the Anthropic API and turns them into the
 * application's model definitions. The raw entries of every page are gathered first and then
 * filtered and converted together, so a model that two pages repeat is still listed once. What the
 * application already knows of a model goes before what the API says of it. A page that fails
 * makes the whole fetch fail, with no partial list.
 */
import {
  DEFAULT_MODEL,
  FALLBACK_CONTEXT_WINDOW,
  getModelById,
  normalizeDeprecatedModelId,
  type ModelDefinition,
} from '../../../config/models.ts';
import { limitResponse, LONGEST_RECORD } from '../../../utils/network/response-text.ts';
import { secretFetch } from '../../../utils/network/secret-fetch.ts';
import type { FetchModelsArgs, ModelFetchResult } from './types.ts';

export const DEFAULT_BASE_URL = 'https://api.anthropic.com';
/** Without this header the API refuses the token of a sign-in. */
const SIGN_IN_BETA = 'oauth-2025-04-20';
const OUTDATED = ['claude-2', 'claude-instant', 'claude-1'];

interface ModelEntry {
  id: string;
  display_name?: string;
  max_input_tokens?: number | null;
}

interface ModelPage {
  data?: ModelEntry[];
  has_more?: boolean;
  last_id?: string;
}

/** "claude-3-5-sonnet-20241022" is shown as "Sonnet". */
function deriveShortName(id: string): string {
  const stripped = id
    .replace('claude-', '')
    .replace(/-\d{8}$/, '')
    .replace(/-latest$/, '');
  const variant = stripped
    .replace(/^[\d.-]+/, '')
    .replace(/-[\d.]+$/, '')
    .replace(/^-/, '');
  // An id with nothing but a number, such as "claude-3", leaves no variant, and the stripped "3"
  // is shown.
  return variant ? variant.charAt(0).toUpperCase() + variant.slice(1) : stripped;
}

function toModelDefinition({ id, display_name, max_input_tokens }: ModelEntry): ModelDefinition {
  // A model that the application doesn't know still gets a full definition: its name falls back to
  // the API's and then to the id, its window to the API's figure and then to the fallback, which
  // also covers a null.
  const known = getModelById(id);
  return {
    id,
    name: known?.name ?? display_name ?? id,
    shortName: known?.shortName ?? deriveShortName(id),
    description: known?.description ?? '',
    descriptionKey: known?.descriptionKey,
    provider: 'anthropic',
    contextWindow: known?.contextWindow ?? max_input_tokens ?? FALLBACK_CONTEXT_WINDOW,
    supportsThinking: known?.supportsThinking,
    supportsImages: known?.supportsImages,
  };
}

function selectAnthropicModels(entries: ModelEntry[]): ModelDefinition[] {
  // An id that normalizing would change has a successor, so only ids that it leaves alone are
  // offered.
  const current = entries.filter(
    ({ id }) =>
      id.startsWith('claude-') &&
      !OUTDATED.some((prefix) => id.startsWith(prefix)) &&
      normalizeDeprecatedModelId(id) === id,
  );
  const seen = new Set<string>();
  // Adding returns the set, which is truthy, so the first entry of an id passes and is remembered
  // in one step. The order of the API is kept.
  return current.filter(({ id }) => !seen.has(id) && seen.add(id)).map(toModelDefinition);
}

export async function fetchAnthropicModels(args: FetchModelsArgs): Promise<ModelFetchResult> {
  const { connection, credentials, timeoutMs } = args;
  const { apiKey, oauthAccessToken } = credentials;
  if (!apiKey && !oauthAccessToken) throw new Error('Anthropic credentials required to fetch models');
  // With both credentials present the key wins, and the token isn't sent.
  const headers = {
    'anthropic-version': '2023-06-01',
    ...(apiKey
      ? { 'x-api-key': apiKey }
      : { authorization: `Bearer ${oauthAccessToken}`, 'anthropic-beta': SIGN_IN_BETA }),
  };
  const base = (connection.baseUrl || DEFAULT_BASE_URL).replace(/\/$/, '');
  // One signal serves all pages, so the limit holds for the whole listing and not for each
  // request.
  const signal = AbortSignal.timeout(timeoutMs);
  const entries: ModelEntry[] = [];
  // The first request names no starting point; each later one continues after the last id of the
  // page before.
  for (let after: string | undefined, more = true; more;) {
    const query = new URLSearchParams({ limit: '100', ...(after ? { after_id: after } : {}) });
    const response = await secretFetch(`${base}/v1/models?${query}`, { headers, signal });
    if (!response.ok) throw new Error(`Anthropic /v1/models failed: ${response.status} ${response.statusText}`);
    const page = (await limitResponse(response, LONGEST_RECORD).json()) as ModelPage;
    entries.push(...(page.data ?? []));
    // A server that names the same last entry again would otherwise be asked forever.
    more = Boolean(page.has_more && page.last_id && page.last_id !== after);
    after = page.last_id;
  }
  if (!entries.length) throw new Error('No models returned from Anthropic API');
  const models = selectAnthropicModels(entries);
  // When the filter leaves no model, the list is empty and the default is undefined, without an
  // error.
  const serverDefault = models.find(({ id }) => id === DEFAULT_MODEL)?.id ?? models[0]?.id;
  return { models, serverDefault };
}
