interface ItemSwitchProps {
  items: { label: string }[];
  index: number;
  onChange: (index: number) => void;
}

/** Between the files of a block or the sheets of a workbook. */
export function ItemSwitch({ items, index, onChange }: ItemSwitchProps) {
  if (items.length < 2) return null;
  return (
    <div className="flex min-w-0 gap-0.5 overflow-x-auto">
      {items.map(({ label }, position) => (
        <button
          key={position}
          type="button"
          aria-pressed={position === index}
          className="text-muted hover:bg-fill-1 aria-pressed:bg-fill-2 aria-pressed:text-foreground h-6 max-w-40 shrink-0 truncate rounded-sm px-2 text-sm font-normal"
          onClick={() => onChange(position)}
        >
          {label}
        </button>
      ))}
    </div>
  );
}
