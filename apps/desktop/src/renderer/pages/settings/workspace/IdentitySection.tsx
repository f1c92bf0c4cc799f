/*
 * The general section of a workspace's settings, where its name and icon are changed. The name is
 * a setting handed in by the page, while the icon is written straight to the workspace as an image
 * file. Both paths end by refreshing the app's list of workspaces, so that what is shown elsewhere
 * from that list can follow.
 */
import { Spinner } from '@velto/ui';
import { useRef, useState, type ChangeEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { WorkspaceAvatar } from '../../../components/entities/avatars/WorkspaceAvatar.tsx';
import { SettingsCard, SettingsRow, SettingsSection } from '../../../components/settings/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { NameDialog } from '../../../components/ui/name-dialog.tsx';
import { toast } from '../../../components/ui/toaster.tsx';
import { useActiveWorkspace, useAppShellContext } from '../../../context/AppShellContext.tsx';
import { showSettingFailure, type Setting } from '../../../hooks/use-setting.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useWorkspaceIcon } from '../../../lib/icons/index.ts';
import { toBase64 } from '../../../lib/to-base64.ts';

/**
 * Serves both as the file picker's filter and as the check on what was picked. A type that isn't
 * listed gives undefined, which Partial makes the compiler point out.
 */
const ICON_EXTENSIONS: Partial<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/svg+xml': 'svg',
  'image/webp': 'webp',
  'image/gif': 'gif',
};

/**
 * The file input is hidden; the button clicks it through the ref.
 */
function IconRow() {
  const { t } = useTranslation();
  const { activeWorkspaceId, onRefreshWorkspaces } = useAppShellContext();
  const workspace = useActiveWorkspace();
  const icon = useWorkspaceIcon(workspace);
  const picker = useRef<HTMLInputElement>(null);
  const [isUploading, setUploading] = useState(false);
  const upload = async ({ target }: ChangeEvent<HTMLInputElement>) => {
    // Taken before the input is cleared, since clearing it also empties its list of files.
    const file = target.files?.[0];
    // Or the same file could not be picked again.
    target.value = '';
    if (!file) return;
    // The accept attribute is only a hint to the file dialog, so another type can still get here.
    // It is refused before anything is read.
    const extension = ICON_EXTENSIONS[file.type];
    if (!extension)
      return void toast.error(t('toast.failedToSaveSetting'), { description: t('settings.workspace.iconDesc') });
    setUploading(true);
    // A PNG is written as "./icon.png". The refresh waits for the write, and the catch covers all
    // the steps, so the button is released after a failure too.
    await toBase64(file)
      .then((base64) => desktopApi().writeWorkspaceImage(activeWorkspaceId, `./icon.${extension}`, base64, file.type))
      .then(onRefreshWorkspaces)
      .catch(showSettingFailure);
    setUploading(false);
  };
  return (
    <SettingsRow label={t('settings.workspace.icon')} description={t('settings.workspace.iconDesc')}>
      <WorkspaceAvatar
        workspaceId={activeWorkspaceId}
        workspaceName={workspace?.name}
        src={icon}
        className="size-7 rounded-md"
        fallbackClassName="text-base"
      />
      <input
        ref={picker}
        hidden
        type="file"
        accept={Object.keys(ICON_EXTENSIONS).join(',')}
        onChange={(event) => void upload(event)}
      />
      <Button variant="outline" size="sm" disabled={isUploading} onClick={() => picker.current?.click()}>
        {isUploading && <Spinner />}
        {t('settings.browse')}
      </Button>
    </SettingsRow>
  );
}

/**
 * The dialog is mounted only while renaming, so each opening starts from the name as it is then.
 */
export function IdentitySection({ name }: { name: Setting<string> }) {
  const { t } = useTranslation();
  const { onRefreshWorkspaces } = useAppShellContext();
  const [isRenaming, setRenaming] = useState(false);
  const rename = async (text: string) => {
    // The workspaces are refreshed only if set reports success.
    if (await name.set(text)) await onRefreshWorkspaces();
  };
  return (
    <SettingsSection title={t('settings.app.general')}>
      <SettingsCard>
        <SettingsRow label={t('common.name')} description={name.value || t('settings.workspace.untitled')}>
          <Button variant="outline" size="sm" onClick={() => setRenaming(true)}>
            {t('common.rename')}
          </Button>
        </SettingsRow>
        <IconRow />
      </SettingsCard>
      {isRenaming && (
        <NameDialog
          title={t('common.rename')}
          initialValue={name.value}
          onSave={rename}
          onClose={() => setRenaming(false)}
        />
      )}
    </SettingsSection>
  );
}
