import { useTranslation } from 'react-i18next';
import { Select } from '../../ui/select.tsx';
import { Field } from '../steps/Field.tsx';
import type { TierChoice } from './use-tiers.ts';

const TIER_LABELS = ['apiSetup.tierBest', 'apiSetup.tierDefault', 'apiSetup.tierCheap'];

export function TierFields({ models, tiers, choose, disabled }: TierChoice & { disabled: boolean }) {
  const { t, i18n } = useTranslation();
  const dollars = new Intl.NumberFormat(i18n.language, { style: 'currency', currency: 'USD' });
  const items = models.map(({ id, name, costInput, costOutput }) => ({
    value: id,
    label: name,
    description: t('apiSetup.price', { input: dollars.format(costInput), output: dollars.format(costOutput) }),
  }));
  return TIER_LABELS.map((labelKey, tier) => (
    <Field key={labelKey} label={t(labelKey)}>
      {(control) => (
        <Select
          {...control}
          disabled={disabled}
          items={items}
          value={tiers[tier]}
          onValueChange={(id) => choose(tier, id)}
        />
      )}
    </Field>
  ));
}
