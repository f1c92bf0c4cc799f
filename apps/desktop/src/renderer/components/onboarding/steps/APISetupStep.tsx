/*
 * Lets the user pick a connection method from cards that are grouped into two tabs by backend. The
 * selection belongs to the caller: a click on a card only reports the method, and the card is
 * marked once `selectedMethod` comes back with it. Nothing connects until the continue button is
 * pressed, which stays disabled while no method is selected.
 */
import { Circle, CircleCheck } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../ui/display/tabs.tsx';
import { EntityListBadge } from '../../ui/entity/entity-list-badge.tsx';
import { BackButton, ChoiceCard, ContinueButton, StepFormLayout } from '../../ui/step-form.tsx';
import type { ApiSetupMethod } from '../records.ts';
import { optionForMethod, optionName } from './provider-cards.tsx';

/**
 * The order here is the order of the tabs' contents and of the cards in them. `cursor_cli` is in
 * neither list, so this step doesn't offer it.
 */
const SEGMENTS: Record<'anthropic' | 'pi', ApiSetupMethod[]> = {
  anthropic: ['claude_oauth', 'anthropic_api_key'],
  pi: ['pi_chatgpt_oauth', 'pi_copilot_oauth', 'pi_xai_oauth', 'pi_kimi_oauth', 'pi_api_key'],
};

interface APISetupStepProps {
  selectedMethod: ApiSetupMethod | null;
  /**
   * Only the tab shown at first. Changing tabs afterwards doesn't touch the selection, so a method
   * picked under `anthropic` stays selected while `pi` is open.
   */
  initialSegment?: keyof typeof SEGMENTS;
  onSelect: (method: ApiSetupMethod) => void;
  onContinue: () => void;
  onBack: () => void;
}

/** The ways to connect by backend. The wizard asks by provider instead. */
export function APISetupStep({ selectedMethod, initialSegment = 'anthropic', ...on }: APISetupStepProps) {
  const { t } = useTranslation();
  const card = (method: ApiSetupMethod) => {
    // Both key methods share one option, so they have the same icon and title. Only the
    // description below tells them apart: `anthropic_api_key` gets its own text, `pi_api_key` the
    // one from the option.
    const option = optionForMethod(method === 'anthropic_api_key' ? 'pi_api_key' : method);
    const isSelected = method === selectedMethod;
    const isAnthropicKey = method === 'anthropic_api_key';
    return (
      <ChoiceCard
        key={method}
        aria-pressed={isSelected}
        icon={option.icon}
        title={optionName(option, t)}
        description={t(isAnthropicKey ? 'onboarding.apiSetup.anthropicApiKeyDesc' : option.descriptionKey)}
        mark={
          isSelected ? <CircleCheck className="size-4 shrink-0" /> : <Circle className="text-faint size-4 shrink-0" />
        }
        className={isSelected ? undefined : 'bg-fill-1'}
        onClick={() => on.onSelect(method)}
      />
    );
  };
  return (
    <StepFormLayout
      title={t('onboarding.connectModel')}
      description={t('onboarding.apiSetup.description')}
      actions={
        <>
          <BackButton onClick={on.onBack} />
          <ContinueButton disabled={!selectedMethod} onClick={on.onContinue} />
        </>
      }
    >
      <Tabs defaultValue={initialSegment} className="min-h-92 text-center">
        <TabsList>
          <TabsTrigger value="anthropic">Claude</TabsTrigger>
          <TabsTrigger value="pi">Velto Backend</TabsTrigger>
        </TabsList>
        {Object.entries(SEGMENTS).map(([segment, methods]) => (
          <TabsContent key={segment} value={segment} className="flex flex-col gap-1.5">
            <p className="text-muted my-1.5 flex items-center justify-center gap-2 text-sm">
              {t(segment === 'pi' ? 'onboarding.apiSetup.piDesc' : 'onboarding.apiSetup.claudeDesc')}
              {segment === 'pi' && (
                <EntityListBadge colorClass="bg-accent/12 text-accent-ink">
                  {t('onboarding.apiSetup.beta')}
                </EntityListBadge>
              )}
            </p>
            {methods.map(card)}
          </TabsContent>
        ))}
      </Tabs>
    </StepFormLayout>
  );
}
