/*
 * The sections of the workspace page for permission modes, the working directory with local MCP,
 * and the default sources. Each gets its settings from the page and stores a change at once,
 * without a save step. Lists are never changed in place: a toggle builds a new list and hands it
 * to set. The sources section also removes slugs of deleted sources from the stored list when it
 * mounts, and then reloads the setting.
 */
import { PERMISSION_MODE_ORDER, type PermissionMode } from '@velto/shared/permissions/mode-types';
import { IconButton } from '@velto/ui';
import { X } from 'lucide-react';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { MODE_KEYS, ModeIcon } from '../../../components/chat-input/index.ts';
import { SourceAvatar } from '../../../components/entities/avatars/SourceAvatar.tsx';
import { ServerDirectoryBrowser } from '../../../components/server-directory/ServerDirectoryBrowser.tsx';
import {
  SettingsCard,
  SettingsCardSection,
  SettingsMenuSelectRow,
  SettingsRow,
  SettingsSection,
  SettingsToggle,
} from '../../../components/settings/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useDirectoryPicker } from '../../../hooks/desktop/use-directory-picker.ts';
import { useRemoteHost } from '../../../hooks/desktop/use-transport-connection-state.ts';
import type { Setting } from '../../../hooks/use-setting.ts';
import { useSources } from '../../../hooks/use-workspace-entities.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { StoredToggle } from '../StoredToggle.tsx';

/**
 * With a single mode there would be nothing to cycle to.
 */
const FEWEST_CYCLING_MODES = 2;

export function ModeSections({ mode, cycle }: { mode: Setting<PermissionMode>; cycle: Setting<PermissionMode[]> }) {
  const { t } = useTranslation();
  // A stored list that is too short, such as the empty fallback, counts as all modes, and the
  // toggles show it so.
  const cycling = cycle.value.length >= FEWEST_CYCLING_MODES ? cycle.value : PERMISSION_MODE_ORDER;
  const options = PERMISSION_MODE_ORDER.map((value) => ({
    value,
    label: t(MODE_KEYS[value].name),
    description: t(MODE_KEYS[value].description),
    icon: <ModeIcon mode={value} />,
  }));
  // Starts from the modes in effect, not from the stored list, and keeps the fixed order. With
  // modes a, b, c and nothing stored, switching b off stores a and c. Those two toggles are then
  // disabled, as two is the fewest, while b can be switched on again.
  const setCycling = (changed: PermissionMode, isOn: boolean) =>
    void cycle.set(PERMISSION_MODE_ORDER.filter((each) => (each === changed ? isOn : cycling.includes(each))));
  return (
    <>
      <SettingsCardSection title={t('settings.permissions.title')}>
        <SettingsMenuSelectRow
          label={t('settings.workspace.defaultMode')}
          description={t('settings.workspace.defaultModeDesc')}
          value={mode.value}
          onValueChange={mode.set}
          options={options}
        />
      </SettingsCardSection>
      <SettingsCardSection title={t('settings.workspace.cycling')} description={t('settings.workspace.cyclingDesc')}>
        {options.map(({ value, label, description }) => (
          <SettingsToggle
            key={value}
            label={label}
            description={description}
            checked={cycling.includes(value)}
            disabled={cycling.includes(value) && cycling.length <= FEWEST_CYCLING_MODES}
            onCheckedChange={(isOn) => setCycling(value, isOn)}
          />
        ))}
      </SettingsCardSection>
    </>
  );
}

/**
 * A picked folder is stored through the picker's callback, and clearing it stores an empty text.
 */
export function AdvancedSection({ folder, localMcp }: { folder: Setting<string>; localMcp: Setting<boolean> }) {
  const { t } = useTranslation();
  // Set when the workspace runs on a remote host; it only changes the description of the local MCP
  // toggle.
  const server = useRemoteHost();
  const picker = useDirectoryPicker((path) => void folder.set(path));
  return (
    <SettingsSection title={t('settings.workspace.advanced')}>
      <SettingsCard>
        <SettingsRow
          label={t('settings.workspace.workingDirectory')}
          description={folder.value || t('settings.workspace.noWorkingDirectory')}
        >
          {folder.value && <IconButton icon={<X />} label={t('common.clear')} onClick={() => void folder.set('')} />}
          <Button variant="outline" size="sm" onClick={() => void picker.pickDirectory()}>
            {t('settings.browse')}
          </Button>
        </SettingsRow>
        <StoredToggle
          setting={localMcp}
          label={t('settings.workspace.localMcp')}
          description={
            server ? t('settings.workspace.localMcpDescRemote', { server }) : t('settings.workspace.localMcpDesc')
          }
        />
      </SettingsCard>
      <ServerDirectoryBrowser
        open={picker.showServerBrowser}
        mode={picker.serverBrowserMode}
        initialPath={folder.value || undefined}
        onSelect={picker.confirmServerBrowser}
        onCancel={picker.cancelServerBrowser}
      />
    </SettingsSection>
  );
}

/** From a list of its own asking: the window's may lack a source that was just added. */
async function forgetDeletedSources(workspaceId: string): Promise<void> {
  const api = desktopApi();
  const [settings, sources] = await Promise.all([api.getWorkspaceSettings(workspaceId), api.getSources(workspaceId)]);
  // Settings that couldn't be read count as an empty list, so nothing is written for them.
  const saved = settings?.enabledSourceSlugs ?? [];
  const kept = saved.filter((slug) => sources.some(({ config }) => config.slug === slug));
  // With a and b saved and only a and c existing, a is kept and written. The saved list goes along
  // as the state that the change is based on. If no slug was dropped, there is no write.
  if (kept.length < saved.length) await api.updateWorkspaceSetting(workspaceId, 'enabledSourceSlugs', kept, saved);
}

/**
 * Shows one toggle for each source of the workspace.
 */
export function SourcesSection({ slugs }: { slugs: Setting<string[]> }) {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const { sources } = useSources(activeWorkspaceId);
  const { value: chosen, reload } = slugs;
  // Runs again for another workspace. The reload must keep its identity between renders, or each
  // one would start the cleanup anew. If the cleanup fails, the error is reported and the reload
  // is skipped.
  useEffect(() => void forgetDeletedSources(activeWorkspaceId).then(reload, reportError), [activeWorkspaceId, reload]);
  // Comes after the effect, so the cleanup runs even when there is no source left to show.
  if (sources.length === 0) return null;
  return (
    <SettingsCardSection
      title={t('settings.workspace.defaultSources')}
      description={t('settings.workspace.defaultSourcesDesc')}
    >
      {sources.map((source) => {
        const { slug, name } = source.config;
        const label = (
          <span className="flex items-center gap-2">
            <SourceAvatar source={source} size="sm" />
            {name}
          </span>
        );
        // Edits the chosen list and doesn't rebuild it from the rows, so a slug without a row here
        // is kept.
        const toggle = (isOn: boolean) =>
          void slugs.set(isOn ? [...chosen, slug] : chosen.filter((each) => each !== slug));
        return <SettingsToggle key={slug} label={label} checked={chosen.includes(slug)} onCheckedChange={toggle} />;
      })}
    </SettingsCardSection>
  );
}
