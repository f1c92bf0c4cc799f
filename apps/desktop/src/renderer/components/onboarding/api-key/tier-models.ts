/*
 * Settles which three model ids stand in the best, default and cheap tiers: a saved id keeps its
 * place while the provider still lists it, otherwise the suggestion fills it.
 */
import type { PiModelInfo } from '@velto/shared/protocol/llm-connections';

/** The ids of the best, the default and the cheap model. */
export type Tiers = [best: string, default_: string, cheap: string];

/** `models` come dearest first. */
export function pickTierDefaults(models: readonly Pick<PiModelInfo, 'id'>[]): Tiers {
  // Five models give index 2, so the tiers are the first, third and fifth. A single model fills
  // all three, and an empty list yields empty ids.
  const middle = Math.max(0, Math.min(Math.floor(models.length * 0.4), models.length - 2));
  return [models[0]?.id ?? '', models[middle]?.id ?? '', models.at(-1)?.id ?? ''];
}

export function resolveTierModels(
  models: readonly Pick<PiModelInfo, 'id'>[],
  savedModels: string[] = [],
  suggested: readonly string[] = pickTierDefaults(models),
): Tiers {
  const saved = savedModels.filter(Boolean);
  const keepSaved = (fallback: string, tier: number) => models.find(({ id }) => id === saved[tier])?.id ?? fallback;
  return suggested.map(keepSaved) as Tiers;
}
