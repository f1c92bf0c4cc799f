/*
 * Decides which adapter handles a request. A known API hint from the environment settles it by
 * name; otherwise the first adapter that accepts the address is taken, and undefined means that
 * none fits.
 */
import { anthropicAdapter } from './anthropic.ts';
import type { ApiAdapter } from './api-adapter.ts';
import { openAiAdapter } from './openai-chat.ts';
import { openAiResponsesAdapter } from './openai-responses.ts';

export const adapters: ApiAdapter[] = [anthropicAdapter, openAiResponsesAdapter, openAiAdapter];

const ADAPTER_OF_API: Partial<Record<string, ApiAdapter['name']>> = {
  'anthropic-messages': 'anthropic',
  'openai-completions': 'openai',
  'openai-responses': 'openai-responses',
  'azure-openai-responses': 'openai-responses',
  'openai-codex-responses': 'openai-responses',
};

/** The agent names the API of its current model here; custom endpoints have addresses that tell nothing. */
export const getPiApiHint = (): string | undefined => process.env.VELTO_PI_MODEL_API?.trim() || undefined;

/**
 * With `Object.hasOwn`, a hint such as `constructor` finds nothing inherited. An unknown hint
 * gives undefined, which leaves the choice to the address.
 */
export const resolveAdapterNameFromPiApiHint = (hint: string | undefined): ApiAdapter['name'] | undefined =>
  hint && Object.hasOwn(ADAPTER_OF_API, hint) ? ADAPTER_OF_API[hint] : undefined;

export function findAdapter(url: string): ApiAdapter | undefined {
  // Read anew for each request, so a process may change the variable when it changes its model.
  const hinted = resolveAdapterNameFromPiApiHint(getPiApiHint());
  return adapters.find((adapter) => (hinted ? adapter.name === hinted : adapter.shouldIntercept(url)));
}
