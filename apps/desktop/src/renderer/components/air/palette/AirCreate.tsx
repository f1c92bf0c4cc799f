/*
 * Draws a grid of buttons that open the forms for a connector, skill, flow or automation. A press
 * first tells the parent through onChoose, then opens the form. The flow's form is a route, while
 * the others come from the shell's context.
 */
import { Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { NEW_FLOW } from '../../../atoms/entities/flows.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { navigate, routes } from '../../../lib/navigate.ts';
import { Button } from '../../ui/button.tsx';

/** Leads to the shell's own forms for new tools. */
export function AirCreate({ onChoose }: { onChoose: () => void }) {
  const { t } = useTranslation();
  const { openAddSource, openAddSkill, openAddAutomation } = useAppShellContext();
  // The keys serve both as translation keys for the labels and as React keys, and their order is
  // the order of the buttons.
  const forms = {
    'air.create.connector': openAddSource,
    'air.create.skill': openAddSkill,
    'air.create.flow': () => navigate(routes.view.flowEdit(NEW_FLOW)),
    'air.create.automation': openAddAutomation,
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
            // The parent hears of the choice before the form opens, so it can put away what
            // surrounds the buttons first.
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
