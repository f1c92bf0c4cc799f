/*
 * Gives each workspace a row with its avatar colour and its theme. The two are stored differently:
 * the colours of all workspaces share one atom in the browser's store, while each theme is read
 * and written by workspace id through the desktop API. The menu options are built once for all
 * rows, with a first entry that means the workspace follows the application's theme.
 */
import type { Workspace } from '@velto/shared/config/types';
import { useTranslation } from 'react-i18next';
import { WorkspaceAvatar } from '../../../components/entities/avatars/WorkspaceAvatar.tsx';
import { workspaceAvatarColorsAtom } from '../../../atoms/appearance.ts';
import {
  SettingsCardSection,
  SettingsMenuSelect,
  SettingsRow,
  type SettingsMenuSelectOption,
} from '../../../components/settings/index.ts';
import { ColorPicker } from '../../../components/ui/pickers/color-picker.tsx';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useTheme } from '../../../context/ThemeContext.tsx';
import { useSetting } from '../../../hooks/use-setting.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useWorkspaceIcon } from '../../../lib/icons/index.ts';
import { PROJECT_COLOR_PALETTE } from '../../../lib/theme/project-colors.ts';
import { useStoredAtom } from './use-stored-atom.ts';

function AvatarColor({ workspace }: { workspace: Workspace }) {
  const { t } = useTranslation();
  const [colors, setColors] = useStoredAtom(workspaceAvatarColorsAtom);
  const icon = useWorkspaceIcon(workspace);
  // Takes this workspace's colour out of the shared record. Clearing then writes the others alone,
  // so the key goes away: { a: 'red', b: 'blue' } cleared for a becomes { b: 'blue' }.
  const { [workspace.id]: color, ...others } = colors;
  const label = t('settings.appearance.workspaceAvatarColor');
  // Without a colour of its own there is nothing to clear, so no onClear is passed. A change must
  // spread the other colours back in, or they would be lost.
  return (
    <ColorPicker
      value={color ?? ''}
      presets={PROJECT_COLOR_PALETTE}
      ariaLabel={label}
      clearLabel={t('settings.appearance.workspaceAvatarReset')}
      onChange={(next) => setColors({ ...others, [workspace.id]: next })}
      onClear={color ? () => setColors(others) : undefined}
      trigger={
        <button
          type="button"
          aria-label={label}
          title={label}
          className="hover:bg-fill-3 -m-1 flex shrink-0 rounded-md p-1"
        >
          <WorkspaceAvatar
            workspaceId={workspace.id}
            workspaceName={workspace.name}
            src={icon}
            className="size-5 rounded-sm"
          />
        </button>
      }
    />
  );
}

/**
 * Each row owns its setting, so one workspace's failure shows as an error on its own row.
 */
function WorkspaceRow({ workspace, options }: { workspace: Workspace; options: SettingsMenuSelectOption[] }) {
  const api = desktopApi();
  const theme = useSetting({
    initial: 'default',
    // 'default' exists only in the menu: a missing theme is read as 'default', and choosing
    // 'default' is written as null.
    read: async () => (await api.getWorkspaceColorTheme(workspace.id)) ?? 'default',
    write: async (chosen) => {
      const themeId = chosen === 'default' ? null : chosen;
      // Storing comes first. If it fails the await throws, and no window is told of a theme that
      // was not kept.
      await api.setWorkspaceColorTheme(workspace.id, themeId);
      // Reaches this window too.
      await api.broadcastWorkspaceTheme(workspace.id, themeId);
    },
  });
  const label = (
    <span className="flex items-center gap-2.5">
      <AvatarColor workspace={workspace} />
      {workspace.name}
    </span>
  );
  return (
    <SettingsRow label={label} error={theme.error}>
      <SettingsMenuSelect ariaLabel={workspace.name} value={theme.value} onValueChange={theme.set} options={options} />
    </SettingsRow>
  );
}

export function WorkspaceLooks({ themes }: { themes: SettingsMenuSelectOption[] }) {
  const { t } = useTranslation();
  const { workspaces } = useAppShellContext();
  const { colorTheme } = useTheme();
  // In this menu 'default' means following the application's theme, so the preset with the same id
  // must go or the value would appear twice.
  const presets = themes.filter(({ value }) => value !== 'default');
  // Finds nothing while the presets are still loading, and also when the application's own theme
  // is 'default', since that preset was just removed. The entry then reads without a theme name.
  const inherited = presets.find(({ value }) => value === colorTheme)?.label;
  const label = inherited
    ? t('settings.appearance.useDefaultWithTheme', { theme: inherited })
    : t('settings.appearance.useDefault');
  const options = [{ value: 'default', label }, ...presets];
  return (
    <SettingsCardSection
      title={t('settings.appearance.workspaces')}
      description={t('settings.appearance.workspacesDesc')}
    >
      {workspaces.map((workspace) => (
        <WorkspaceRow key={workspace.id} workspace={workspace} options={options} />
      ))}
    </SettingsCardSection>
  );
}
