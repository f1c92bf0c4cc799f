/**
 * Finds the mark and the name to show for a model provider. The marks are gathered into one map by
 * file name, and a connection's type, base address and upstream provider are turned into a key for
 * it. One table of addresses serves both facts, but some types keep their mark wherever they
 * point, while a name found by address goes before that of the type.
 */
const COLORED = import.meta.glob<string>('./marks/color/*.svg', {
  eager: true,
  query: '?no-inline',
  import: 'default',
});
/**
 * A name found in both folders gets the mark from this one, since these come last into the map.
 */
const PLAIN = import.meta.glob<string>('./marks/plain/*.svg', { eager: true, query: '?no-inline', import: 'default' });

/** The address of each provider's mark, by the name of its file. */
export const providerIcons: ReadonlyMap<string, string> = new Map(
  Object.entries({ ...COLORED, ...PLAIN }).map(([path, address]) => [
    path.slice(path.lastIndexOf('/') + 1, -'.svg'.length),
    address,
  ]),
);

/**
 * Expects an address as `providerIcons` holds it, not the name of a mark.
 */
export const isDrawnInTextColor = (address: string): boolean => Object.values(PLAIN).includes(address);

/** The first row that a base address contains wins. */
const KNOWN_ADDRESSES: { contains: string[]; icon?: string; name?: string }[] = [
  { contains: ['openrouter.ai'], icon: 'openrouter', name: 'OpenRouter' },
  { contains: ['ollama'], icon: 'ollama', name: 'Ollama' },
  { contains: ['api.anthropic.com'], icon: 'anthropic' },
  { contains: ['api.openai.com'], icon: 'openai' },
  { contains: ['v0.dev', 'vercel'], icon: 'vercel', name: 'Vercel' },
  { contains: ['generativelanguage.googleapis.com', 'ai.google'], icon: 'google' },
  { contains: ['kimi.com'], icon: 'kimi', name: 'Kimi' },
  { contains: ['minimax.io', 'minimaxi.com'], icon: 'minimax', name: 'Minimax' },
  { contains: ['mistral.ai'], icon: 'mistral' },
  { contains: ['bedrock'], icon: 'aws' },
  { contains: ['huggingface.co'], icon: 'huggingface' },
  { contains: ['manifest.build'], name: 'Manifest' },
];

/** Upstream providers whose mark bears another name. */
const UPSTREAM_ICONS = new Map([
  ['openai-codex', 'openai'],
  ['github-copilot', 'copilot'],
  ['kimi-coding', 'kimi'],
  ['minimax-global', 'minimax'],
  ['minimax-cn', 'minimax'],
  ['amazon-bedrock', 'aws'],
  ['azure-openai-responses', 'azure'],
  ['vercel-ai-gateway', 'vercel'],
]);

/**
 * A map, so that a type such as `constructor` finds nothing, where an object would give an
 * inherited function.
 */
const DISPLAY_NAMES = new Map([
  ['anthropic', 'Anthropic'],
  ['openai', 'OpenAI'],
  ['openai_compat', 'OpenAI'],
  ['copilot', 'GitHub Copilot'],
  ['deepseek', 'DeepSeek'],
  ['kimi', 'Kimi'],
  ['minimax', 'Minimax'],
  ['ollama', 'Ollama'],
  ['openrouter', 'OpenRouter'],
  ['pi', 'Velto Backend'],
  ['pi_compat', 'Velto Backend'],
  ['vercel', 'Vercel'],
]);

/**
 * Rows that lack the wanted fact are passed over: Anthropic's address gives an icon but no name,
 * and the name then comes from the type.
 */
function detect(baseUrl: string | null | undefined, fact: 'icon' | 'name'): string | undefined {
  const address = baseUrl?.toLowerCase() ?? '';
  return KNOWN_ADDRESSES.find((row) => row[fact] && row.contains.some((part) => address.includes(part)))?.[fact];
}

/**
 * `pi` and the four types listed last ignore the address. The two `_compat` types try it first,
 * then fall back on `openai` or the upstream provider. Any other type has a mark by its address
 * alone.
 */
function iconKey(providerType: string, detected: string | undefined, upstream: string): string | undefined {
  const upstreamIcon = UPSTREAM_ICONS.get(upstream) ?? upstream;
  if (providerType === 'openai_compat') return detected ?? 'openai';
  if (providerType === 'pi_compat') return detected ?? upstreamIcon;
  if (providerType === 'pi') return upstreamIcon;
  return ['anthropic', 'openai', 'copilot', 'cursor'].includes(providerType) ? providerType : detected;
}

/** The mark of the provider behind a connection, for `ProviderIcon`. */
export function getProviderIcon(
  providerType: string,
  baseUrl?: string | null,
  piAuthProvider?: string | null,
): string | null {
  // A key without a file ends as null, as does `google` with no address, which gets no key at all.
  return providerIcons.get(iconKey(providerType, detect(baseUrl, 'icon'), piAuthProvider ?? '') ?? '') ?? null;
}

/**
 * So `anthropic` at an Ollama address is called Ollama, but keeps the Anthropic mark.
 */
export const getProviderDisplayName = (providerType: string, baseUrl?: string | null): string =>
  detect(baseUrl, 'name') ?? DISPLAY_NAMES.get(providerType) ?? providerType;
