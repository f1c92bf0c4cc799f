/*
 * Lays out the settings for typing and sending: two toggles, and a menu for the key that sends a
 * message. Each is tied to one stored setting through useSwitch, and all three are passed to the
 * page as what it needs.
 */
import type { SendMessageKey } from '@velto/shared/config/types';
import { useTranslation } from 'react-i18next';
import { SettingsCardSection, SettingsMenuSelectRow, SettingsPage } from '../../components/settings/index.ts';
import { useSwitch } from '../../hooks/use-switch.ts';
import { isMac } from '../../lib/platform.ts';
import { StoredToggle } from './StoredToggle.tsx';

export function InputSettingsPage() {
  const { t } = useTranslation();
  // The names given to useSwitch select the stored settings. The whole object goes to
  // StoredToggle, which is why its value and setter are not taken apart here.
  const capitals = useSwitch('autoCapitalisation');
  const spelling = useSwitch('spellCheck');
  // Holds one of two values rather than on or off, so it drives the menu through value and set.
  // "cmd-enter" is stored on each platform; only its label differs, naming Cmd on a Mac and Ctrl
  // elsewhere.
  const sendKey = useSwitch('sendMessageKey');
  // A setting added to this page belongs in needs too, beside its row.
  return (
    <SettingsPage id="input" needs={[capitals, spelling, sendKey]}>
      <SettingsCardSection title={t('settings.input.typing')} description={t('settings.input.typingDesc')}>
        <StoredToggle
          setting={capitals}
          label={t('settings.input.autoCapitalisation')}
          description={t('settings.input.autoCapitalisationDesc')}
        />
        <StoredToggle
          setting={spelling}
          label={t('settings.input.spellCheck')}
          description={t('settings.input.spellCheckDesc')}
        />
      </SettingsCardSection>
      <SettingsCardSection title={t('settings.input.sending')} description={t('settings.input.sendingDesc')}>
        <SettingsMenuSelectRow<SendMessageKey>
          label={t('settings.input.sendMessageWith')}
          description={t('settings.input.sendMessageWithDesc')}
          value={sendKey.value}
          onValueChange={sendKey.set}
          options={[
            { value: 'enter', label: t('settings.input.enterKey'), description: t('settings.input.enterKeyDesc') },
            {
              value: 'cmd-enter',
              label: t(isMac ? 'settings.input.cmdEnterKey' : 'settings.input.ctrlEnterKey'),
              description: t('settings.input.cmdEnterKeyDesc'),
            },
          ]}
        />
      </SettingsCardSection>
    </SettingsPage>
  );
}
