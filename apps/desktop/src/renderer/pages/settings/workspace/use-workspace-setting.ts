/*
 * Ties one field of the active workspace's settings to a Setting that can be read and written.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useSetting, type Setting } from '../../../hooks/use-setting.ts';
import { desktopApi, type WorkspaceSettings } from '../../../lib/desktop-api.ts';

type ValueOf<Key extends keyof WorkspaceSettings> = NonNullable<WorkspaceSettings[Key]>;

/** One field of the window's workspace. An empty text takes it out of the file. */
export function useWorkspaceSetting<Key extends keyof WorkspaceSettings>(
  key: Key,
  fallback: ValueOf<Key>,
): Setting<ValueOf<Key>> {
  const { activeWorkspaceId: id } = useAppShellContext();
  return useSetting<ValueOf<Key>>({
    initial: fallback,
    // Missing settings are an error, a missing field is not: that one takes the fallback.
    read: async () => {
      const settings = await desktopApi().getWorkspaceSettings(id);
      if (!settings) throw new Error(i18n.t('settings.workspace.unreadable'));
      return settings[key] ?? fallback;
    },
    // Null stands for removal, so after clearing a text the next read gives the fallback again.
    write: (value) => desktopApi().updateWorkspaceSetting(id, key, value === '' ? null : value),
  });
}
