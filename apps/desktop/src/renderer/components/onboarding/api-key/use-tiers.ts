import type { PiModelInfo } from '@velto/shared/protocol/llm-connections';
import { useEffect, useState } from 'react';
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
  const [loaded, setLoaded] = useState<{ provider: string; models: PiModelInfo[] }>();
  const [chosen, setChosen] = useState(savedModels);
  useEffect(() => {
    if (!provider) return undefined;
    let isCurrent = true;
    desktopApi()
      .getPiProviderModels(provider)
      .then(({ models }) => isCurrent && setLoaded({ provider, models }))
      .catch(() => undefined);
    return () => {
      isCurrent = false;
    };
  }, [provider]);
  if (!loaded?.models.length || loaded.provider !== provider) return undefined;
  const tiers = resolveTierModels(loaded.models, chosen);
  return { models: loaded.models, tiers, choose: (tier, id) => setChosen(tiers.with(tier, id)) };
}
