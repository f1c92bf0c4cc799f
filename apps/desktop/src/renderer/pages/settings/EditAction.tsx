import type { Workspace } from '@velto/shared/config/types';
import { useTranslation } from 'react-i18next';
import { EditButton, EditPopover, getEditConfig, type EditKind } from '../../components/edit-popover/EditPopover.tsx';

/** A section's way to change its file: by telling an agent, or by hand. */
export function EditAction({ kind, path }: { kind: EditKind; path?: Workspace | string | null }) {
  const { t } = useTranslation();
  if (!path) return null;
  const config = getEditConfig(kind, path);
  const secondaryAction = { label: t('common.editFile'), filePath: config.context.filePath };
  return <EditPopover {...config} trigger={<EditButton variant="outline" />} secondaryAction={secondaryAction} />;
}
