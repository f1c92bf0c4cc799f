/*
 * Shows the chosen entry in an iframe whose size can be dragged, under a header with its name, its
 * size and a zoom switch. The size lives in state and is also kept through `remember`, so it
 * survives a reload, while the zoom does not. `StageFrame` points the iframe at the address made
 * from the request, and the handles around it feed their drags back into the size.
 */
import { cn } from '@velto/ui';
import { useEffect, useRef, useState, type PointerEvent } from 'react';
import { Button } from '../../components/ui/button.tsx';
import { FilterChip } from '../../components/ui/display/filter-chip.tsx';
import { followDrag } from '../../components/ui/resize/follow-drag.ts';
import type { ComponentEntry } from '../registry/types.ts';
import { stageAddress, type StageRequest } from '../stage/stage-address.ts';
import { recall, remember } from './remembered.ts';

const DEFAULT_SIZE = { width: 800, height: 600 };
/**
 * Neither side goes below 100 pixels, so a drag cannot shrink the stage until it is lost; there is
 * no upper limit.
 */
const sizeOf = (width: number, height: number) => ({ width: Math.max(100, width), height: Math.max(100, height) });

/**
 * `x` and `y` are factors for the drag's distance: a 0 ignores that direction, so the right edge
 * changes the width alone and the corner changes both.
 */
const HANDLES = [
  { x: 1, y: 0, className: 'inset-y-0 -right-2 w-2 cursor-ew-resize' },
  { x: 0, y: 1, className: 'inset-x-0 -bottom-2 h-2 cursor-ns-resize' },
  { x: 1, y: 1, className: 'bg-line-strong -right-2.5 -bottom-2.5 size-2.5 cursor-nwse-resize' },
];

/**
 * Text that does not parse, or sides that are not numbers, yield the default size. Numbers pass
 * through `sizeOf`, so a stored 50 × 300 comes back as 100 × 300.
 */
function storedSize() {
  try {
    const { width, height } = JSON.parse(recall('previewSize') ?? '');
    return typeof width === 'number' && typeof height === 'number' ? sizeOf(width, height) : DEFAULT_SIZE;
  } catch {
    return DEFAULT_SIZE;
  }
}

/**
 * The effect depends on the request object, not on its content, so passing a new object navigates
 * the frame again. `zoom` is left out of its dependencies: changing the scale keeps the page and
 * the state within it.
 */
function StageFrame({ request, zoom }: { request: StageRequest; zoom: number }) {
  const frame = useRef<HTMLIFrameElement>(null);
  // Replaced, not set as `src`: each change would be a step of the browser's history.
  useEffect(() => frame.current?.contentWindow?.location.replace(stageAddress(request)), [request]);
  return (
    <iframe
      ref={frame}
      title="Stage"
      style={{ zoom }}
      className="bg-paper ring-line-strong size-full rounded-lg ring-1"
    />
  );
}

export function ComponentPreview({ entry, request }: { entry: ComponentEntry; request: StageRequest }) {
  const [size, setSize] = useState(storedSize);
  const [isLarge, setLarge] = useState(false);
  // A width fixed by the entry replaces the user's width for display only. `size` keeps the user's
  // own, which returns with the next entry that fixes none.
  const shown = { ...size, width: entry.stageWidth ?? size.width };
  // Adds the distance to the size held when the press began, so `x` and `y` must be measured from
  // the press and not from the last move. Starting at 800 × 600, a move of 50 and 30 on the right
  // edge gives 850 × 600.
  const resize = (press: PointerEvent<HTMLElement>, along: { x: number; y: number }) => {
    // Kept in a variable because `size` in this closure stays the one from the press; storing that
    // at the end would lose the drag.
    let reached = size;
    const move = (x: number, y: number) => {
      reached = sizeOf(size.width + x * along.x, size.height + y * along.y);
      setSize(reached);
    };
    followDrag(press, move, () => remember('previewSize', JSON.stringify(reached)));
  };
  const reset = () => {
    // Removing the stored entry, instead of storing the default, lets a later change of
    // `DEFAULT_SIZE` take effect.
    setSize(DEFAULT_SIZE);
    remember('previewSize', null);
  };
  // With a fixed width, the handles that move sideways are dropped and the bottom edge alone
  // remains.
  return (
    <main className="flex min-h-0 min-w-0 flex-1 flex-col">
      <header className="flex shrink-0 flex-wrap items-center gap-x-3 px-5 pt-3">
        <div className="min-w-0 flex-1 basis-60">
          <h2 className="text-md font-semibold">{entry.name}</h2>
          <p className="text-muted">{entry.description}</p>
        </div>
        <span className="text-faint tabular text-sm">
          {Math.round(shown.width)} × {Math.round(shown.height)}
        </span>
        <FilterChip active={isLarge} onClick={() => setLarge(!isLarge)}>
          150 %
        </FilterChip>
        <Button variant="ghost" size="sm" onClick={reset}>
          Reset
        </Button>
      </header>
      <div className="flex min-h-0 flex-1 overflow-auto p-5">
        <div className={cn('relative mx-auto shrink-0', entry.layout !== 'top' && 'my-auto')} style={shown}>
          <StageFrame request={request} zoom={isLarge ? 1.5 : 1} />
          {HANDLES.filter(({ x }) => !(x && entry.stageWidth)).map((handle) => (
            <div
              key={handle.className}
              className={cn('hover:bg-accent/40 absolute touch-none rounded-xs', handle.className)}
              onPointerDown={(press) => resize(press, handle)}
            />
          ))}
        </div>
      </div>
    </main>
  );
}
