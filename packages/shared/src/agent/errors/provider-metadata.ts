import type { ProviderMetadata } from './typed-error.ts';

export const PROVIDER_METADATA: Record<string, ProviderMetadata> = {
  anthropic: {
    name: 'Anthropic',
    statusPageUrl: 'https://status.anthropic.com',
    dashboardUrl: 'https://console.anthropic.com',
  },
  openai: { name: 'OpenAI', statusPageUrl: 'https://status.openai.com', dashboardUrl: 'https://platform.openai.com' },
  google: {
    name: 'Google AI Studio',
    statusPageUrl: 'https://status.cloud.google.com',
    dashboardUrl: 'https://aistudio.google.com',
  },
  'amazon-bedrock': {
    name: 'Amazon Bedrock',
    statusPageUrl: 'https://health.aws.amazon.com/health/status',
    dashboardUrl: 'https://console.aws.amazon.com/bedrock',
  },
  'google-vertex': {
    name: 'Google Vertex AI',
    statusPageUrl: 'https://status.cloud.google.com',
    dashboardUrl: 'https://console.cloud.google.com/vertex-ai',
  },
  'github-copilot': {
    name: 'GitHub Copilot',
    statusPageUrl: 'https://www.githubstatus.com',
    dashboardUrl: 'https://github.com/settings/copilot',
  },
  openrouter: { name: 'OpenRouter', dashboardUrl: 'https://openrouter.ai/settings' },
  groq: { name: 'Groq', statusPageUrl: 'https://groqstatus.com', dashboardUrl: 'https://console.groq.com' },
  mistral: { name: 'Mistral', dashboardUrl: 'https://console.mistral.ai' },
  deepseek: { name: 'DeepSeek', dashboardUrl: 'https://platform.deepseek.com' },
  xai: { name: 'xAI', dashboardUrl: 'https://console.x.ai' },
};

/** Sign-ins of the coding agent that belong to a provider of another name. */
const AUTH_PROVIDER_IDS: Record<string, string> = {
  'openai-codex': 'openai',
  'azure-openai-responses': 'openai',
  azure: 'openai',
  'google-gemini-cli': 'google',
  'google-generative-ai': 'google',
};

export function getProviderMetadata(
  providerType: string | undefined,
  piAuthProvider?: string,
): ProviderMetadata | undefined {
  if (piAuthProvider) return PROVIDER_METADATA[AUTH_PROVIDER_IDS[piAuthProvider] ?? piAuthProvider];
  return providerType ? PROVIDER_METADATA[providerType] : undefined;
}
