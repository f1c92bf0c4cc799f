import { Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { SettingsCard, SettingsPage, SettingsRow, SettingsSection } from '../../../components/settings/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { useActiveWorkspace } from '../../../context/AppShellContext.tsx';
import { useWorkspaceRemoval } from '../../../hooks/use-workspace-removal.ts';
import { IdentitySection } from './IdentitySection.tsx';
import { useWorkspaceSetting } from './use-workspace-setting.ts';
import { AdvancedSection, ModeSections, SourcesSection } from './workspace-sections.tsx';

function RemovalSection() {
  const { t } = useTranslation();
  const workspace = useActiveWorkspace();
  const remove = useWorkspaceRemoval();
  return (
    <SettingsSection variant="danger" title={t('workspace.removeWorkspace')}>
      <SettingsCard>
        <SettingsRow label={workspace?.name} description={t('settings.workspace.removeDesc')}>
          <Button
            variant="outline"
            size="sm"
            className="text-destructive-ink"
            onClick={() => workspace && remove(workspace)}
          >
            <Trash2 />
            {t('common.delete')}
          </Button>
        </SettingsRow>
      </SettingsCard>
    </SettingsSection>
  );
}

export function WorkspaceSettingsPage() {
  const name = useWorkspaceSetting('name', '');
  const mode = useWorkspaceSetting('permissionMode', 'ask');
  const cycle = useWorkspaceSetting('cyclablePermissionModes', []);
  const folder = useWorkspaceSetting('workingDirectory', '');
  const localMcp = useWorkspaceSetting('localMcpEnabled', true);
  const sourceSlugs = useWorkspaceSetting('enabledSourceSlugs', []);
  return (
    <SettingsPage id="workspace" needs={[name, mode, cycle, folder, localMcp, sourceSlugs]}>
      <IdentitySection name={name} />
      <ModeSections mode={mode} cycle={cycle} />
      <AdvancedSection folder={folder} localMcp={localMcp} />
      <SourcesSection slugs={sourceSlugs} />
      <RemovalSection />
    </SettingsPage>
  );
}
