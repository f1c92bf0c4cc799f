/*
 * Draws the seam between two neighbouring panels and turns a drag, an arrow key or a double click
 * into new proportions for the pair. During a drag the flex weights go straight onto the two DOM
 * siblings, and only the end of the drag writes to the panel stack atom. Keys and the double click
 * write there at once. Each path ends in one share for the left panel, from which both proportions
 * are worked out.
 */
import { useAtomValue, useSetAtom } from 'jotai';
import { useTranslation } from 'react-i18next';
import { panelStackAtom, resizePanelsAtom } from '../../../atoms/panel-stack.ts';
import { followDrag } from '../../ui/resize/follow-drag.ts';
import { ResizeGlow } from '../../ui/resize/resize-glow.tsx';
import { PANEL_MIN_WIDTH } from '../use-shell-layout.ts';

interface PanelResizeSashProps {
  leftIndex: number;
  rightIndex: number;
}

/** The left one's part of what both have; the right one's minimum counts more than the left one's. */
export function getLeftShare(leftWidth: number, rightWidth: number, delta: number): number {
  const total = leftWidth + rightWidth;
  // The order of the two bounds decides who gives way. At 600 and 600 px moved by -400, 200 is
  // raised to 440, so the share is 440 / 1200. At 400 and 400 px moved by -50, 440 is cut to 800 -
  // 440 = 360.
  const left = Math.max(leftWidth + delta, PANEL_MIN_WIDTH);
  return Math.min(left, total - PANEL_MIN_WIDTH) / total;
}

function setWeight(panel: Element | null, weight: number): void {
  if (panel instanceof HTMLElement) panel.style.flexGrow = String(weight);
}

const KEY_STEPS: Partial<Record<string, number>> = { ArrowLeft: -32, ArrowRight: 32 };

/** The seam between two panels, by which the user divides their room. */
export function PanelResizeSash({ leftIndex, rightIndex }: PanelResizeSashProps) {
  const { t } = useTranslation();
  const panels = useAtomValue(panelStackAtom);
  const resize = useSetAtom(resizePanelsAtom);
  const left = panels[leftIndex]?.proportion ?? 0.5;
  const combined = left + (panels[rightIndex]?.proportion ?? 0.5);
  const share = (leftShare: number) => {
    // The sum of both proportions stays as it was, so the other panels in the row keep their
    // weights.
    const leftProportion = combined * leftShare;
    resize({ leftIndex, rightIndex, leftProportion, rightProportion: combined - leftProportion });
  };
  const measure = (sash: HTMLElement) => {
    // The sash has to stand directly between its two panels in the DOM, for it finds them as its
    // siblings and not by their index.
    const widthOf = (panel: Element | null) => (panel ? panel.getBoundingClientRect().width : 0);
    return [widthOf(sash.previousElementSibling), widthOf(sash.nextElementSibling)] as const;
  };
  const start = (event: React.PointerEvent<HTMLDivElement>) => {
    const sash = event.currentTarget;
    const [leftWidth, rightWidth] = measure(sash);
    // Stays undefined until the first move, so a mere press stores nothing.
    let leftShare: number | undefined;
    // Stored at each move, the weights would redraw every open page and rewrite the address.
    const move = (distance: number) => {
      leftShare = getLeftShare(leftWidth, rightWidth, distance);
      setWeight(sash.previousElementSibling, combined * leftShare);
      setWeight(sash.nextElementSibling, combined * (1 - leftShare));
    };
    followDrag(event, move, () => leftShare !== undefined && share(leftShare));
  };
  const nudge = (event: React.KeyboardEvent<HTMLDivElement>) => {
    const step = KEY_STEPS[event.key];
    // Other keys have no step and keep their usual effect.
    if (!step) return;
    event.preventDefault();
    share(getLeftShare(...measure(event.currentTarget), step));
  };
  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={t('panel.resize')}
      aria-valuenow={Math.round((left / combined) * 100)}
      tabIndex={0}
      className="relative z-20 w-0 shrink-0 cursor-col-resize touch-none outline-none"
      onPointerDown={start}
      onDoubleClick={() => share(0.5)}
      onKeyDown={nudge}
    >
      <ResizeGlow />
    </div>
  );
}
