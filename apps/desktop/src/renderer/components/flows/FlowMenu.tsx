/*
 * Lists the entries for acting on one flow, without a menu around them, so that a caller can set
 * them into its own and add others. The work is done by the callbacks passed in.
 */
import { StyledDropdownMenuSeparator } from '@velto/ui';
import { CalendarClock, Copy, History, Pencil, Play, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { MenuEntry } from '../ui/menu-entry.tsx';

/**
 * None of the callbacks takes an argument, so each must already be bound to its flow.
 */
export interface FlowMenuActions {
  onRun?: () => void;
  onEdit?: () => void;
  onSchedule?: () => void;
  onOpenRuns?: () => void;
  onDuplicate?: () => void;
  onDelete?: () => void;
}

/** For a flow's row, where the list adds its folders, and for the title of its page. */
export function FlowMenu({ canRun, ...actions }: FlowMenuActions & { canRun: boolean }) {
  const { t } = useTranslation();
  // canRun governs both running and scheduling; the other entries don't depend on it. The
  // separator comes only when there is an action to delete.
  return (
    <>
      {canRun && <MenuEntry icon={Play} label={t('flows.run')} onClick={actions.onRun} />}
      <MenuEntry icon={Pencil} label={t('common.edit')} onClick={actions.onEdit} />
      {canRun && <MenuEntry icon={CalendarClock} label={t('flows.menuSchedule')} onClick={actions.onSchedule} />}
      <MenuEntry icon={History} label={t('flows.menuRuns')} onClick={actions.onOpenRuns} />
      <MenuEntry icon={Copy} label={t('automations.menuDuplicate')} onClick={actions.onDuplicate} />
      {actions.onDelete && <StyledDropdownMenuSeparator />}
      <MenuEntry icon={Trash2} label={t('common.delete')} variant="destructive" onClick={actions.onDelete} />
    </>
  );
}
