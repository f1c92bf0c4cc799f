export type KeyFormMode = 'anthropic' | 'pi_api_key' | 'pi' | 'openai' | 'google';

export interface Preset {
  key: string;
  label: string;
  /** Empty where the user has to name the address. */
  url: string;
  /** How the provider's keys begin. */
  placeholder?: string;
}

export const CUSTOM = 'custom';
export const BEDROCK = 'amazon-bedrock';
export const AZURE = 'azure-openai-responses';

const PRESETS: readonly Preset[] = [
  { key: 'anthropic', label: 'Anthropic', url: 'https://api.anthropic.com', placeholder: 'sk-ant-...' },
  { key: 'openai', label: 'OpenAI', url: 'https://api.openai.com/v1', placeholder: 'sk-...' },
  { key: 'openai-eu', label: 'OpenAI EU', url: 'https://eu.api.openai.com/v1', placeholder: 'sk-...' },
  { key: 'openai-us', label: 'OpenAI US', url: 'https://us.api.openai.com/v1', placeholder: 'sk-...' },
  {
    key: 'google',
    label: 'Google AI Studio',
    url: 'https://generativelanguage.googleapis.com/v1beta',
    placeholder: 'AIza...',
  },
  { key: 'openrouter', label: 'OpenRouter', url: 'https://openrouter.ai/api/v1', placeholder: 'sk-or-...' },
  { key: AZURE, label: 'Azure OpenAI', url: '' },
  { key: BEDROCK, label: 'Amazon Bedrock', url: 'https://bedrock-runtime.us-east-1.amazonaws.com' },
  { key: 'groq', label: 'Groq', url: 'https://api.groq.com/openai/v1', placeholder: 'gsk_...' },
  { key: 'mistral', label: 'Mistral', url: 'https://api.mistral.ai/v1' },
  { key: 'deepseek', label: 'DeepSeek', url: 'https://api.deepseek.com', placeholder: 'sk-...' },
  { key: 'xai', label: 'xAI (Grok)', url: 'https://api.x.ai/v1', placeholder: 'xai-...' },
  { key: 'cerebras', label: 'Cerebras', url: 'https://api.cerebras.ai/v1', placeholder: 'csk-...' },
  { key: 'zai', label: 'Z.ai (GLM)', url: 'https://api.z.ai/api/coding/paas/v4' },
  { key: 'huggingface', label: 'Hugging Face', url: 'https://router.huggingface.co/v1', placeholder: 'hf_...' },
  { key: 'minimax-global', label: 'Minimax Global', url: 'https://api.minimax.io/anthropic' },
  { key: 'minimax-cn', label: 'Minimax CN', url: 'https://api.minimaxi.com/anthropic' },
  { key: 'kimi-coding', label: 'Kimi (Coding)', url: 'https://api.kimi.com/coding', placeholder: 'sk-kimi-...' },
  { key: 'vercel-ai-gateway', label: 'Vercel AI Gateway', url: 'https://ai-gateway.vercel.sh' },
  { key: 'manifest', label: 'Manifest', url: 'https://app.manifest.build/v1', placeholder: 'mnfst_...' },
  { key: CUSTOM, label: 'Custom', url: '' },
];

/** The modes that are about one provider. Their first preset needs no address. */
const SHORT_LISTS: Partial<Record<KeyFormMode, readonly Preset[]>> = {
  pi: [
    { key: 'pi', label: 'Velto Backend (Direct)', url: '' },
    { key: 'openrouter', label: 'OpenRouter', url: 'https://openrouter.ai/api' },
    { key: CUSTOM, label: 'Custom', url: '' },
  ],
  openai: [{ key: 'openai', label: 'OpenAI', url: '' }],
  google: [{ key: 'google', label: 'Google AI Studio', url: '' }],
};

/** Providers that need the coding agent's way of signing a request. */
const PI_ONLY_PRESET_KEYS = new Set(['minimax-global', 'minimax-cn', BEDROCK]);

/** Unknown to the coding agent's library, but they speak OpenAI's protocol. */
export const OPENAI_COMPAT_CUSTOM_URL_PRESETS: ReadonlySet<string> = new Set(['manifest']);

/** Another address of a provider that the library knows. */
export const REGIONAL_PRESETS: ReadonlySet<string> = new Set(['openai-eu', 'openai-us']);

export const PI_AUTH_PROVIDER_ALIASES = new Map([
  [AZURE, 'azure'],
  ['minimax-global', 'minimax'],
  ['openai-eu', 'openai'],
  ['openai-us', 'openai'],
]);

const COMPAT_ANTHROPIC_DEFAULTS = 'claude-opus-4-8, claude-opus-4-7, claude-sonnet-4-6, claude-haiku-4-5';
const COMPAT_OPENAI_DEFAULTS = 'openai/gpt-5.2-codex, openai/gpt-5.1-codex-mini';
const COMPAT_MINIMAX_DEFAULTS = 'MiniMax-M2.5, MiniMax-M2.5-highspeed';

const PRESET_MODELS = new Map([
  ['openrouter', COMPAT_ANTHROPIC_DEFAULTS],
  ['vercel-ai-gateway', COMPAT_ANTHROPIC_DEFAULTS],
  [CUSTOM, COMPAT_ANTHROPIC_DEFAULTS],
  ['minimax-global', COMPAT_MINIMAX_DEFAULTS],
  ['minimax-cn', COMPAT_MINIMAX_DEFAULTS],
  ['kimi-coding', 'k2p5, kimi-k2-thinking'],
  ['manifest', 'auto'],
]);

/** What the model field is filled with. */
export function getPresetModels(mode: KeyFormMode, key: string): string {
  const models = PRESET_MODELS.get(key) ?? '';
  return mode === 'openai' && models === COMPAT_ANTHROPIC_DEFAULTS ? COMPAT_OPENAI_DEFAULTS : models;
}

/** The preset whose provider is reached with nothing but a key. */
export const getDefaultPreset = (mode: KeyFormMode): string => SHORT_LISTS[mode]?.[0]?.key ?? 'anthropic';

export const getPresetsForProvider = (mode: KeyFormMode): readonly Preset[] =>
  SHORT_LISTS[mode] ?? (mode === 'pi_api_key' ? PRESETS : PRESETS.filter(({ key }) => !PI_ONLY_PRESET_KEYS.has(key)));

export const findPreset = (mode: KeyFormMode, key: string): Preset | undefined =>
  getPresetsForProvider(mode).find((preset) => preset.key === key);

export const getPresetForUrl = (url: string, presets: readonly Preset[]): string =>
  presets.find((preset) => preset.url !== '' && preset.url === url)?.key ?? CUSTOM;
