/*
 * Turns an existing folder into a workspace: picking one fills in both the path and a suggested
 * name, which can then be edited before submitting. The name field appears only once there is a
 * folder.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { AddWorkspaceContainer, AddWorkspacePrimaryButton, BrowseButton, NameField } from './primitives.tsx';
import { useFolderPicker } from './use-folder-picker.tsx';
import type { StepProps } from './ChoiceStep.tsx';

export function OpenFolderStep({ isCreating, onBack, onCreate }: StepProps) {
  const { t } = useTranslation();
  const [folder, setFolder] = useState('');
  const [name, setName] = useState('');
  const { pick, browser } = useFolderPicker((path) => {
    setFolder(path);
    // Takes the last part of the path with either kind of slash, so '/data/notes' suggests
    // 'notes'. A path that ends in a slash, such as 'C:\', has an empty last part and is suggested
    // whole. Picking another folder replaces a name that was edited.
    setName(path.split(/[\\/]/).at(-1) || path);
  });
  return (
    <>
      <AddWorkspaceContainer
        title={t('workspace.openFolder')}
        description={t('workspace.openFolderDesc')}
        isBusy={isCreating}
        onBack={onBack}
        onSubmit={() => void onCreate(folder, name.trim())}
      >
        <div className="ring-line flex items-center gap-3 rounded-lg py-2 pr-2 pl-3 ring-1 ring-inset">
          <span className="text-muted min-w-0 flex-1 wrap-anywhere">{folder || t('workspace.noFolderSelected')}</span>
          <BrowseButton autoFocus onClick={pick} />
        </div>
        {folder && <NameField value={name} onChange={setName} />}
        <AddWorkspacePrimaryButton disabled={!folder || !name.trim()} loading={isCreating}>
          {t('common.open')}
        </AddWorkspacePrimaryButton>
      </AddWorkspaceContainer>
      {browser}
    </>
  );
}
