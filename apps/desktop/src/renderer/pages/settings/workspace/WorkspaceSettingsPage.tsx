/*
 * The settings page of the active workspace. It makes one setting for each stored field, hands
 * them to the sections and lists them all as what the page needs. Reads and writes go through the
 * hook below, which binds a field to the workspace's id. The sections get the settings whole, so a
 * change made in one goes through the same object that the page waits for.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { SettingsCardSection, SettingsPage, SettingsRow } from '../../../components/settings/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { useActiveWorkspace, useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useSetting, type Setting } from '../../../hooks/use-setting.ts';
import { useWorkspaceRemoval } from '../../../hooks/use-workspace-removal.ts';
import { desktopApi, type WorkspaceSettings } from '../../../lib/desktop-api.ts';
import { IdentitySection } from './IdentitySection.tsx';
import { AdvancedSection, ModeSections, SourcesSection } from './workspace-sections.tsx';

/**
 * A field's type without null and undefined, since the fallback stands in for both.
 */
type ValueOf<Key extends keyof WorkspaceSettings> = NonNullable<WorkspaceSettings[Key]>;

/** One field of the window's workspace. An empty text takes it out of the file. */
function useWorkspaceSetting<Key extends keyof WorkspaceSettings>(
  key: Key,
  fallback: ValueOf<Key>,
): Setting<ValueOf<Key>> {
  const { activeWorkspaceId: id } = useAppShellContext();
  return useSetting<ValueOf<Key>>({
    initial: fallback,
    // Reads all the settings and picks one field, so each setting on the page asks for itself.
    read: async () => {
      const settings = await desktopApi().getWorkspaceSettings(id);
      // Answering with the fallback here would pass off settings that couldn't be read as
      // defaults.
      if (!settings) throw new Error(i18n.t('settings.workspace.unreadable'));
      // Only null and undefined give way to the fallback: a stored false stays false even where
      // the fallback is true.
      return settings[key] ?? fallback;
    },
    // Only an empty text becomes null. False and an empty list are written as they are.
    write: (value, basedOn) => desktopApi().updateWorkspaceSetting(id, key, value === '' ? null : value, basedOn),
  });
}

/**
 * Shows nothing when the hook offers no way to remove the workspace.
 */
function RemovalSection() {
  const { t } = useTranslation();
  const workspace = useActiveWorkspace();
  const remove = useWorkspaceRemoval();
  if (!remove) return null;
  return (
    <SettingsCardSection variant="danger" title={t('workspace.removeWorkspace')}>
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
    </SettingsCardSection>
  );
}

export function WorkspaceSettingsPage() {
  // The second argument is what the page shows for a field that isn't stored.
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
