/*
 * Sets up a connection for each provider with a made-up key, lets an agent chat and make a title,
 * and reads the requests from a recording proxy. Four workers share one list of providers and one
 * list of requests, and the key in the headers tells whose request it is. The test home and the
 * proxy settings have to be in place before the library is imported. Failures are gathered, and
 * thrown together after the last provider.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { LlmConnection } from '@velto/shared/config/llm/llm-connections';
import type { LlmConnectionSetup } from '@velto/shared/protocol/llm-connections';
import { makeTestHome } from '@velto/test-kit/test-home';
import { PROJECT_ROOT } from '../../apps/desktop/src/main/host/paths.ts';
import { startRecordingProxy, type SeenRequest } from '../lib/network/recording-proxy.ts';

const AT_ONCE = 4;
/**
 * From a provider to the slug of its setup. These are added to the providers that take a key.
 */
const SIGN_INS: Readonly<Record<string, string>> = {
  'openai-codex': 'chatgpt-plus',
  'github-copilot': 'github-copilot',
};
/** What they need besides a key. */
const MORE: Readonly<Record<string, Partial<LlmConnectionSetup>>> = {
  azure: { baseUrl: 'https://own.openai.azure.com', models: ['gpt-5.6-sol', 'gpt-5-mini'] },
  'amazon-bedrock': { bedrockAuthMethod: 'iam_credentials', awsRegion: 'us-east-1' },
};
/**
 * Matches whole names only: input is left out of the report, while a longer name that begins with
 * it stays.
 */
const CONVERSATION =
  /^(messages|system|instructions|input|contents|systemInstruction|tools|toolConfig|context|prompt_cache_key)$/;

/** What is asked of a model besides the conversation. */
function told({ host, path, body }: SeenRequest): string {
  // The model is left out because the report names it on the line above. A body of model, messages
  // and stream leaves only stream.
  const wishes = Object.entries(body).filter(([name]) => !CONVERSATION.test(name) && name !== 'model');
  return `${host}${path} ${JSON.stringify(Object.fromEntries(wishes))}`;
}

/**
 * Connects each provider of the library as a user would, with nothing but a key, and reads what its servers are sent
 * for a chat and for a title. No request leaves this machine.
 */
export default async function run(): Promise<string[]> {
  const seen: SeenRequest[] = [];
  const proxy = await startRecordingProxy((request) => void seen.push(request));
  const home = makeTestHome();
  home.enter();
  Object.assign(process.env, { HTTPS_PROXY: proxy.url, NODE_TLS_REJECT_UNAUTHORIZED: '0' });
  try {
    const connect = await loadConnect(home.path);
    const { getPiApiKeyProviders } = await import('@velto/shared/config/models/models-pi');
    const waiting = [...getPiApiKeyProviders().map(({ key }) => key), ...Object.keys(SIGN_INS)];
    const lines: string[] = [];
    const failures: string[] = [];
    const work = async () => {
      // Taking one is synchronous, so no two workers get the same provider.
      for (let provider = waiting.pop(); provider; provider = waiting.pop()) {
        const { first, small } = await connect(provider);
        // The dot ends the name: a key of openai is not found in the one of openai-codex.
        const ofProvider = seen.filter(({ headers }) => JSON.stringify(headers).includes(`key-of-${provider}.`));
        // Some servers take the model in the path and not in the body, so both are searched, the
        // path decoded. The first three characters of the connection's model name are not
        // compared.
        const isAsked = (request: SeenRequest | undefined, model: string) =>
          request && JSON.stringify([request.body.model, decodeURIComponent(request.path)]).includes(model.slice(3));
        // The chat is over before the title is asked for, so they are the first and the last
        // request. With only one request both would be the same, hence the check for two.
        const [chat, title] = [ofProvider[0], ofProvider.at(-1)];
        if (ofProvider.length < 2 || !isAsked(chat, first) || !isAsked(title, small)) failures.push(provider);
        lines.push([`${provider}: ${first}, ${small}`, ...ofProvider.map(told)].join('\n    '));
      }
    };
    await Promise.all(Array.from({ length: AT_ONCE }, work));
    if (failures.length > 0) throw new Error(`Not asked as their connections say: ${failures.join(', ')}`);
    // The workers finish in no fixed order, and sorting makes reports comparable.
    return lines.toSorted();
  } finally {
    proxy.close();
    home.dispose();
  }
}

/** Loaded only now, since the configuration folder is fixed at the first import. */
async function loadConnect(folder: string) {
  const { createBackendFromResolvedContext } = await import('@velto/shared/agent/backend/create-backend');
  const { contextOf } = await import('@velto/shared/agent/backend/factory');
  const { ensureConfigDir } = await import('@velto/shared/config/defaults');
  const { getMiniModel } = await import('@velto/shared/config/llm/llm-connections');
  const { installPiModelResolver } = await import('@velto/shared/config/models/models-pi');
  const { getCredentialManager } = await import('@velto/shared/credentials/manager');
  const { planSetup } = await import('@velto/server-core/handlers/llm-connections/plan-setup');
  ensureConfigDir();
  installPiModelResolver();
  const rootPath = join(folder, 'workspace');
  mkdirSync(rootPath);
  const workspace = { id: 'trial', name: 'Trial', slug: 'trial', rootPath, createdAt: 0 };
  const store = getCredentialManager();

  // Stores the key in the form that the connection will look for. With IAM credentials it serves
  // as both halves; a signed AWS request carries the access key ID readably in its headers, where
  // the search finds it.
  const keep = ({ slug, authType }: LlmConnection, key: string) => {
    if (authType === 'oauth') return store.setLlmOAuth(slug, { accessToken: key });
    if (authType !== 'iam_credentials') return store.setLlmApiKey(slug, key);
    return store.setLlmIamCredentials(slug, { accessKeyId: key, secretAccessKey: key, region: 'us-east-1' });
  };

  return async (provider: string) => {
    // Gives the key the three dotted parts of a JWT with readable claims in the middle, so that
    // code which takes the account from the token finds one.
    const claims = btoa(JSON.stringify({ 'https://api.openai.com/auth': { chatgpt_account_id: 'account' } }));
    const key = `key-of-${provider}.${claims}.end`;
    const slug = SIGN_INS[provider] ?? 'pi-api-key';
    const setup = {
      slug,
      credential: key,
      ...(!SIGN_INS[provider] && { piAuthProvider: provider }),
      ...MORE[provider],
    };
    const plan = planSetup(setup, { stored: null, hasStoredKey: false, hasCompatBackend: true });
    // Most providers share one slug for their setup. Under its own name each keeps its own key,
    // and workers running side by side don't overwrite one another's.
    const connection = { ...plan.connection, slug: provider };
    await keep(connection, key);
    const small = getMiniModel(connection);
    const agent = createBackendFromResolvedContext({
      context: contextOf(connection),
      coreConfig: { workspace, miniModel: small, skipConfigWatcher: true, session: { id: provider } },
      hostRuntime: { appRootPath: PROJECT_ROOT, isPackaged: false },
    });
    // Read to the end so that the chat's requests all come before the title's.
    for await (const _event of agent.chat('Hello'));
    // The answer doesn't matter, only the request, which the caller checks at the proxy.
    await agent.runMiniCompletion('A title').catch(() => {});
    await agent.disposeForRestart?.();
    return { first: connection.defaultModel ?? '', small: small ?? '' };
  };
}
