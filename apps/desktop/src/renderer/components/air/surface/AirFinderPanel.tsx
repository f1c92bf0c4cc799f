import { cn, FLOATING_SURFACE, IconButton } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { ArrowLeft, GripVertical, X } from 'lucide-react';
import { useEffect, useRef, useState, type CSSProperties, type PointerEvent, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import * as storage from '../../../lib/storage.ts';
import { ListSearchField } from '../../entities/ListSearchField.tsx';
import { followDrag } from '../../ui/resize/follow-drag.ts';

interface FinderGeometry {
  x: number;
  y: number;
  w: number;
  h: number;
}

const MIN_WIDTH = 260;
const MIN_HEIGHT = 200;
/** Below the bar, whose pills would cover the header. */
const MIN_TOP = 52;

function readGeometry(storageKey: string | undefined, proposed: FinderGeometry): FinderGeometry {
  if (!storageKey) return proposed;
  const { x, y, w, h } =
    storage.get<Partial<FinderGeometry> | null>(storage.KEYS.airFinderSize, null, storageKey) ?? {};
  return {
    ...proposed,
    ...(typeof x === 'number' && typeof y === 'number' && { x, y }),
    ...(typeof w === 'number' && { w }),
    ...(typeof h === 'number' && { h }),
  };
}

/** Left to the browser, so that a panel from a large window is inside a small one, also while that is resized. */
function placeInsideWindow({ x, y, w, h }: FinderGeometry, fit?: boolean) {
  const top = `clamp(${MIN_TOP}px, ${y}px, 100vh - ${MIN_HEIGHT}px)`;
  return {
    '--left': `clamp(0px, ${x}px, 100vw - ${w}px)`,
    '--top': top,
    '--width': `min(${w}px, 100vw)`,
    '--height': fit ? 'auto' : `${h}px`,
    '--max-height': `min(88vh, 100vh - ${top})`,
  };
}

interface AirFinderPanelProps {
  title: string;
  /** Of the rows that the caller draws. */
  count?: number;
  searchPlaceholder?: string;
  query?: string;
  onQueryChange?: (query: string) => void;
  onClose: () => void;
  /** At the window's right edge without one. */
  initialPosition?: { x: number; y: number };
  emptyLabel?: string;
  /** Shows one item's details: no count and no search. */
  onBack?: () => void;
  width?: number;
  height?: number;
  headerAction?: ReactNode;
  /** Remembers place and size. */
  storageKey?: string;
  hideSearch?: boolean;
  /** The height follows the contents. */
  fit?: boolean;
  children?: ReactNode;
}

let frontmost = 40;

function useGeometry({ storageKey, initialPosition, width = 340, height = 420 }: AirFinderPanelProps) {
  const [geometry, setGeometry] = useState(() =>
    readGeometry(storageKey, {
      ...(initialPosition ?? { x: innerWidth - width - 12, y: 60 }),
      w: width,
      h: height,
    }),
  );
  // A panel that was never moved opens where this window has room for it.
  const place = (next: FinderGeometry) => {
    setGeometry(next);
    if (storageKey) storage.set(storage.KEYS.airFinderSize, next, storageKey);
  };
  const [proposed, setProposed] = useState(width);
  if (!storageKey && proposed !== width) {
    setProposed(width);
    setGeometry({ ...geometry, w: width });
  }

  const boxOf = (press: PointerEvent<HTMLElement>) => press.currentTarget.parentElement!.getBoundingClientRect();
  const move = (press: PointerEvent<HTMLElement>) => {
    const target = press.target as Element;
    // The presses in a popup of the header bubble here too.
    if (!press.currentTarget.contains(target) || target.closest('button, input')) return;
    const { left, top } = boxOf(press);
    followDrag(press, (x, y) => place({ ...geometry, x: Math.max(0, left + x), y: Math.max(MIN_TOP, top + y) }));
  };
  const resize = (press: PointerEvent<HTMLElement>) => {
    const box = boxOf(press);
    followDrag(press, (x, y) =>
      place({ ...geometry, w: Math.max(MIN_WIDTH, box.width + x), h: Math.max(MIN_HEIGHT, box.height + y) }),
    );
  };
  return { geometry, move, resize };
}

function Rows({ count, query = '', onQueryChange, searchPlaceholder, emptyLabel, children }: AirFinderPanelProps) {
  const { t } = useTranslation();
  return (
    <>
      <ListSearchField
        autoFocus
        value={query}
        placeholder={searchPlaceholder}
        closeLabel={t('common.clear')}
        onChange={onQueryChange}
        onClose={() => onQueryChange?.('')}
      />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto p-1.5 *:shrink-0">
        {count === 0 ? <p className="text-faint m-auto p-6 text-center">{emptyLabel}</p> : children}
      </div>
    </>
  );
}

/** A panel that floats over the plane, and can be moved and sized. In a narrow window it takes the whole width. */
export function AirFinderPanel(props: AirFinderPanelProps) {
  const { title, count, onBack, onClose, headerAction, hideSearch, fit, children } = props;
  const { t } = useTranslation();
  const { geometry, move, resize } = useGeometry(props);
  const [level, setLevel] = useState(() => ++frontmost);
  const panel = useRef<HTMLElement>(null);
  useEffect(() => {
    // A search or a message in it takes the focus itself. By Tab, the way here leads past all else on the canvas.
    if (!panel.current?.contains(document.activeElement)) takeFocus(panel.current, { preventScroll: true });
  }, []);
  return (
    <section
      ref={panel}
      tabIndex={-1}
      aria-label={title}
      data-air-panel
      data-no-dnd="true"
      className={cn(
        FLOATING_SURFACE,
        'pointer-events-auto absolute flex outline-none animate-[fade-in_120ms] flex-col overflow-hidden rounded-xl',
        'inset-x-2 top-14 bottom-2 md:right-auto md:bottom-auto',
        'md:top-(--top) md:left-(--left) md:h-(--height) md:max-h-(--max-height) md:w-(--width)',
      )}
      style={{ ...placeInsideWindow(geometry, fit), zIndex: level } as CSSProperties}
      onPointerDownCapture={() => level < frontmost && setLevel(++frontmost)}
    >
      <header
        className="border-line flex h-10 shrink-0 touch-none items-center gap-1.5 border-b px-1.5 select-none md:cursor-grab"
        onPointerDown={move}
      >
        {onBack ? (
          <IconButton icon={<ArrowLeft />} label={t('common.back')} onClick={onBack} />
        ) : (
          <GripVertical className="text-ghost ml-1 size-4 shrink-0" />
        )}
        <h2 className="truncate font-semibold">{title}</h2>
        <span className="text-faint tabular flex-1 text-sm">{!onBack && count}</span>
        {headerAction}
        <IconButton icon={<X />} label={t('common.close')} onClick={onClose} />
      </header>
      {onBack || hideSearch ? (
        <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">{children}</div>
      ) : (
        <Rows {...props} />
      )}
      {!fit && (
        <div
          className="text-ghost absolute right-0 bottom-0 cursor-nwse-resize touch-none max-md:hidden"
          onPointerDown={resize}
        >
          <svg aria-hidden width="14" height="14" stroke="currentColor" strokeLinecap="round">
            <path d="M10 3 3 10M10 7l-3 3" />
          </svg>
        </div>
      )}
    </section>
  );
}
