/*
 * Draws the context menu for a multiple selection, from two hooks: one sums up what the selected
 * sessions share, the other supplies the actions. The summary picks between opposite entries, and
 * the actions read the selection themselves when clicked, so no ids are passed to them here.
 */
import { DropdownMenuLabel, StyledDropdownMenuSeparator } from '@velto/ui';
import { Archive, ArchiveRestore, Flag, FlagOff, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { OrganiseItems, SendToWorkspaceItem } from '../../chat/session-menu/session-menu-items.tsx';
import { MenuEntry } from '../../ui/menu-entry.tsx';
import { useSelectionSummary, useSessionBatch } from './use-session-batch.ts';

/** The menu of a row that is one of several selected ones. */
export function BatchSessionMenu() {
  const { t } = useTranslation();
  // areFlagged and areArchived are true just when every session known has the mark. With two of
  // three flagged, the menu therefore offers to flag all.
  const summary = useSelectionSummary();
  const batch = useSessionBatch();
  return (
    <>
      <DropdownMenuLabel>{t('multiSelect.selected.session', { total: summary.ids.length })}</DropdownMenuLabel>
      <StyledDropdownMenuSeparator />
      <OrganiseItems {...summary} {...batch} />
      {summary.areFlagged ? (
        <MenuEntry icon={FlagOff} label={t('sessionMenu.unflagAll')} onClick={batch.unflag} />
      ) : (
        <MenuEntry icon={Flag} label={t('sessionMenu.flagAll')} onClick={batch.flag} />
      )}
      {summary.areArchived ? (
        <MenuEntry icon={ArchiveRestore} label={t('sessionMenu.unarchive')} onClick={batch.unarchive} />
      ) : (
        <MenuEntry icon={Archive} label={t('sessionMenu.archive')} onClick={batch.archive} />
      )}
      <SendToWorkspaceItem sessionIds={summary.ids} />
      <StyledDropdownMenuSeparator />
      <MenuEntry icon={Trash2} variant="destructive" label={t('common.delete')} onClick={() => void batch.remove()} />
    </>
  );
}
