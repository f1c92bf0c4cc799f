/*
 * Lists the messaging platforms as cards, once their state has been read. The state comes from one
 * hook, and the bindings come from an atom and are divided among the cards by platform. A card
 * that has changed something calls reload.
 */
import type { PlatformId } from '@velto/shared/protocol/messaging';
import { useAtomValue } from 'jotai';
import { useTranslation } from 'react-i18next';
import { messagingBindingsAtom } from '../../../atoms/messaging.ts';
import { SettingsPage, SettingsSection } from '../../../components/settings/index.ts';
import { PlatformCard } from './PlatformCard.tsx';
import { useMessagingState } from './use-messaging-state.ts';

/**
 * Decides which cards exist as well as their order: a platform missing here would not be shown.
 */
const CARD_ORDER: readonly PlatformId[] = ['slack', 'discord', 'telegram', 'whatsapp', 'lark'];

export function MessagingSettingsPage() {
  const { t } = useTranslation();
  // Asked for first, so that they are there when the cards decide which of their sections start open.
  const bindings = useAtomValue(messagingBindingsAtom);
  const state = useMessagingState();
  // No card is drawn while value is empty, so the cards can rely on runtime and telegram being
  // there.
  const { value, reload } = state;
  return (
    <SettingsPage id="messaging" needs={[state]}>
      <SettingsSection title={t('settings.messaging.platforms')} description={t('settings.messaging.intro')}>
        {value &&
          CARD_ORDER.map((id) => (
            <PlatformCard
              key={id}
              runtime={value.runtime[id]}
              bindings={bindings.filter(({ platform }) => platform === id)}
              telegram={value.telegram}
              onChanged={reload}
            />
          ))}
      </SettingsSection>
    </SettingsPage>
  );
}
