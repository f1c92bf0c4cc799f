import { useEffect, useState, type RefObject } from 'react';

/** By then a table has shown what its columns hold. */
const SETTLED_ROWS = 60;

function measureColumns(table: HTMLTableElement | null): string[] | undefined {
  const widths = [...(table?.querySelectorAll('thead th') ?? [])].map((cell) => cell.getBoundingClientRect().width);
  const total = widths.reduce((sum, width) => sum + width, 0);
  return total > 0 ? widths.map((width) => `${(100 * width) / total}%`) : undefined;
}

/**
 * The widths that a growing table keeps once it is long. Left free, its columns move whenever a new cell is the widest
 * so far, and every row is laid out again. As shares they still follow the window, and give way to a longer word.
 */
export function useSettledColumns(table: RefObject<HTMLTableElement | null>, rows: number): string[] | undefined {
  const [firstRows] = useState(rows);
  const [widths, setWidths] = useState<string[]>();
  const isSettled = rows > firstRows && rows >= SETTLED_ROWS;
  useEffect(() => {
    if (!isSettled) return undefined;
    const frame = requestAnimationFrame(() => setWidths(measureColumns(table.current)));
    return () => cancelAnimationFrame(frame);
  }, [isSettled, table]);
  return isSettled ? widths : undefined;
}
