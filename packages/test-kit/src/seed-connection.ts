// Saves a connection to a fake model in the home that the environment names, as its own program: the configuration
// folder is settled when its module loads.
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { addLlmConnection, getLlmConnections } from '@velto/shared/config/llm-connection-store';
import { ensureFirstWorkspace, ensureStoredConfig } from '@velto/shared/config/first-run';
import { updateLlmConnection } from '@velto/shared/config/llm-connection-store';

const [baseUrl = ''] = process.argv.slice(2);
const slug = 'anthropic-api';

ensureStoredConfig();
ensureFirstWorkspace();
if (getLlmConnections().some((connection) => connection.slug === slug)) updateLlmConnection(slug, { baseUrl });
else
  addLlmConnection({ slug, name: 'Fake model', providerType: 'anthropic', authType: 'api_key_with_endpoint', baseUrl });
await getCredentialManager().setLlmApiKey(slug, 'fake-key');
