/*
 * Lays panels out in a row or column with a draggable line between neighbours. Shares act as
 * flex-grow on a zero basis, so panels divide the space by them alone. Moving a line changes only
 * the two panels beside it.
 */
import { cn } from '@velto/ui';
import { Children, Fragment, useRef, type ReactNode } from 'react';
import { ResizeLine } from './resize-line.tsx';

interface ResizablePanelGroupProps {
  /** Each child is a panel. */
  children: ReactNode;
  direction?: 'horizontal' | 'vertical';
  /** Each panel's share in percent. The caller keeps them, and may store them. */
  sizes: readonly number[];
  onSizesChange: (sizes: number[]) => void;
  minSize?: number;
  /** Names the lines for screen readers. */
  label: string;
  withHandle?: boolean;
  className?: string;
}

export function ResizablePanelGroup(props: ResizablePanelGroupProps) {
  const {
    children,
    direction = 'horizontal',
    sizes,
    onSizesChange,
    minSize = 10,
    label,
    withHandle,
    className,
  } = props;
  const group = useRef<HTMLDivElement>(null);
  const isRow = direction === 'horizontal';
  // The index is that of the panel after the line. The distance counts from the last call, so the
  // caller must pass each result back as sizes, or the next step starts from old shares.
  const resize = (index: number, distance: number) => {
    const length = isRow ? group.current?.clientWidth : group.current?.clientHeight;
    const [before = 0, after = 0] = sizes.slice(index - 1);
    if (!length) return;
    // With shares 50 and 50 over 800 pixels, 80 pixels shift 10 percent, giving 60 and 40. A pull
    // of 400 stops at 90 and 10.
    const shift = Math.min(after - minSize, Math.max(minSize - before, (distance / length) * 100));
    onSizesChange(sizes.toSpliced(index - 1, 2, before + shift, after - shift));
  };
  return (
    <div
      ref={group}
      data-slot="resizable-panel-group"
      className={cn('flex size-full', !isRow && 'flex-col', className)}
    >
      {Children.toArray(children).map((panel, index) => (
        <Fragment key={index}>
          {index > 0 && (
            <ResizeLine
              orientation={isRow ? 'vertical' : 'horizontal'}
              label={label}
              share={sizes[index - 1]}
              withHandle={withHandle}
              onResize={(distance) => resize(index, distance)}
            />
          )}
          <div className="min-h-0 min-w-0 basis-0 overflow-hidden" style={{ flexGrow: sizes[index] }}>
            {panel}
          </div>
        </Fragment>
      ))}
    </div>
  );
}
