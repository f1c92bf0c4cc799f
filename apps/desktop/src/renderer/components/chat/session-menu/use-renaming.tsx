/*
 * Holds the session being renamed in one state value, which both opens the dialog and feeds its
 * text field. The caller renders the returned dialog and opens it by calling the returned setter
 * with an id and the current name.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { RenameDialog } from '../../ui/rename-dialog.tsx';

export function useRenaming() {
  const { t } = useTranslation();
  const { onRenameSession } = useAppShellContext();
  // Undefined means closed; an absent name shows as an empty field.
  const [renamed, setRenamed] = useState<{ id: string; name?: string }>();
  const dialog = (
    <RenameDialog
      open={renamed !== undefined}
      onOpenChange={(open) => !open && setRenamed(undefined)}
      title={t('session.renameSession')}
      placeholder={t('session.enterSessionName')}
      value={renamed?.name ?? ''}
      onValueChange={(name) => setRenamed(renamed && { ...renamed, name })}
      onSubmit={() => {
        if (renamed?.name) onRenameSession(renamed.id, renamed.name.trim());
        setRenamed(undefined);
      }}
    />
  );
  return [dialog, setRenamed] as const;
}
