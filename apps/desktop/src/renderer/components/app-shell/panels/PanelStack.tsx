/*
 * Lays the stack of open panels out in one row, with a sash before every panel but the first. In
 * compact mode the stack is left aside: the caller says which entry is drawn and whether it is in
 * front.
 */
import { useAtomValue } from 'jotai';
import { Fragment, memo } from 'react';
import { DEFAULT_NAVIGATION_STATE } from '../../../../shared/navigation-state.ts';
import { focusedPanelIdAtom, panelStackAtom, type PanelStackEntry } from '../../../atoms/panel-stack.ts';
import { MainContentPanel } from './MainContentPanel.tsx';
import { PanelResizeSash } from './PanelResizeSash.tsx';
import { PanelSlot } from './PanelSlot.tsx';

interface PanelStackProps {
  /** A narrow window has room for one panel. */
  compact?: { shown?: PanelStackEntry; isInFront: boolean };
}

/** The open panels side by side. */
export const PanelStack = memo(function PanelStack({ compact }: PanelStackProps) {
  const stack = useAtomValue(panelStackAtom);
  // Compact without an entry gives an empty list, and the default page below is for wide windows
  // only, so nothing is drawn then.
  const panels = compact ? [compact.shown].filter((entry) => entry !== undefined) : stack;
  const focusedId = useAtomValue(focusedPanelIdAtom);
  // A panel that stands alone counts as focused in a wide window, even if the focused id names
  // another.
  const isOnly = panels.length === 1;
  return (
    <div className="flex min-w-0 flex-1 overflow-x-auto overflow-y-hidden">
      {panels.map((entry, index) => (
        <Fragment key={entry.id}>
          {index > 0 && <PanelResizeSash leftIndex={index - 1} rightIndex={index} />}
          <PanelSlot
            entry={entry}
            isOnly={isOnly}
            isFocused={compact ? compact.isInFront : isOnly || entry.id === focusedId}
            isCompact={Boolean(compact)}
          />
        </Fragment>
      ))}
      {!compact && panels.length === 0 && (
        <section className="bg-paper flex min-w-0 flex-1 flex-col">
          <MainContentPanel state={DEFAULT_NAVIGATION_STATE} />
        </section>
      )}
    </div>
  );
});
