/*
 * Holds the choice of three models for the key form apart from how it is drawn. From the form
 * comes a provider, from the provider its list, and from the list and the ids chosen so far the
 * three tiers. Undefined anywhere along this path means that there is no choice to offer.
 */
import type { PiModelInfo } from '@velto/shared/protocol/llm-connections';
import { useState } from 'react';
import { useAnswerFor } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import type { KeyForm } from './key-form.ts';
import { AZURE, BEDROCK } from './presets.ts';
import { asksForModels, isEndpointPreset, resolvePiAuthProviderForSubmit } from './submit-helpers.ts';
import { resolveTierModels, type Tiers } from './tier-models.ts';

export interface TierChoice {
  models: PiModelInfo[];
  tiers: Tiers;
  choose: (tier: number, id: string) => void;
}

function providerWithTiers(form: KeyForm): string | undefined {
  const { mode, activePreset } = form;
  // Azure serves only what its customer has deployed, under names of their own.
  const hasList = mode === 'pi_api_key' && ![BEDROCK, AZURE].includes(activePreset) && !isEndpointPreset(activePreset);
  return hasList && asksForModels(form) ? resolvePiAuthProviderForSubmit(activePreset) : undefined;
}

/** Three of the chosen provider's models; undefined where they must be typed. */
export function useTiers(form: KeyForm, savedModels?: string[]): TierChoice | undefined {
  const provider = providerWithTiers(form);
  const models = useAnswerFor(provider, (id) => desktopApi().getPiProviderModels(id))?.models;
  const [chosen, setChosen] = useState(savedModels);
  // This stays below the hooks, which must run in the same order on every render, whether or not
  // the list has arrived.
  if (!models?.length) return undefined;
  const tiers = resolveTierModels(models, chosen);
  // A choice replaces the whole tuple in the state, and the next render checks its ids against the
  // list again.
  return { models, tiers, choose: (tier, id) => setChosen(tiers.with(tier, id)) };
}
