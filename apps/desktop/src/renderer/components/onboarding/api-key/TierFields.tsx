import { useTranslation } from 'react-i18next';
import { SettingsMenuSelectRow } from '../../settings/SettingsMenuSelect.tsx';
import type { TierChoice } from './use-tiers.ts';

const TIER_LABELS = ['apiSetup.tierBest', 'apiSetup.tierDefault', 'apiSetup.tierCheap'];

export function TierFields({ models, tiers, choose, disabled }: TierChoice & { disabled: boolean }) {
  const { t, i18n } = useTranslation();
  const dollars = new Intl.NumberFormat(i18n.language, { style: 'currency', currency: 'USD' });
  const options = models.map(({ id, name, costInput, costOutput }) => ({
    value: id,
    label: name,
    description: t('apiSetup.price', { input: dollars.format(costInput), output: dollars.format(costOutput) }),
  }));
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
