/*
 * Renders a grid of buttons, one for each kind of tool that can be made. Connectors and skills
 * open a panel through an atom, while flows and automations go through the shell.
 */
import { useSetAtom } from 'jotai';
import { Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { airPanelAtom } from '../../../../atoms/air.ts';
import { NEW_FLOW } from '../../../../atoms/flows.ts';
import { useAppShellContext } from '../../../../context/AppShellContext.tsx';
import { navigate, routes } from '../../../../lib/navigate.ts';
import { Button } from '../../../ui/button.tsx';

/** Leads to the forms that make new tools. Those of flows and automations are pages of the shell. */
export function AirCreate({ onChoose }: { onChoose: () => void }) {
  const { t } = useTranslation();
  const openPanel = useSetAtom(airPanelAtom);
  const { openAddAutomation } = useAppShellContext();
  // Each key serves as both label and React key, and the order here is the order of the buttons.
  // Automations fall back to the catalog page when the shell offers no way to add one directly.
  const forms = {
    'air.create.connector': () => openPanel('connectors'),
    'air.create.skill': () => openPanel('skills'),
    'air.create.flow': () => navigate(routes.view.flowEdit(NEW_FLOW)),
    'air.create.automation': openAddAutomation ?? (() => navigate(routes.view.automationsCatalog())),
  };
  return (
    <div className="border-line grid shrink-0 grid-cols-2 border-t p-1.5">
      {Object.entries(forms).map(([labelKey, open]) => (
        <Button
          key={labelKey}
          variant="ghost"
          size="sm"
          className="justify-start px-2 font-normal"
          onClick={() => {
            // Runs first, so that whatever the caller closes here cannot undo what is opened next.
            onChoose();
            open();
          }}
        >
          <Plus />
          <span className="truncate">{t(labelKey)}</span>
        </Button>
      ))}
    </div>
  );
}
