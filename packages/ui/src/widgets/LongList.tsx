import { useEffect, useRef, useState, type ReactNode, type RefObject } from 'react';
import { flushSync } from 'react-dom';

const ROWS_IN_PART = 50;
/** More of them at once would hold up the window. */
const MOST_FOR_KEYS = 500;

/** All in one part, unless they are so many that the window would stand still while it draws them. */
export function cutIntoListParts<Row>(rows: readonly Row[]): (readonly Row[])[] {
  if (rows.length <= 2 * ROWS_IN_PART) return [rows];
  const count = Math.ceil(rows.length / ROWS_IN_PART);
  return Array.from({ length: count }, (_, part) => rows.slice(part * ROWS_IN_PART, (part + 1) * ROWS_IN_PART));
}

/** True from the first time on that the element comes near the view, however many boxes it scrolls in. */
export function useNearView(place: RefObject<Element | null>, isNearAtFirst: boolean): boolean {
  const [isNear, setNear] = useState(isNearAtFirst);
  useEffect(() => {
    if (isNear) return undefined;
    const margins = { rootMargin: '600px', scrollMargin: '600px' };
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && setNear(true),
      margins,
    );
    observer.observe(place.current!);
    return () => observer.disconnect();
  }, [place, isNear]);
  return isNear;
}

/** A menu looks for its last row, and for one that begins with a letter, among those that are drawn. */
function useKeysForAll(place: RefObject<Element | null>, isWanted: boolean, drawAll: () => void): void {
  useEffect(() => {
    const menu = isWanted && place.current?.closest('[role=menu]');
    if (!menu) return undefined;
    const hear = (event: Event) => {
      const { key } = event as KeyboardEvent;
      if (key === 'End' || key === 'ArrowUp' || (key.length === 1 && key !== ' ')) flushSync(drawAll);
    };
    menu.addEventListener('keydown', hear, { capture: true });
    return () => menu.removeEventListener('keydown', hear, { capture: true });
  }, [place, isWanted, drawAll]);
}

interface LongListProps {
  children: readonly ReactNode[];
  rowHeight: number;
  /** Is drawn wherever it is, for a list that scrolls to its selected row. */
  selectedRow?: number;
  /** Of each part. In a menu it must set a width: the menu would else widen as rows are drawn. */
  className?: string;
  /** For a menu that knows its highlighted row by its number among those that are drawn. Reaching the end draws all. */
  isGapless?: boolean;
}

interface PartProps extends Omit<LongListProps, 'isGapless'> {
  selectedRow: number;
  isReached: boolean;
  /** Reaching this part draws all. */
  isEndOfMenu: boolean;
  onReach: () => void;
}

function Part({ children, rowHeight, selectedRow, className, isReached, isEndOfMenu, onReach }: PartProps) {
  const place = useRef<HTMLDivElement>(null);
  const isNear = useNearView(place, isReached);
  useEffect(() => {
    if (isNear && !isReached) onReach();
  }, [isNear, isReached, onReach]);
  useKeysForAll(place, isEndOfMenu && !isReached, onReach);
  const isDrawn = isReached || selectedRow in children;
  return (
    <div ref={place} className={className} style={isDrawn ? undefined : { height: children.length * rowHeight }}>
      {isDrawn && children}
    </div>
  );
}

/** The rows of a menu or a sidebar. Of thousands, those far from the view are drawn when it comes near them. */
export function LongList({ children, selectedRow = -1, isGapless, ...look }: LongListProps) {
  const [reached, setReached] = useState([0]);
  const parts = cutIntoListParts(children);
  if (parts.length === 1) return children;
  return parts.map((part, index) => (
    <Part
      key={index}
      {...look}
      selectedRow={selectedRow - index * ROWS_IN_PART}
      isReached={isGapless ? index <= Math.max(...reached) : reached.includes(index)}
      isEndOfMenu={Boolean(isGapless) && index === parts.length - 1 && children.length <= MOST_FOR_KEYS}
      onReach={() => setReached((before) => [...before, index])}
    >
      {part}
    </Part>
  ));
}
