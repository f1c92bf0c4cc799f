/*
 * Finds the models that a GitHub Copilot account may use. The GitHub token is exchanged for a
 * Copilot token, which also names the host to ask; the answer is brought into one shape, filtered
 * by policy and turned into model definitions. If the request fails and the caller has no stored
 * models, or the answer holds nothing usable and nothing disabled, the library's list takes its
 * place. Models that are all switched off by policy lead to an error that names some of them.
 */
import { refreshCopilotCredentials } from '../../../auth/pi-oauth.ts';
import { getPiModelsForAuthProvider } from '../../../config/models/models-pi.ts';
import {
  FALLBACK_CONTEXT_WINDOW,
  isDeprecatedClaudeOpus46Model,
  type ModelDefinition,
} from '../../../config/models.ts';
import { createLogger } from '../../../utils/debug.ts';
import { messageOf } from '../../../utils/message-of.ts';
import { limitResponse, LONGEST_RECORD } from '../../../utils/network/response-text.ts';

const COPILOT_SETTINGS_PAGE = 'https://github.com/settings/copilot';
/**
 * Compared with the start of the id, so "gpt-4" also shuts out "gpt-4o".
 */
const EXCLUDED_MODEL_PREFIXES = ['gpt-4', 'gpt-3.5'];

/** The API answers only clients that it knows. */
const COPILOT_HEADERS = {
  'User-Agent': 'GitHubCopilotChat/0.35.0',
  'Editor-Version': 'vscode/1.107.0',
  'Editor-Plugin-Version': 'copilot-chat/0.35.0',
  'Copilot-Integration-Id': 'vscode-chat',
};

const log = createLogger('copilot-models');

interface CopilotModel {
  id: string;
  name: string;
  supportedReasoningEfforts?: string[];
  /**
   * A model without a state counts neither as enabled nor as disabled: it isn't offered, and the
   * error about disabled models doesn't name it.
   */
  policy?: { state?: string };
  contextWindow?: number;
  /**
   * Only an explicit false hides the model; a missing flag doesn't.
   */
  pickable?: boolean;
}

interface ApiModel {
  id: string;
  name?: string;
  /**
   * Either spelling is read, and this one wins when both are there.
   */
  supportedReasoningEfforts?: string[];
  supported_reasoning_efforts?: string[];
  policy?: { state?: string };
  capabilities?: { limits?: { max_context_window_tokens?: number } };
  model_picker_enabled?: boolean;
}

const toCopilotModel = (entry: ApiModel): CopilotModel => ({
  id: entry.id,
  name: entry.name ?? entry.id,
  supportedReasoningEfforts: entry.supportedReasoningEfforts ?? entry.supported_reasoning_efforts,
  policy: entry.policy,
  contextWindow: entry.capabilities?.limits?.max_context_window_tokens,
  pickable: entry.model_picker_enabled,
});

const isExcluded = ({ id }: CopilotModel) => EXCLUDED_MODEL_PREFIXES.some((prefix) => id.startsWith(prefix));

/** What the account may use. */
export const filterEnabledModels = (models: CopilotModel[]): CopilotModel[] =>
  models.filter(
    (model) =>
      model.policy?.state === 'enabled' &&
      model.pickable !== false &&
      !isExcluded(model) &&
      !isDeprecatedClaudeOpus46Model(model.id),
  );

/** What the account's policy keeps switched off. */
export const policyDisabledModels = (models: CopilotModel[]): CopilotModel[] =>
  models.filter((model) => model.policy?.state && model.policy.state !== 'enabled' && !isExcluded(model));

/**
 * A window of 0 is replaced by the fallback just as a missing one is. One named reasoning effort
 * is enough for a model to count as thinking.
 */
export const toModelDefinitions = (models: CopilotModel[]): ModelDefinition[] =>
  models.map(({ id, name, contextWindow, supportedReasoningEfforts }) => ({
    id,
    name,
    shortName: name,
    description: '',
    provider: 'pi',
    contextWindow: contextWindow || FALLBACK_CONTEXT_WINDOW,
    supportsThinking: Boolean(supportedReasoningEfforts?.length),
  }));

/** The token names the host that serves this account. */
export function getBaseUrlFromToken(token: string): string | null {
  // The name must stand at the start or after a semicolon, so a longer name that merely ends in
  // "proxy-ep" doesn't match. A leading "proxy." of the host becomes "api."; other hosts stay as
  // they are.
  const host = /(?:^|;)proxy-ep=([^;]+)/.exec(token)?.[1];
  return host ? `https://${host.replace(/^proxy\./, 'api.')}` : null;
}

/**
 * The time limit covers the request for the models but not the token exchange before it, whose
 * errors also pass on unchanged.
 */
export async function listModelsViaHttp(githubToken: string, timeoutMs: number): Promise<CopilotModel[]> {
  const { access } = await refreshCopilotCredentials(githubToken);
  const baseUrl = getBaseUrlFromToken(access);
  if (!baseUrl) throw new Error('Could not extract API base URL from Copilot token (missing proxy-ep)');
  log.warn(`[listModelsViaHttp] token exchange OK, baseUrl=${baseUrl}`);
  try {
    const answer = await fetch(`${baseUrl}/models`, {
      headers: { Authorization: `Bearer ${access}`, ...COPILOT_HEADERS },
      signal: AbortSignal.timeout(timeoutMs),
    });
    const response = limitResponse(answer, LONGEST_RECORD);
    if (!response.ok) {
      // The text is only a detail of the error, so failing to read it must not hide the status.
      const text = await response.text().catch(() => '');
      throw new Error(`Copilot API ${response.status}: ${text.slice(0, 300)}`);
    }
    const { models, data } = (await response.json()) as { models?: ApiModel[]; data?: ApiModel[] };
    // The list may come under either name; an answer with neither counts as empty.
    const entries = models ?? data ?? [];
    log.warn(`[listModelsViaHttp] GET /models returned ${entries.length} models`);
    return entries.map(toCopilotModel);
  } catch (error) {
    // This is the name of the error that an expired AbortSignal.timeout raises; other errors go on
    // as they are.
    if (error instanceof Error && error.name === 'TimeoutError') throw new Error('Copilot models API timed out');
    throw error;
  }
}

/**
 * Writes one group for each policy state, such as "enabled=2(a,b); no-policy=1(c)". The enabled
 * count before the groups can be lower than that of the group, since the filter also drops hidden,
 * excluded and deprecated models.
 */
export function logModelBreakdown(tag: string, models: CopilotModel[]): void {
  const groups = Map.groupBy(models, (model) => model.policy?.state ?? 'no-policy');
  const states = [...groups].map(([state, members]) => {
    const ids = members.map((model) => model.id).join(',');
    return `${state}=${members.length}(${ids})`;
  });
  const enabled = filterEnabledModels(models).length;
  log.warn(`[fetchCopilotModels] ${tag}: total=${models.length} enabled=${enabled} | ${states.join('; ')}`);
}

function describeNotEnabled(disabled: CopilotModel[]): string {
  const ids = disabled.slice(0, 4).map((model) => model.id);
  const names = `${ids.join(', ')}${disabled.length > 4 ? ', …' : ''}`;
  return (
    `No GitHub Copilot model is available to this account. ${disabled.length} exist but are not enabled for it ` +
    `(${names}) — they may need switching on, or a plan that includes them. See ${COPILOT_SETTINGS_PAGE}`
  );
}

/** The account's own list; the library's when the API fails, but never when it says that nothing is enabled. */
export async function fetchCopilotModels(
  githubToken: string,
  timeoutMs: number,
  stored: readonly unknown[] = [],
): Promise<ModelDefinition[]> {
  const tag = 'tier1-httpApi';
  // Returning an empty list here turns a failure into the same case as an empty answer, which
  // leads to the library's models below.
  const listed = await listModelsViaHttp(githubToken, timeoutMs).catch((error: unknown) => {
    log.warn(`[fetchCopilotModels] ${tag} failed: ${messageOf(error)}`);
    // The library has other ids: each time the network is away, the default and the chats would lose their model.
    if (stored.length > 0) throw error;
    return [];
  });
  // The order matters: usable models end the search, disabled ones raise an error, and only a list
  // with neither, such as one without policies, goes on to the library.
  if (listed.length > 0) {
    logModelBreakdown(tag, listed);
    const enabled = filterEnabledModels(listed);
    if (enabled.length > 0) return toModelDefinitions(enabled);
    const disabled = policyDisabledModels(listed);
    if (disabled.length > 0) throw new Error(describeNotEnabled(disabled));
    log.warn(`[fetchCopilotModels] ${tag}: ${listed.length} models returned but 0 usable`);
  }
  const known = getPiModelsForAuthProvider('github-copilot');
  if (known.length === 0) throw new Error('No Copilot models available from any source.');
  log.warn(`[fetchCopilotModels] tier2-staticCatalog: falling back to ${known.length} Pi SDK models`);
  return known;
}
