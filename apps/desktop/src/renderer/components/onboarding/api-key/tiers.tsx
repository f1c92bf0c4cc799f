/*
 * Lets the user pick a best, a default and a cheap model from the list of the chosen provider. The
 * hook asks for that list, lays the saved or chosen ids over the suggested ones and hands back the
 * result with a setter. The component takes exactly that result and draws one searchable menu per
 * tier, so it can only be rendered once the hook has returned something.
 */
import type { PiModelInfo } from '@velto/shared/protocol/llm-connections';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswerFor } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { SettingsMenuSelectRow } from '../../settings/SettingsMenuSelect.tsx';
import type { KeyForm } from './key-form.ts';
import { AZURE, BEDROCK } from './presets.ts';
import { asksForModels, isEndpointPreset, resolvePiAuthProviderForSubmit } from './submit-helpers.ts';
import { resolveTierModels, type Tiers } from './tier-models.ts';

interface TierChoice {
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
  // Before an answer there is nothing to destructure, hence the empty object. An answer without
  // suggestions leaves `suggested` undefined, and resolveTierModels then works out its own.
  const { models, suggested } = useAnswerFor(provider, (id) => desktopApi().getPiProviderModels(id)) ?? {};
  // Only the first render reads `savedModels`. These are raw wishes, resolved anew on each render,
  // so an id that another provider doesn't list gives way to the suggestion.
  const [chosen, setChosen] = useState(savedModels);
  if (!models?.length) return undefined;
  const tiers = resolveTierModels(models, chosen, suggested);
  // `with` copies the tuple and changes one place. All three resolved ids are stored, so the first
  // choice also pins the two tiers that the user left alone.
  return { models, tiers, choose: (tier, id) => setChosen(tiers.with(tier, id)) };
}

const TIER_LABELS = ['apiSetup.tierBest', 'apiSetup.tierDefault', 'apiSetup.tierCheap'];

export function TierFields({ models, tiers, choose, disabled }: TierChoice & { disabled: boolean }) {
  const { t, i18n } = useTranslation();
  const dollars = new Intl.NumberFormat(i18n.language, { style: 'currency', currency: 'USD' });
  const options = models.map(({ id, name, costInput, costOutput }) => ({
    value: id,
    label: name,
    description: t('apiSetup.price', { input: dollars.format(costInput), output: dollars.format(costOutput) }),
  }));
  // The index of a label is the tier's place in `tiers`, so the labels must stay in the order
  // best, default, cheap.
  return TIER_LABELS.map((labelKey, tier) => (
    <SettingsMenuSelectRow
      key={labelKey}
      searchable
      inCard={false}
      className="py-0 [&_button]:max-w-52"
      menuWidth={320}
      label={t(labelKey)}
      disabled={disabled}
      options={options}
      value={tiers[tier]!}
      onValueChange={(id) => choose(tier, id)}
    />
  ));
}
