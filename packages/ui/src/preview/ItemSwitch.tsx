/*
 * Draws a row of buttons for choosing one item, cut into parts so that a long list does not become
 * thousands of buttons at once. Each part watches whether it is near the view, and while it is not
 * drawn it is an empty box of estimated width.
 */
import { useRef } from 'react';
import { cutIntoListParts, useNearView } from '../widgets/LongList.tsx';

/**
 * In pixels for each item: 50 undrawn items keep 4000 pixels free, so the row can be scrolled
 * before they are drawn.
 */
const USUAL_WIDTH = 80;

interface ItemSwitchProps {
  items: readonly { label: string }[];
  index: number;
  onChange: (index: number) => void;
}

interface PartProps extends ItemSwitchProps {
  /**
   * Where the part begins in the whole list. The index and onChange count in the whole list too,
   * so a position inside the part must have this added.
   */
  start: number;
}

function Part({ items, start, index, onChange }: PartProps) {
  const place = useRef<HTMLDivElement>(null);
  const isDrawn = useNearView(place, start === 0);
  return (
    <div
      ref={place}
      className="flex shrink-0 gap-0.5"
      style={isDrawn ? undefined : { width: items.length * USUAL_WIDTH }}
    >
      {isDrawn &&
        items.map(({ label }, position) => (
          <button
            key={position}
            type="button"
            aria-pressed={start + position === index}
            className="text-muted hover:bg-fill-1 aria-pressed:bg-fill-2 aria-pressed:text-foreground h-6 max-w-40 shrink-0 truncate rounded-sm px-2 text-sm font-normal"
            onClick={() => onChange(start + position)}
          >
            {label}
          </button>
        ))}
    </div>
  );
}

/** Between the files of a block or the sheets of a workbook, which can be thousands. */
export function ItemSwitch({ items, ...choice }: ItemSwitchProps) {
  if (items.length < 2) return null;
  // Each start below is the part's number times the length of the first part, which holds only
  // while all parts but the last are equally long. With parts of 100, the third starts at 200.
  const parts = cutIntoListParts(items);
  return (
    <div className="flex min-w-0 gap-0.5 overflow-x-auto">
      {parts.map((part, number) => (
        <Part key={number} items={part} start={number * parts[0]!.length} {...choice} />
      ))}
    </div>
  );
}
