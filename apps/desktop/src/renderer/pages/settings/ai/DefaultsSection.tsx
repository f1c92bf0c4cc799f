/*
 * Lets the user choose the default connection, its model and the default thinking level. The first
 * two come from the shared connection list and are written through the connection-change hook,
 * whereas the thinking level is a setting of its own, read and written here. The model row always
 * edits the connection shown in the row above it, so switching the connection also switches the
 * model options.
 */
import { DEFAULT_THINKING_LEVEL } from '@velto/shared/config/models/thinking';
import { useTranslation } from 'react-i18next';
import { SettingsCardSection, SettingsMenuSelectRow } from '../../../components/settings/index.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useSetting } from '../../../hooks/use-setting.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { getConnectionOptions, getModelOptionsForConnection, getThinkingOptions } from './describe-connection.ts';
import { useConnectionChange } from './use-connection-change.ts';

export function DefaultsSection() {
  const { t } = useTranslation();
  const api = desktopApi();
  const { llmConnections } = useAppShellContext();
  const { change } = useConnectionChange();
  const thinking = useSetting({
    initial: DEFAULT_THINKING_LEVEL,
    read: () => api.getDefaultThinkingLevel(),
    write: (level) => api.setDefaultThinkingLevel(level),
  });
  // If none is marked as default, the first one stands in. With an empty list this is undefined,
  // both connection rows disappear and only the thinking level remains.
  const connection = llmConnections.find(({ isDefault }) => isDefault) ?? llmConnections[0];
  return (
    <SettingsCardSection title={t('common.default')} description={t('settings.ai.defaultDesc')}>
      {connection && (
        <SettingsMenuSelectRow
          label={t('onboarding.connection')}
          value={connection.slug}
          options={getConnectionOptions(llmConnections)}
          onValueChange={(slug) => change(api.setDefaultLlmConnection(slug))}
        />
      )}
      {connection && (
        <SettingsMenuSelectRow
          label={t('onboarding.model')}
          value={connection.defaultModel ?? ''}
          placeholder={connection.defaultModel}
          options={getModelOptionsForConnection(connection)}
          onValueChange={(defaultModel) => change(api.saveLlmConnection({ slug: connection.slug, defaultModel }))}
        />
      )}
      <SettingsMenuSelectRow
        label={t('thinking.title')}
        description={thinking.error}
        value={thinking.value}
        options={getThinkingOptions()}
        onValueChange={(level) => void thinking.set(level)}
      />
    </SettingsCardSection>
  );
}
