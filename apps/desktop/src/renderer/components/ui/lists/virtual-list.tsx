import { defaultRangeExtractor, useVirtualizer, type Range } from '@tanstack/react-virtual';
import { cn } from '@velto/ui';
import { useCallback, useMemo, useRef, type ReactNode } from 'react';
import { useScrollPlace } from '../../../lib/navigation/use-scroll-place.ts';

interface VirtualListProps<Item> {
  items: readonly Item[];
  /** Never the index: measured heights stay with their key when the list is reordered. */
  getKey: (item: Item, index: number) => string;
  estimateSize: number;
  renderItem: (item: Item, index: number) => ReactNode;
  overscan?: number;
  /** This row stays drawn when it is out of view, with its focus and what was typed into it. */
  keptKey?: string;
  /** Names what it shows, so that Back and Forward find it scrolled as it was left. */
  placeId?: string;
  /** Must bound the height, or every row is drawn. */
  className?: string;
}

/** The rows in view, and one more that stays drawn. */
export const withRow = (rows: number[], row: number): number[] =>
  row < 0 || rows.includes(row) ? rows : [...rows, row].toSorted((a, b) => a - b);

export function VirtualList<Item>(props: VirtualListProps<Item>) {
  const { items, getKey, estimateSize, renderItem, overscan = 8, keptKey, className } = props;
  const scroller = useRef<HTMLDivElement>(null);
  useScrollPlace(scroller, props.placeId);
  const keptIndex = useMemo(
    () => (keptKey === undefined ? -1 : items.findIndex((item, index) => getKey(item, index) === keptKey)),
    [items, getKey, keptKey],
  );
  // oxlint-disable-next-line react/incompatible-library -- its functions are used here and handed to nobody
  const list = useVirtualizer({
    count: items.length,
    overscan,
    getScrollElement: () => scroller.current,
    estimateSize: () => estimateSize,
    rangeExtractor: useCallback((range: Range) => withRow(defaultRangeExtractor(range), keptIndex), [keptIndex]),
    getItemKey: useCallback((index: number) => getKey(items[index] as Item, index), [items, getKey]),
  });
  return (
    <div ref={scroller} className={cn('min-h-0 overflow-y-auto', className)}>
      <div className="relative w-full" style={{ height: list.getTotalSize() }}>
        {list.getVirtualItems().map(({ key, index, start }) => (
          <div
            key={key}
            ref={list.measureElement}
            data-index={index}
            className="absolute top-0 left-0 w-full"
            style={{ transform: `translateY(${start}px)` }}
          >
            {renderItem(items[index] as Item, index)}
          </div>
        ))}
      </div>
    </div>
  );
}
