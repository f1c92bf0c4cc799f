/** How each provider of the coding agent's library is named, and what its keys look like. */
export const PI_PROVIDER_DISPLAY: Readonly<Record<string, { label: string; placeholder: string }>> = {
  anthropic: { label: 'Anthropic', placeholder: 'sk-ant-...' },
  google: { label: 'Google AI Studio', placeholder: 'AIza...' },
  openai: { label: 'OpenAI', placeholder: 'sk-...' },
  openrouter: { label: 'OpenRouter', placeholder: 'sk-or-...' },
  groq: { label: 'Groq', placeholder: 'gsk_...' },
  mistral: { label: 'Mistral', placeholder: 'Paste your key here...' },
  deepseek: { label: 'DeepSeek', placeholder: 'sk-...' },
  xai: { label: 'xAI (Grok)', placeholder: 'xai-...' },
  'openai-codex': { label: 'ChatGPT', placeholder: '' },
  'github-copilot': { label: 'GitHub Copilot', placeholder: '' },
  cerebras: { label: 'Cerebras', placeholder: 'csk-...' },
  'amazon-bedrock': { label: 'Amazon Bedrock', placeholder: 'AKIA...' },
  'azure-openai-responses': { label: 'Azure OpenAI', placeholder: 'Paste your key here...' },
  azure: { label: 'Azure OpenAI', placeholder: 'Paste your key here...' },
  'vercel-ai-gateway': { label: 'Vercel AI Gateway', placeholder: 'Paste your key here...' },
  huggingface: { label: 'Hugging Face', placeholder: 'hf_...' },
  minimax: { label: 'Minimax', placeholder: 'Paste your key here...' },
  'kimi-coding': { label: 'Kimi (Coding)', placeholder: 'sk-kimi-...' },
  zai: { label: 'Z.ai (GLM)', placeholder: 'Paste your key here...' },
};

export const DEFAULT_KEY_PLACEHOLDER = 'sk-...';

const OPENAI_PREFERRED = [
  'gpt-5.6-sol',
  'gpt-5.6-terra',
  'gpt-5.6-luna',
  'gpt-5.5',
  'gpt-5.2',
  'gpt-5.1',
  'gpt-5',
  'o4-mini',
  'o3',
  'gpt-4o',
];

const GOOGLE_PREFERRED = [
  'gemini-3.6-flash',
  'gemini-3.5-flash',
  'gemini-3.1-flash-lite',
  'gemini-2.5-flash',
  'gemini-2.5-pro',
];

/**
 * For providers without a list of their own, most of which serve the models of many makers. The library names those by
 * the alphabet: a chat would begin with the dearest of all, or with a toy.
 */
export const USUAL_PREFERRED = [
  'claude-sonnet-5',
  'claude-sonnet-4-6',
  'gpt-5.6-sol',
  'gemini-3.6-flash',
  'glm-5.3',
  'deepseek-v4-pro',
  'mistral-large-latest',
  'muse-spark-1.3',
];

/**
 * Which models lead a provider's list, as id stems: "gpt-5.5" also stands for "gpt-5.5-…".
 * The first one that the provider lists is the default and the one a new key is tested with, so it must be
 * a model that the provider serves to new accounts.
 */
export const PI_PREFERRED_DEFAULTS: Readonly<Record<string, readonly string[]>> = {
  anthropic: [
    'claude-opus-4-8',
    'claude-opus-4-7',
    'claude-fable-5',
    'claude-sonnet-5',
    'claude-sonnet-4-6',
    'claude-haiku-4-5',
  ],
  openai: OPENAI_PREFERRED,
  'openai-codex': OPENAI_PREFERRED,
  azure: OPENAI_PREFERRED,
  google: GOOGLE_PREFERRED,
  'google-vertex': GOOGLE_PREFERRED,
  deepseek: ['deepseek-v4-pro', 'deepseek-v4-flash'],
  'github-copilot': ['claude-sonnet-4-6', 'gpt-5', 'o4-mini', 'claude-haiku-4-5'],
  xai: ['grok-4.6', 'grok-4.5', 'grok-4.3'],
  'kimi-coding': ['kimi-for-coding', 'kimi-for-coding-highspeed', 'k3-256k', 'k3'],
  'amazon-bedrock': ['claude-opus-4-8', 'claude-opus-4-7', 'claude-sonnet-5', 'claude-sonnet-4-6', 'claude-haiku-4-5'],
};

/** "some-new-provider" as "Some New Provider". */
export function formatProviderName(provider: string): string {
  return provider
    .split('-')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');
}

export function getPiProviderLabel(piAuthProvider?: string): string | undefined {
  if (!piAuthProvider) return undefined;
  const row = Object.hasOwn(PI_PROVIDER_DISPLAY, piAuthProvider) ? PI_PROVIDER_DISPLAY[piAuthProvider] : undefined;
  return row?.label ?? formatProviderName(piAuthProvider);
}

const HOST_LABELS: [domain: string, label: string][] = [
  ['anthropic.com', 'Anthropic'],
  ['openai.com', 'OpenAI'],
  ['chatgpt.com', 'ChatGPT'],
  ['openrouter.ai', 'OpenRouter'],
  ['googleapis.com', 'Google AI Studio'],
  ['groq.com', 'Groq'],
  ['mistral.ai', 'Mistral'],
  ['deepseek.com', 'DeepSeek'],
  ['x.ai', 'xAI (Grok)'],
  ['cerebras.ai', 'Cerebras'],
  ['amazonaws.com', 'Amazon Bedrock'],
  ['azure.com', 'Azure OpenAI'],
  ['vercel.sh', 'Vercel AI Gateway'],
  ['huggingface.co', 'Hugging Face'],
  ['kimi.com', 'Kimi (Coding)'],
  ['z.ai', 'Z.ai (GLM)'],
  ['manifest.build', 'Manifest'],
];

/** Who stands behind an API address; an unknown host is its own label, and text that is no address stays as it is. */
export function getProviderLabel(baseUrl: string): string {
  const host = URL.parse(baseUrl.trim())?.hostname;
  if (!host) return baseUrl;
  return HOST_LABELS.find(([domain]) => host === domain || host.endsWith(`.${domain}`))?.[1] ?? host;
}
