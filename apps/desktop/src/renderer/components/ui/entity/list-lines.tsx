import { defaultRangeExtractor, useVirtualizer, type Range, type VirtualItem } from '@tanstack/react-virtual';
import { cn, DrawGuard } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import {
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  type ComponentType,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { FOLDER_KEYS, findPlaceKey } from '../../../actions/place-keys.ts';
import { useScrollPlace } from '../../../lib/navigation/use-scroll-place.ts';
import { withRow } from '../lists/virtual-list.tsx';
import { GroupHeader } from './group-header.tsx';
import { ListMenu } from './list-menu.tsx';
import type { EntityListProps, Line } from './list-model.ts';
import { useRowSlots } from './use-row-slots.ts';

const TIMING = { duration: 200, easing: 'ease-in-out' };

/** Call it just before a group opens or closes: the other lines slide, and its own rows fade in or out. */
function animateFold(scroller: HTMLElement | null, groupKey: string): void {
  if (!scroller?.animate || matchMedia('(prefers-reduced-motion: reduce)').matches) return;
  const rowsOfGroup = () => scroller.querySelectorAll<HTMLElement>(`[data-row-of="${CSS.escape(groupKey)}"]`);
  scroller.toggleAttribute('data-folding', true);
  setTimeout(() => scroller.removeAttribute('data-folding'), TIMING.duration);
  for (const row of rowsOfGroup()) fadeCopyOf(row);
  requestAnimationFrame(() => {
    for (const row of rowsOfGroup()) row.animate({ opacity: [0, 1] }, TIMING);
  });
}

/** The rows of a closed group are gone at once, for keyboard and selection too; only their picture lingers. */
function fadeCopyOf(row: HTMLElement): void {
  const copy = row.cloneNode(true) as HTMLElement;
  copy.inert = true;
  copy.ariaHidden = 'true';
  delete copy.dataset.rowOf;
  for (const named of copy.querySelectorAll('[id]')) named.removeAttribute('id');
  row.parentElement?.append(copy);
  copy.animate({ opacity: [1, 0] }, TIMING).addEventListener('finish', () => copy.remove());
}

const ESTIMATED_HEIGHTS = { header: 32, row: 54 };
/** What is drawn before the list knows its size. */
const FIRST_VIEW = { width: 300, height: 700 };

/** No separator touches a row that has a ground of its own. Rows stand in the page in their order. */
const CLEAR_OF_SEPARATORS = [
  '[&:hover_[data-row-separator]]:opacity-0',
  '[&:hover+*_[data-row-separator]]:opacity-0',
  '[&:has([data-marked])+*_[data-row-separator]]:opacity-0',
].join(' ');

export interface LineFrameProps {
  line: Line<unknown>;
  children: ReactNode;
}

export interface ListLinesProps<Item> {
  list: EntityListProps<Item>;
  lines: readonly Line<Item>[];
  Frame?: ComponentType<LineFrameProps>;
}

function useLinesInView<Item>({ lines, list: { activeKey, scrollKey } }: ListLinesProps<Item>) {
  const scroller = useRef<HTMLDivElement>(null);
  const active = useMemo(() => lines.findIndex(({ key }) => key === activeKey), [lines, activeKey]);
  const scrolledKey = useRef(scrollKey);
  const rangeExtractor = useCallback(
    (range: Range) => {
      // A list that is about to return to its top would else draw a screen of rows that nobody sees.
      const top = { ...range, startIndex: 0, endIndex: range.endIndex - range.startIndex };
      return withRow(defaultRangeExtractor(scrolledKey.current === scrollKey ? range : top), active);
    },
    [active, scrollKey],
  );
  // oxlint-disable-next-line react/incompatible-library -- its functions are called at each drawing, never remembered
  const view = useVirtualizer({
    count: lines.length,
    overscan: 2,
    initialRect: FIRST_VIEW,
    rangeExtractor,
    getScrollElement: () => scroller.current,
    estimateSize: (index) => ESTIMATED_HEIGHTS[lines[index]!.kind],
    getItemKey: useCallback((index: number) => lines[index]!.key, [lines]),
  });
  useLayoutEffect(() => {
    scrolledKey.current = scrollKey;
    // Setting it lays the page out, even where nothing moves.
    if (!view.scrollOffset || !scroller.current) return;
    scroller.current.scrollTop = 0;
    view.scrollOffset = 0;
  }, [scrollKey, view]);
  return [scroller, view] as const;
}

interface PlacedLineProps extends LineFrameProps {
  place: VirtualItem;
  measure: (element: Element | null) => void;
}

function PlacedLine({ line, place: { key, index, start }, measure, children }: PlacedLineProps) {
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => measure(element.current), [key, measure]);
  useEffect(() => () => measure(null), [measure]);
  return (
    <div
      ref={element}
      data-index={index}
      data-row-of={line.kind === 'row' ? line.group?.key : undefined}
      data-header-of={line.kind === 'header' ? line.group.key : undefined}
      className={cn(
        'absolute inset-x-0 top-0 duration-0 ease-in-out group-data-folding/lines:transition-transform group-data-folding/lines:duration-200',
        CLEAR_OF_SEPARATORS,
      )}
      style={{ transform: `translateY(${start}px)` }}
    >
      {children}
    </div>
  );
}

/** The scrolling part of a list. */
export function ListLines<Item>(props: ListLinesProps<Item>) {
  const { list, lines, Frame } = props;
  const { onToggleCollapse, containerRef, containerProps } = list;
  const [scroller, view] = useLinesInView(props);
  useScrollPlace(scroller, list.placeId);
  const toggle = (groupKey: string) => {
    animateFold(scroller.current, groupKey);
    onToggleCollapse?.(groupKey);
  };
  /** A group closes from its header or any of its rows, and leaves the focus on the header, which opens it again. */
  const foldByKey = (event: KeyboardEvent) => {
    const target = event.target as Element;
    const command = target.matches('[role=option], [data-header-of] button') && findPlaceKey(FOLDER_KEYS, event);
    const place = target.closest<HTMLElement>('[data-row-of], [data-header-of]')?.dataset;
    const line = lines.find(({ key }) => key === `group:${place?.['rowOf'] ?? place?.['headerOf']}`);
    if (!command || event.defaultPrevented || line?.kind !== 'header' || !line.group.collapsible) return;
    event.preventDefault();
    if (line.isCollapsed !== (command === 'open')) return;
    takeFocus(scroller.current?.querySelector<HTMLElement>(`[data-header-of="${CSS.escape(line.group.key)}"] button`));
    toggle(line.group.key);
  };
  const draw = (line: Line<Item>) => {
    if (line.kind === 'row') {
      return (
        <DrawGuard text={line.key} resetKey={line.item} className="px-4">
          {list.renderItem(line.item, line.index, line.index === 0)}
        </DrawGuard>
      );
    }
    const { group, isCollapsed } = line;
    return (
      <GroupHeader group={group} isCollapsed={isCollapsed} onToggle={onToggleCollapse && (() => toggle(group.key))} />
    );
  };
  const inView = view.getVirtualItems().map((place) => ({ place, line: lines[place.index]! }));
  const rowKeys = inView.filter(({ line }) => line.kind === 'row').map(({ line }) => line.key);
  const slots = useRowSlots(list, lines, rowKeys, Boolean(list.reusesRows) && !Frame);
  const drawLines = (kind: Line<Item>['kind']) =>
    inView
      .filter(({ line }) => line.kind === kind)
      .map(({ place, line }) => (
        <PlacedLine key={slots.get(line.key) ?? line.key} line={line} place={place} measure={view.measureElement}>
          {Frame ? <Frame line={line}>{draw(line)}</Frame> : draw(line)}
        </PlacedLine>
      ));
  return (
    <div
      ref={scroller}
      data-slot="entity-list"
      className={cn(
        'group/lines min-h-0 flex-1 overflow-x-hidden overflow-y-scroll pt-1 pb-3 select-none',
        list.scrollAreaClassName,
      )}
      onKeyDown={foldByKey}
    >
      <ListMenu list={list} lines={lines}>
        {/* The scroll bar stands in the rows' right margin, so they end where what is above the list does. */}
        <div className="relative -mr-2 pointer-coarse:mr-0" style={{ height: view.getTotalSize() }}>
          {/* A list box may hold only options, so the headers with their buttons stand beside it. */}
          {drawLines('header')}
          <div ref={containerRef} {...containerProps} className="h-full">
            {drawLines('row')}
          </div>
        </div>
      </ListMenu>
      {list.footer}
    </div>
  );
}
