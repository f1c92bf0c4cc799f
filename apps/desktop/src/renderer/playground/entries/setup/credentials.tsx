/*
 * Registers two previews for setting up access: the API key form with its custom preset, and the
 * page a browser shows after an OAuth redirect. Small helpers build the props that the variants
 * share. The form is keyed by provider type and initial values, so changing either starts a new
 * form, while a change of status or error message reaches the existing one and keeps what was
 * typed.
 */
import { callbackPageHtml } from '@velto/shared/auth/callback-page-html';
import { ApiKeyInput, type ApiKeyInputProps } from '../../../components/onboarding/api-key/index.ts';
import type { ApiKeyInitialValues } from '../../../components/onboarding/index.ts';
import { entry } from '../../registry/entry.ts';

/**
 * Shared by both entries as the control for an error text that starts out empty.
 */
const NO_ERROR = { value: '', placeholder: 'Error message' };
const DASHSCOPE = 'https://dashscope.aliyuncs.com/compatible-mode/v1';
const OLLAMA = 'http://localhost:11434/v1';

/**
 * Returns a fragment of props to spread, with the 'custom' preset always chosen. Arguments left
 * out stay undefined: `custom()` has neither URL nor models, which is the case the 'No Base URL'
 * variant needs. Several models go into one string, separated by commas.
 */
const custom = (baseUrl?: string, connectionDefaultModel?: string, customApi?: ApiKeyInitialValues['customApi']) => ({
  initialValues: { activePreset: 'custom', baseUrl, connectionDefaultModel, customApi },
});

/** The form reads its values once, so each variant gets a form of its own. */
const KeyForm = (props: ApiKeyInputProps) => (
  <div className="w-full max-w-md">
    <ApiKeyInput key={JSON.stringify([props.providerType, props.initialValues])} {...props} />
  </div>
);

/**
 * The page is a complete HTML document, so it is drawn in an iframe, where its styles can't mix
 * with the playground's. The sandbox lets its scripts run but, without `allow-same-origin`, gives
 * it an origin of its own, so they can't reach the playground's document or storage.
 */
function OAuthCallbackPreview({ isSuccess, errorDetail }: { isSuccess: boolean; errorDetail: string }) {
  const title = isSuccess ? 'Authorization Complete' : 'Authorization Failed';
  // The error text is handed over on success as well; per the entry's notes it is shown only on
  // failure.
  const page = callbackPageHtml({ title, isSuccess, errorDetail });
  return <iframe title="OAuth Callback Preview" sandbox="allow-scripts" srcDoc={page} className="size-full" />;
}

/**
 * Sets `isSuccess` explicitly because the control for it starts as true.
 */
const failed = (errorDetail: string) => ({ isSuccess: false, errorDetail });

/**
 * `notes` is keyed by both control names and variant names, so renaming a variant means renaming
 * its note. The sample fixes the provider type to 'pi_api_key', and the one variant that goes
 * through Anthropic names its own. 'Ollama Local (OpenAI)' and 'Validation Error' pass the same
 * initial values and name no provider type, so they differ only in status and message. The keys of
 * the `status` options are the labels, and their values are what the form receives.
 */
export const entries = [
  entry(KeyForm, {
    id: 'api-key-custom-endpoint',
    name: 'Custom Endpoint',
    category: 'Agent Setup',
    description: 'ApiKeyInput with Custom preset — protocol toggle, base URL, and comma-separated models',
    holdsSecrets: true,
    controls: {
      status: { options: { Idle: 'idle', Validating: 'validating', Success: 'success', Error: 'error' } },
      errorMessage: NO_ERROR,
    },
    notes: {
      status: 'Validation status',
      errorMessage: 'Error message when status is error',
      'Empty (OpenAI compat)': 'Custom preset, OpenAI protocol selected, no values filled',
      'Empty (Anthropic compat)': 'Custom preset, Anthropic protocol selected',
      'Alibaba DashScope (OpenAI)': 'Alibaba/Qwen endpoint — OpenAI compatible with 3 models',
      'Ollama Local (OpenAI)': 'Local Ollama endpoint — OpenAI compatible',
      'Anthropic Proxy': 'Custom Anthropic-compatible proxy endpoint',
      'Via Anthropic API Key flow': 'Custom endpoint accessed through Anthropic provider type',
      'No Base URL (toggle hidden)': 'Custom preset but no base URL — protocol toggle should not appear',
      'Validation Error': 'Custom endpoint with connection error',
    },
    sample: { providerType: 'pi_api_key', ...custom('https://api.example.com/v1') },
    events: { onSubmit: 'log' },
    variants: {
      'Empty (OpenAI compat)': custom('https://api.example.com/v1'),
      'Empty (Anthropic compat)': custom('https://proxy.example.com', '', 'anthropic-messages'),
      'Alibaba DashScope (OpenAI)': custom(DASHSCOPE, 'qwen3-coder-plus, qwen3-coder-flash, qwen-max'),
      'Ollama Local (OpenAI)': custom(OLLAMA, 'qwen3-coder'),
      'Anthropic Proxy': custom('https://proxy.example.com/v1', 'claude-sonnet-4-6', 'anthropic-messages'),
      'Via Anthropic API Key flow': {
        providerType: 'anthropic',
        ...custom(DASHSCOPE, 'qwen3-coder-plus, qwen3-coder-flash', 'openai-completions'),
      },
      'No Base URL (toggle hidden)': custom(),
      'Validation Error': {
        status: 'error',
        errorMessage: 'Connection failed: ECONNREFUSED 127.0.0.1:11434',
        ...custom(OLLAMA, 'qwen3-coder'),
      },
    },
  }),
  entry(OAuthCallbackPreview, {
    id: 'oauth-callback',
    name: 'OAuth Callback Page',
    category: 'OAuth',
    description: 'Page shown in browser after OAuth authorization redirect',
    layout: 'full',
    controls: { isSuccess: true, errorDetail: NO_ERROR },
    notes: {
      isSuccess: 'Whether authorization was successful',
      errorDetail: 'Error message (only shown when isSuccess is false)',
    },
    variants: {
      Success: { isSuccess: true },
      'Error - Access Denied': failed('The user denied the authorization request.'),
      'Error - Invalid Scope': failed('The requested scope is invalid or unknown.'),
      'Error - Server Error': failed('The authorization server encountered an unexpected condition.'),
      'Error - Expired Token': failed('The authorization code has expired.'),
      'Error - Generic': failed(''),
    },
  }),
];
