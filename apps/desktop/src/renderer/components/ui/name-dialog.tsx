import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { RenameDialog } from './rename-dialog.tsx';
import { failWith } from './show-failure.ts';

interface NameDialogProps {
  title: string;
  initialValue?: string;
  confirmLabel?: string;
  placeholder?: string;
  /** A blank name is one too. */
  isOptional?: boolean;
  failureTitle?: string;
  /** Is given the trimmed name. If it fails, the dialog stays for another try. */
  onSave: (name: string) => Promise<unknown>;
  onClose: () => void;
}

/** Asks for a name and stores it. Open for as long as it is mounted. */
export function NameDialog({ initialValue = '', failureTitle, onSave, onClose, ...texts }: NameDialogProps) {
  const { t } = useTranslation();
  const [name, setName] = useState(initialValue);
  const [isSaving, setSaving] = useState(false);
  const fail = (error: unknown) => {
    setSaving(false);
    failWith(failureTitle ?? t('toast.actionFailed'))(error);
  };
  const save = () => {
    setSaving(true);
    onSave(name.trim()).then(onClose, fail);
  };
  return (
    <RenameDialog
      {...texts}
      open
      busy={isSaving}
      value={name}
      onValueChange={setName}
      onOpenChange={() => !isSaving && onClose()}
      onSubmit={save}
    />
  );
}
