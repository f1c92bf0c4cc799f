// Saves a connection to a fake model in the home that the environment names, as its own program: the configuration
// folder is settled when its module loads.
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { addLlmConnection, getLlmConnections } from '@velto/shared/config/llm/llm-connection-store';
import { ensureFirstWorkspace, ensureStoredConfig } from '@velto/shared/config/first-run';
import { updateLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import type { LlmConnection } from '@velto/shared/config/llm/llm-connections';
import { FAKE_OPENAI_MODELS } from './models/fake-openai-server.ts';

const [baseUrl = '', protocol] = process.argv.slice(2);
const slug = protocol === 'openai' ? 'pi-api-key' : 'anthropic-api';
const kind: Pick<LlmConnection, 'providerType' | 'authType'> & Partial<LlmConnection> =
  protocol === 'openai'
    ? {
        providerType: 'pi_compat',
        authType: 'api_key_with_endpoint',
        piAuthProvider: 'openai',
        customEndpoint: { api: 'openai-completions' },
        models: FAKE_OPENAI_MODELS,
        defaultModel: FAKE_OPENAI_MODELS[0],
      }
    : { providerType: 'anthropic', authType: 'api_key' };

ensureStoredConfig();
ensureFirstWorkspace();
if (getLlmConnections().some((connection) => connection.slug === slug)) updateLlmConnection(slug, { baseUrl });
else addLlmConnection({ slug, name: 'Fake model', ...kind, baseUrl });
await getCredentialManager().setLlmApiKey(slug, 'fake-key');
