/*
 * Holds the picker's pure decisions: which layout to use, how connections are grouped and ordered,
 * and how names and token counts are written. The functions share no state and can be called in
 * any order.
 */
import { getPiProviderLabel } from '@velto/shared/config/models/models-providers';
import { isLocalConnection, type ConnectionModel, type LlmConnection } from '@velto/shared/config/llm/llm-connections';

export type PickerMode = 'unavailable' | 'switcher' | 'locked-single' | 'flat';

export interface PickerModeInput {
  connectionUnavailable?: boolean;
  /** The one model of a custom endpoint that has no other. */
  connectionDefaultModel?: string | null;
  isEmptySession?: boolean;
  connectionCount: number;
  connectionAlwaysSwitchable?: boolean;
}

/**
 * The order of the checks matters. With two connections and a default model, an empty session
 * gives "switcher"; once it has messages, the same input gives "locked-single", unless the
 * connection is always switchable.
 */
export function derivePickerMode(input: PickerModeInput): PickerMode {
  if (input.connectionUnavailable) return 'unavailable';
  if ((input.isEmptySession || input.connectionAlwaysSwitchable) && input.connectionCount > 1) return 'switcher';
  return input.connectionDefaultModel ? 'locked-single' : 'flat';
}

type Provided = Pick<LlmConnection, 'providerType' | 'baseUrl' | 'piAuthProvider'>;

function groupNameOf(connection: Provided): string {
  const provider: string = connection.providerType || 'anthropic';
  if (provider === 'anthropic') return 'Anthropic';
  if (provider === 'cursor') return 'Cursor';
  if (provider === 'pi_compat' && isLocalConnection(connection)) return 'Local';
  if (provider !== 'pi' && provider !== 'pi_compat') return provider;
  return getPiProviderLabel(connection.piAuthProvider) ?? 'Velto Backend';
}

const FIRST_GROUPS = ['Anthropic', 'Local'];
/**
 * Names outside the list share rank 2 and are then sorted by name. A bare `indexOf` would give
 * them -1 and put them first.
 */
const rankOf = (name: string) => (FIRST_GROUPS.includes(name) ? FIRST_GROUPS.indexOf(name) : FIRST_GROUPS.length);

export const groupConnectionsByProvider = <Connection extends Provided>(connections: readonly Connection[]) =>
  [...Map.groupBy(connections, groupNameOf)].toSorted(([a], [b]) => rankOf(a) - rankOf(b) || a.localeCompare(b));

/** Written alike in every language, as the providers write it. */
export function formatTokenCount(tokens: number): string {
  // For example, 950 stays "950", 4200 becomes "4.2k", 42,000 "42k" and 1,500,000 "1.5M".
  if (tokens >= 1_000_000) return `${(tokens / 1_000_000).toFixed(1)}M`;
  return tokens < 1000 ? String(tokens) : `${(tokens / 1000).toFixed(tokens < 10_000 ? 1 : 0)}k`;
}

export const stripPiPrefixForDisplay = (value: string): string => value.replace(/^pi\//, '');

/**
 * A bare id is looked up through `nameOf`; an object with an empty name falls back to its id. A
 * leading "pi/" is cut from either result.
 */
export const modelLabel = (model: ConnectionModel, nameOf: (id: string) => string): string =>
  stripPiPrefixForDisplay(typeof model === 'string' ? nameOf(model) : model.name || model.id);
