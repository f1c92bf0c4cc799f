import { useVirtualizer } from '@tanstack/react-virtual';
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { cn } from '@velto/ui';
import { ChevronRight } from 'lucide-react';
import { Fragment, memo, useLayoutEffect, useMemo, useRef, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useContainerWidth } from '../../../hooks/layout/use-container-width.ts';
import { useScrollPlace } from '../../../lib/navigation/use-scroll-place.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import type { FileGroup } from '../../../lib/workspace-files.ts';
import { moveFocus } from './move-focus.ts';

const GRID_MARGIN = 12;
const HEADING_HEIGHT = 36;

/** Rows of one height, or square cells of at least `cell` pixels. */
type FileLayout = { rowHeight: number } | { cell: number; gap: number; captionHeight?: number };

/** A group's heading, or the files from `start` on that stand side by side. */
interface FileLine {
  group: FileGroup;
  start?: number;
}

function measureLayout(layout: FileLayout, width: number): { columns: number; height: number } {
  if ('rowHeight' in layout) return { columns: 1, height: layout.rowHeight };
  const { cell, gap, captionHeight = 0 } = layout;
  const room = Math.max(width - 2 * GRID_MARGIN + gap, cell);
  const columns = Math.max(1, Math.floor(room / (cell + gap)));
  return { columns, height: Math.round(room / columns) + captionHeight };
}

function toLines(groups: readonly FileGroup[], columns: number, collapsed?: ReadonlySet<string>): FileLine[] {
  const lines: FileLine[] = [];
  for (const group of groups) {
    if (group.label !== undefined) lines.push({ group });
    if (collapsed?.has(group.key)) continue;
    for (let start = 0; start < group.files.length; start += columns) lines.push({ group, start });
  }
  return lines;
}

const filesOf = ({ group, start }: FileLine, columns: number): WorkspaceFile[] =>
  start === undefined ? [] : group.files.slice(start, start + columns);

interface WindowedFilesProps {
  groups: readonly FileGroup[];
  layout: FileLayout;
  renderFile: (file: WorkspaceFile) => ReactNode;
  /** Stays at the top, and makes the whole a table. */
  header?: ReactNode;
  minWidth?: number;
  /** Names what it shows, so that Back and Forward find it scrolled as it was left. */
  placeId?: string;
  collapsed?: ReadonlySet<string>;
  onToggleGroup?: (key: string) => void;
}

function Heading({
  group,
  collapsed,
  onToggleGroup,
}: Pick<WindowedFilesProps, 'collapsed' | 'onToggleGroup'> & FileLine) {
  const { t } = useTranslation();
  const look = 'flex h-full min-w-0 items-center gap-2 px-4 text-sm font-semibold';
  const text = (
    <>
      <span className="truncate">{group.label}</span>
      <span className="text-faint shrink-0 font-normal">{t('common.itemCount', { count: group.files.length })}</span>
    </>
  );
  if (!onToggleGroup) return <h3 className={look}>{text}</h3>;
  const isOpen = !collapsed?.has(group.key);
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      className={cn(look, 'bg-fill-1 w-full -outline-offset-2')}
      onClick={() => onToggleGroup(group.key)}
    >
      <ChevronRight className={cn('size-3.5', isOpen && 'rotate-90')} />
      {text}
    </button>
  );
}

/** Scrolling draws only the lines that are new. */
const Line = memo(function Line({
  line,
  columns,
  view,
}: {
  line: FileLine;
  columns: number;
  view: WindowedFilesProps;
}) {
  if (line.start === undefined) return <Heading {...view} group={line.group} />;
  const items = filesOf(line, columns).map((file) => <Fragment key={file.path}>{view.renderFile(file)}</Fragment>);
  if ('rowHeight' in view.layout) return items;
  const { gap } = view.layout;
  const style = { gap, padding: `${gap}px ${GRID_MARGIN}px 0`, grid: `100% / repeat(${columns}, minmax(0, 1fr))` };
  return (
    <div className="grid h-full" style={style}>
      {items}
    </div>
  );
});

const keyOf = ({ group, start }: FileLine): string =>
  start === undefined ? `h:${group.key}` : group.files[start]!.path;

/**
 * Files as rows or as a grid, of which only those near the view exist. All heights are known, so nothing is measured.
 */
export function WindowedFiles(props: WindowedFilesProps) {
  const { groups, layout, header, minWidth, collapsed } = props;
  const scroller = useRef<HTMLDivElement>(null);
  useScrollPlace(scroller, props.placeId);
  const width = useContainerWidth(scroller);
  const { columns, height } = measureLayout(layout, width);
  const isReady = width > 0 || 'rowHeight' in layout;
  const lines = useMemo(
    () => (isReady ? toLines(groups, columns, collapsed) : []),
    [isReady, groups, columns, collapsed],
  );
  // A new function for the keys is what makes the list ask for the heights again. It asks for every line's key,
  // and paths as keys would delay the first screen of a large list.
  const sizing = useMemo(
    () => ({
      getItemKey: (index: number) => index,
      estimateSize: (index: number) => (lines[index]!.start === undefined ? HEADING_HEIGHT : height),
    }),
    [lines, height],
  );
  // oxlint-disable-next-line react/incompatible-library -- its functions are used here and handed to nobody
  const list = useVirtualizer({
    ...sizing,
    count: lines.length,
    overscan: columns > 1 ? 2 : 6,
    getScrollElement: () => scroller.current,
  });

  const firstVisible = useRef<FileLine>(undefined);
  const ownScrollTop = useRef<number>(undefined);
  const latestLines = useLatest(lines);
  const notePlace = ({ scrollTop }: HTMLElement) => {
    if (scrollTop !== ownScrollTop.current)
      firstVisible.current = lines[list.getVirtualItemForOffset(scrollTop)?.index ?? 0];
  };
  // Other columns move every file; the one that stood first stays in view.
  useLayoutEffect(() => {
    const { group, start } = firstVisible.current ?? {};
    const index = latestLines().findLastIndex(
      (line) => line.group.key === group?.key && (line.start ?? -1) <= (start ?? -1),
    );
    if (index < 1 || !scroller.current) return;
    scroller.current.scrollTop = list.measurementsCache[index]?.start ?? 0;
    ownScrollTop.current = scroller.current.scrollTop;
  }, [columns, height, latestLines, list]);

  return (
    <div
      ref={scroller}
      data-slot="files"
      data-scrolling={list.isScrolling || undefined}
      role={header ? 'table' : undefined}
      className="min-h-0 flex-1 overflow-auto pb-3 [scrollbar-gutter:stable]"
      onScroll={({ currentTarget }) => notePlace(currentTarget)}
    >
      {header && (
        <div
          role="row"
          className="bg-popover border-line text-muted sticky top-0 z-10 flex h-8 items-center border-b text-xs font-medium uppercase"
          style={{ minWidth }}
        >
          {header}
        </div>
      )}
      <div className="relative" style={{ height: list.getTotalSize(), minWidth }} onKeyDown={moveFocus}>
        {list.getVirtualItems().map(({ index, start, size }) => (
          <div key={keyOf(lines[index]!)} className="absolute inset-x-0" style={{ top: start, height: size }}>
            <Line line={lines[index]!} columns={columns} view={props} />
          </div>
        ))}
      </div>
    </div>
  );
}
