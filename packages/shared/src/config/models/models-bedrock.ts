/** Retired model ids and what runs in their place: one step, never a chain. */
export const DEPRECATED_MODEL_REPLACEMENTS: Readonly<Record<string, string>> = {
  'claude-opus-4-5-20251101': 'claude-opus-4-8',
  'claude-opus-4-6': 'claude-opus-4-8',
  'anthropic.claude-opus-4-5-20251101-v1:0': 'anthropic.claude-opus-4-8',
  'anthropic.claude-opus-4-6-v1': 'anthropic.claude-opus-4-8',
  'anthropic.claude-opus-4-7-v1': 'anthropic.claude-opus-4-7',
  'us.anthropic.claude-opus-4-5-20251101-v1:0': 'us.anthropic.claude-opus-4-8',
  'us.anthropic.claude-opus-4-6-v1': 'us.anthropic.claude-opus-4-8',
  'us.anthropic.claude-opus-4-7-v1': 'us.anthropic.claude-opus-4-7',
  'eu.anthropic.claude-opus-4-5-20251101-v1:0': 'eu.anthropic.claude-opus-4-8',
  'eu.anthropic.claude-opus-4-6-v1': 'eu.anthropic.claude-opus-4-8',
  'eu.anthropic.claude-opus-4-7-v1': 'eu.anthropic.claude-opus-4-7',
  'global.anthropic.claude-opus-4-6-v1': 'global.anthropic.claude-opus-4-8',
  'global.anthropic.claude-opus-4-7-v1': 'global.anthropic.claude-opus-4-7',
};

const ALL_REGIONS = ['', 'us.', 'eu.', 'global.'];
const WITHOUT_GLOBAL = ['', 'us.', 'eu.'];

const BEDROCK_SUFFIXES: [suffix: string, bareId: string, regions: string[]][] = [
  ['claude-opus-4-8', 'claude-opus-4-8', ALL_REGIONS],
  ['claude-fable-5', 'claude-fable-5', ALL_REGIONS],
  ['claude-opus-4-7', 'claude-opus-4-7', ALL_REGIONS],
  // An earlier, wrong form of the 4.7 id that stored connections still carry.
  ['claude-opus-4-7-v1', 'claude-opus-4-7', ALL_REGIONS],
  ['claude-sonnet-5', 'claude-sonnet-5', ALL_REGIONS],
  ['claude-sonnet-4-6', 'claude-sonnet-4-6', ALL_REGIONS],
  ['claude-haiku-4-5-20251001-v1:0', 'claude-haiku-4-5-20251001', ALL_REGIONS],
  ['claude-opus-4-5-20251101-v1:0', 'claude-opus-4-5-20251101', WITHOUT_GLOBAL],
  ['claude-sonnet-4-5-20250929-v1:0', 'claude-sonnet-4-5-20250929', WITHOUT_GLOBAL],
];

/** Bedrock model and inference-profile ids to the ids that Anthropic's own API takes. */
export const BEDROCK_TO_BARE: Readonly<Record<string, string>> = Object.fromEntries(
  BEDROCK_SUFFIXES.flatMap(([suffix, bareId, regions]) =>
    regions.map((region) => [`${region}anthropic.${suffix}`, bareId]),
  ),
);

const US_PROFILES: Readonly<Record<string, string>> = {
  'claude-opus-4-8': 'us.anthropic.claude-opus-4-8',
  'claude-opus-4-7': 'us.anthropic.claude-opus-4-7',
  'claude-fable-5': 'us.anthropic.claude-fable-5',
  'claude-sonnet-5': 'us.anthropic.claude-sonnet-5',
  'claude-sonnet-4-6': 'us.anthropic.claude-sonnet-4-6',
  'claude-haiku-4-5-20251001': 'us.anthropic.claude-haiku-4-5-20251001-v1:0',
  'claude-opus-4-5-20251101': 'us.anthropic.claude-opus-4-5-20251101-v1:0',
  'claude-sonnet-4-5-20250929': 'us.anthropic.claude-sonnet-4-5-20250929-v1:0',
};

/** US inference profiles by bare id and by the profile's id without its region. */
export const BEDROCK_MODEL_MAP: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(US_PROFILES).flatMap(([bareId, profile]) => [
    [bareId, profile],
    [profile.slice('us.'.length), profile],
  ]),
);

const lookUp = (table: Readonly<Record<string, string>>, id: string) => (Object.hasOwn(table, id) ? table[id]! : id);

export const normalizeDeprecatedModelId = (modelId: string): string => lookUp(DEPRECATED_MODEL_REPLACEMENTS, modelId);
export const bedrockToBareId = (modelId: string): string => lookUp(BEDROCK_TO_BARE, modelId);
export const fromBedrockNativeId = bedrockToBareId;

/** The Bedrock inference-profile id of a Claude model; any other id comes back as it is. */
export function toBedrockNativeId(modelId: string, regionPrefix?: string): string {
  const current = normalizeDeprecatedModelId(modelId);
  if (!Object.hasOwn(BEDROCK_MODEL_MAP, current)) return current;
  const profile = BEDROCK_MODEL_MAP[current]!;
  return !regionPrefix || regionPrefix === 'us' ? profile : `${regionPrefix}.${profile.slice('us.'.length)}`;
}

/** Bedrock serves a Claude model only through a profile of the caller's part of the world. */
export function deriveBedrockRegionPrefix(awsRegion?: string): string | undefined {
  const region = awsRegion?.trim().toLowerCase();
  if (!region) return undefined;
  if (region.startsWith('us-') || region.startsWith('ca-')) return 'us';
  if (region.startsWith('eu-')) return 'eu';
  return 'global';
}

/** Copilot names its models without the "pi/" that the library's list of them has. */
const bareName = (modelId: string) => modelId.replace(/^(?:pi\/)?(?:(?:us|eu|global)\.(?=anthropic\.))?/, '');

/** What was chosen stays chosen when its connection moves to another region, or its list comes from another source. */
export const findOfferedModel = (modelId: string, offered: readonly string[]): string | undefined =>
  offered.includes(modelId) ? modelId : offered.find((id) => bareName(id) === bareName(modelId));
