/*
 * Lays out the menu entries for a single automation and ties each to a handler from its caller. It
 * decides nothing about the automation itself apart from how the enable entry looks.
 */
import { StyledDropdownMenuSeparator } from '@velto/ui';
import { Copy, FileCode, Pencil, Play, Power, PowerOff, Send, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { MenuEntry } from '../ui/menu-entry.tsx';

/**
 * Every handler is optional and is passed on as it is, undefined included. A caller can therefore
 * withhold an action, as the list does with sending when there is just one workspace.
 */
export interface AutomationMenuActions {
  onRename?: () => void;
  onToggleEnabled?: () => void;
  onTest?: () => void;
  onDuplicate?: () => void;
  onSendToWorkspace?: () => void;
  onEditJson?: () => void;
  onDelete?: () => void;
}

/** For an automation's row and for the title of its page. */
export function AutomationMenu({ enabled, ...actions }: AutomationMenuActions & { enabled: boolean }) {
  const { t } = useTranslation();
  // Label and icon name what a click will do, not the present state: an enabled automation gets
  // the disable text and PowerOff.
  const toggleLabel = t(enabled ? 'automations.menuDisable' : 'automations.menuEnable');
  return (
    <>
      <MenuEntry icon={Pencil} label={t('common.rename')} onClick={actions.onRename} />
      <MenuEntry icon={enabled ? PowerOff : Power} label={toggleLabel} onClick={actions.onToggleEnabled} />
      <MenuEntry icon={Play} label={t('automations.runTest')} onClick={actions.onTest} />
      <MenuEntry icon={Copy} label={t('automations.menuDuplicate')} onClick={actions.onDuplicate} />
      <MenuEntry icon={Send} label={t('sendToWorkspace.title')} onClick={actions.onSendToWorkspace} />
      <MenuEntry icon={FileCode} label={t('automations.menuEditConfiguration')} onClick={actions.onEditJson} />
      {actions.onDelete && <StyledDropdownMenuSeparator />}
      <MenuEntry icon={Trash2} label={t('common.delete')} variant="destructive" onClick={actions.onDelete} />
    </>
  );
}
