import { useAtomValue } from 'jotai';
import { Fragment, memo } from 'react';
import { DEFAULT_NAVIGATION_STATE } from '../../../../shared/navigation-state.ts';
import { focusedPanelIdAtom, panelStackAtom } from '../../../atoms/panel-stack.ts';
import { MainContentPanel } from './MainContentPanel.tsx';
import { PanelResizeSash } from './PanelResizeSash.tsx';
import { PanelSlot } from './PanelSlot.tsx';

/** The open panels side by side. */
export const PanelStack = memo(function PanelStack() {
  const panels = useAtomValue(panelStackAtom);
  const focusedId = useAtomValue(focusedPanelIdAtom);
  const isOnly = panels.length === 1;
  return (
    <div className="flex min-w-0 flex-1 overflow-x-auto overflow-y-hidden">
      {panels.map((entry, index) => (
        <Fragment key={entry.id}>
          {index > 0 && <PanelResizeSash leftIndex={index - 1} rightIndex={index} />}
          <PanelSlot entry={entry} isOnly={isOnly} isFocused={isOnly || entry.id === focusedId} />
        </Fragment>
      ))}
      {panels.length === 0 && (
        <section className="bg-paper flex min-w-0 flex-1 flex-col">
          <MainContentPanel state={DEFAULT_NAVIGATION_STATE} />
        </section>
      )}
    </div>
  );
});
