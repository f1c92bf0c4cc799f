/*
 * Offers enabling, disabling and deleting for all selected automations at once. Both entries go
 * through runAll, which clears the selection, handles the automations one after another and then
 * reports how many succeeded and the first failure.
 */
import { StyledDropdownMenuSeparator } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { Power, PowerOff, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useActionRegistry } from '../../actions/registry.tsx';
import { automationsAtom } from '../../atoms/entities/automations.ts';
import { automationSelection } from '../../atoms/entities/entity-selection.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { confirm } from '../ui/confirm.ts';
import { MenuEntry } from '../ui/menu-entry.tsx';
import { toast } from '../ui/toaster.tsx';
import { automationCalls } from './use-automations.ts';
import { failWith } from '../ui/show-failure.ts';

const { useSelection } = automationSelection;

export function BatchAutomationMenu() {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const { isSelected } = useSelection();
  const { execute } = useActionRegistry();
  // Taken from the loaded automations, so a selected id that no longer exists is not counted.
  const selected = useAtomValue(automationsAtom).filter(({ id }) => isSelected(id));
  // A mixed selection counts as not enabled, so the first toggle enables all and the next disables
  // them. The length test is needed because every() is true for an empty list.
  const areEnabled = selected.length > 0 && selected.every(({ enabled }) => enabled);
  const total = selected.length;

  const runAll = async (doneKey: string, act: (calls: ReturnType<typeof automationCalls>) => Promise<unknown>) => {
    // The selection can be cleared at once, because selected and total keep the values of the
    // render in which the entry was clicked.
    execute('navigator.clearSelection');
    const failures: unknown[] = [];
    // From the end and one at a time: a deletion moves the later ones up.
    for (const automation of selected.toSorted((a, b) => b.matcherIndex - a.matcherIndex)) {
      // Indexes 1, 4 and 2 run as 4, 2, 1. A failure is collected here and doesn't stop the rest.
      await act(automationCalls(activeWorkspaceId, automation)).catch((failure) => failures.push(failure));
    }
    // With 5 selected and 2 failures, the toast counts 3 and the first of the failures is shown
    // too. If all fail, there is no success toast.
    if (failures.length < total) toast(t(doneKey, { total: total - failures.length }));
    if (failures.length > 0) failWith(t('toast.actionFailed'))(failures[0]);
  };
  const toggle = () =>
    runAll(areEnabled ? 'automations.batchDisabled' : 'automations.batchEnabled', (calls) =>
      calls.setEnabled(!areEnabled),
    );
  const askAndDelete = async () => {
    const question = {
      title: t('dialog.deleteAutomationsBatch.title', { total }),
      description: t('dialog.cannotBeUndone'),
    };
    if (!(await confirm({ ...question, confirmLabel: t('common.delete'), destructive: true }))) return;
    await runAll('automations.batchDeleted', (calls) => calls.remove());
  };
  const toggleLabel = t(areEnabled ? 'automations.menuDisableAll' : 'automations.menuEnableAll');
  return (
    <>
      <div className="text-muted px-2 py-1 text-sm">{t('multiSelect.selected.automation', { total })}</div>
      <StyledDropdownMenuSeparator />
      <MenuEntry icon={areEnabled ? PowerOff : Power} label={toggleLabel} onClick={toggle} />
      <StyledDropdownMenuSeparator />
      <MenuEntry icon={Trash2} label={t('common.delete')} variant="destructive" onClick={askAndDelete} />
    </>
  );
}
