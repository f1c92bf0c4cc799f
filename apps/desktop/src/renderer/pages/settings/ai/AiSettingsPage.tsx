/*
 * Composes the AI settings page for the scope it stands in. In workspace scope it shows only the
 * overrides of the active workspace; in any other scope it shows the credential warning, the
 * defaults, the connections and the performance switches. The sections take no props, so each
 * fetches its own data from context or the desktop API.
 */
import { useTranslation } from 'react-i18next';
import { SettingsPage, SettingsSection } from '../../../components/settings/index.ts';
import { useActiveWorkspace, useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useSettingsScope } from '../../../context/SettingsScopeContext.ts';
import { ConnectionsSection } from './ConnectionsSection.tsx';
import { CredentialHealthBanner } from './CredentialHealthBanner.tsx';
import { DefaultsSection } from './DefaultsSection.tsx';
import { PerformanceSection } from './PerformanceSection.tsx';
import { WorkspaceOverrideCard } from './WorkspaceOverrideCard.tsx';

/** Of the window's workspace only: its server may know no other. */
function OverridesSection() {
  const { t } = useTranslation();
  const { llmConnections } = useAppShellContext();
  const workspace = useActiveWorkspace();
  // Without an active workspace the heading still stands, with nothing below it.
  return (
    <SettingsSection title={t('settings.ai.overrides')} description={t('settings.ai.overridesDesc')}>
      {workspace && <WorkspaceOverrideCard workspace={workspace} llmConnections={llmConnections} />}
    </SettingsSection>
  );
}

export function AiSettingsPage() {
  return (
    <SettingsPage id="ai">
      {useSettingsScope() === 'workspace' ? (
        <OverridesSection />
      ) : (
        <>
          <CredentialHealthBanner />
          <DefaultsSection />
          <ConnectionsSection />
          <PerformanceSection />
        </>
      )}
    </SettingsPage>
  );
}
