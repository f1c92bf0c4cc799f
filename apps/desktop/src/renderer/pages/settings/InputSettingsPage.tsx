import type { SendMessageKey } from '@velto/shared/config/types';
import { useTranslation } from 'react-i18next';
import { SettingsCard, SettingsMenuSelectRow, SettingsPage, SettingsSection } from '../../components/settings/index.ts';
import { useSetting } from '../../hooks/use-setting.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { isMac } from '../../lib/platform.ts';
import { StoredToggle } from './StoredToggle.tsx';

export function InputSettingsPage() {
  const { t } = useTranslation();
  const api = desktopApi();
  const capitals = useSetting({ initial: true, read: api.getAutoCapitalisation, write: api.setAutoCapitalisation });
  const spelling = useSetting({ initial: false, read: api.getSpellCheck, write: api.setSpellCheck });
  const sendKey = useSetting<SendMessageKey>({
    initial: 'enter',
    read: api.getSendMessageKey,
    write: api.setSendMessageKey,
  });
  return (
    <SettingsPage id="input" needs={[capitals, spelling, sendKey]}>
      <SettingsSection title={t('settings.input.typing')} description={t('settings.input.typingDesc')}>
        <SettingsCard>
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
        </SettingsCard>
      </SettingsSection>
      <SettingsSection title={t('settings.input.sending')} description={t('settings.input.sendingDesc')}>
        <SettingsCard>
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
        </SettingsCard>
      </SettingsSection>
    </SettingsPage>
  );
}
