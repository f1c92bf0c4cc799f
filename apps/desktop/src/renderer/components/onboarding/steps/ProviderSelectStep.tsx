/*
 * First choice of the set-up: a list of cards, one for each way to connect, whose click reports
 * the option's id to onSelect. The rows come from the shared option table. The desktop bridge is
 * asked once, on mount, whether Cursor is installed, and the answer decides on that one row.
 */
import { VeltoMark } from '@velto/ui';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { Button } from '../../ui/button.tsx';
import { ChoiceCard, StepFormLayout } from '../../ui/step-form.tsx';
import type { ProviderChoice } from '../records.ts';
import { ENABLED_PROVIDERS, optionName, PROVIDER_OPTIONS } from './provider-cards.tsx';

interface ProviderSelectStepProps {
  onSelect: (choice: ProviderChoice) => void;
  onSkip?: () => void;
}

export function ProviderSelectStep({ onSelect, onSkip }: ProviderSelectStepProps) {
  const { t } = useTranslation();
  // False until the bridge answers, and left so when the call fails, so in doubt the Cursor card
  // stays hidden.
  const [hasCursor, setHasCursor] = useState(false);
  useEffect(() => {
    desktopApi()
      .isCursorInstalled()
      .then(({ installed }) => setHasCursor(installed))
      .catch(() => undefined);
  }, []);
  // Table order is kept. Of the eight options seven show at first, and Cursor slips in as the
  // sixth once found; the card at index 0, which takes the focus, stays the same.
  const options = PROVIDER_OPTIONS.filter(({ id }) => ENABLED_PROVIDERS.includes(id) && (id !== 'cursor' || hasCursor));
  return (
    <StepFormLayout
      compact
      iconElement={<VeltoMark className="size-10" />}
      title={
        <>
          {t('onboarding.providerSelect.title')} <span className="kess-shimmer kess-shimmer-animated">Kess</span>
        </>
      }
      description={t('onboarding.providerSelect.description')}
      footer={
        onSkip && (
          <Button variant="ghost" size="sm" onClick={onSkip}>
            {t('onboarding.providerSelect.setupLater')}
          </Button>
        )
      }
    >
      <div className="mt-1 flex flex-col gap-1.5">
        {options.map((option, index) => (
          <ChoiceCard
            key={option.id}
            autoFocus={index === 0}
            icon={option.icon}
            title={optionName(option, t)}
            description={t(option.descriptionKey)}
            onClick={() => onSelect(option.id)}
          />
        ))}
      </div>
    </StepFormLayout>
  );
}
