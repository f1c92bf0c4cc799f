import { cn, FLOATING_SURFACE, LongList, MENU_LABEL, menuItemClass, POPUP_LAYER } from '@velto/ui';
import { Check } from 'lucide-react';
import { useEffect, useImperativeHandle, useRef, type ReactNode, type Ref } from 'react';
import { createPortal } from 'react-dom';
import { NestedName } from '../../entities/labels/NestedName.tsx';

export interface InlineMenuRow {
  id: string;
  icon?: ReactNode;
  label: string;
  /** Faint text before the label, after it, and at the row's end. */
  prefix?: string;
  detail?: string;
  kind?: string;
  isActive?: boolean;
  /** Takes the place of what was typed. */
  insert?: string;
  run?: () => void;
}

interface InlineMenuSection {
  id: string;
  label?: string;
  rows: InlineMenuRow[];
}

export interface InlineMenuContent {
  name: string;
  sections: InlineMenuSection[];
  header?: string;
  footer?: string;
  /** Without it a menu that has no rows is not shown. */
  emptyText?: string;
  /** More rows are on their way. An Enter before the first of them means that one, and must not send half a name. */
  isLoading?: boolean;
  /** For rows that the text didn't ask for: Enter stays the field's until one of them is selected. */
  startsUnselected?: boolean;
  width: number;
}

export interface InlineMenuHandle {
  /** Answers whether the menu took the key. */
  handleKey: (event: KeyboardEvent) => boolean;
}

interface InlineMenuProps extends InlineMenuContent {
  ref?: Ref<InlineMenuHandle>;
  id: string;
  caret: { left: number; top: number };
  selected: number;
  onSelectedChange: (index: number) => void;
  onChoose: (row: InlineMenuRow) => void;
  onClose: () => void;
}

export const rowsOf = (sections: InlineMenuSection[]): InlineMenuRow[] => sections.flatMap(({ rows }) => rows);

export function MenuRowContent({ row }: { row: InlineMenuRow }) {
  return (
    <>
      {row.icon && (
        <span className="text-muted grid size-4 shrink-0 place-items-center [&>svg]:size-3.5">{row.icon}</span>
      )}
      <span className={row.detail ? 'max-w-[80%] shrink-0' : 'min-w-0'}>
        <NestedName path={row.prefix} name={row.label} />
      </span>
      <span className="text-faint min-w-0 flex-1 truncate text-sm">{row.detail}</span>
      {row.kind && <span className="text-faint text-xs">{row.kind}</span>}
      {row.isActive && <Check className="text-accent-ink size-3.5 shrink-0" />}
    </>
  );
}

function placeAbove({ left, top }: InlineMenuProps['caret'], width: number) {
  return {
    width,
    left: Math.max(8, Math.min(Math.round(left) - 10, window.innerWidth - width - 8)),
    bottom: Math.round(window.innerHeight - top) + 8,
    maxHeight: Math.max(96, Math.min(320, top - 16)),
  };
}

/** The list above the caret. It never takes the focus: the field asks it about each key. */
export function InlineMenu({
  ref,
  id,
  sections,
  selected,
  onSelectedChange,
  onChoose,
  onClose,
  ...menu
}: InlineMenuProps) {
  const rows = rowsOf(sections);
  const list = useRef<HTMLDivElement>(null);
  const earlyEnter = useRef<EventTarget>(null);
  useImperativeHandle(ref, () => ({
    handleKey({ key, shiftKey, ctrlKey, metaKey, target }) {
      const isPlain = !(shiftKey || ctrlKey || metaKey);
      const row = isPlain ? rows[Math.max(selected, 0)] : undefined;
      earlyEnter.current = isPlain && !row && menu.isLoading && key === 'Enter' ? target : null;
      if (earlyEnter.current) return true;
      if (key === 'Escape') onClose();
      else if (row && key === 'ArrowDown') onSelectedChange((selected + 1) % rows.length);
      else if (row && key === 'ArrowUp') onSelectedChange((selected > 0 ? selected : rows.length) - 1);
      else if (row && (key === 'Tab' || (key === 'Enter' && selected >= 0))) onChoose(row);
      else return false;
      return true;
    },
  }));
  useEffect(() => {
    if (menu.isLoading) return;
    // An Enter that came before the rows chooses the first of them, or sends when there is none.
    earlyEnter.current?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
  }, [menu.isLoading]);
  useEffect(() => {
    list.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' });
  }, [selected]);

  const drawRow = (row: InlineMenuRow) => {
    const index = rows.indexOf(row);
    return (
      <div
        key={row.id}
        id={`${id}-${index}`}
        role="option"
        aria-selected={index === selected}
        aria-checked={row.isActive}
        data-highlighted={index === selected || undefined}
        className={menuItemClass()}
        onPointerMove={() => onSelectedChange(index)}
        onClick={() => onChoose(row)}
      >
        <MenuRowContent row={row} />
      </div>
    );
  };
  return createPortal(
    <div
      data-inline-menu
      className={cn(FLOATING_SURFACE, POPUP_LAYER, 'fixed flex flex-col text-base select-none')}
      style={placeAbove(menu.caret, menu.width)}
      onMouseDown={(event) => event.preventDefault()}
    >
      {menu.header && <p className="border-line text-faint border-b px-3 py-1.5 text-xs">{menu.header}</p>}
      <div
        ref={list}
        id={id}
        role="listbox"
        aria-label={menu.name}
        className="scroll-py-7 overflow-y-auto p-1 empty:p-0"
      >
        {sections.map((section) =>
          section.rows.length === 0 ? null : (
            <div key={section.id} role="group" aria-label={section.label}>
              {section.label && <div className={MENU_LABEL}>{section.label}</div>}
              <LongList rowHeight={28} selectedRow={section.rows.indexOf(rows[selected]!)}>
                {section.rows.map(drawRow)}
              </LongList>
            </div>
          ),
        )}
      </div>
      {rows.length === 0 && menu.emptyText && <p className="text-faint px-3 py-2">{menu.emptyText}</p>}
      {menu.footer && <p className="border-line text-faint border-t px-3 py-1.5 text-xs">{menu.footer}</p>}
    </div>,
    document.body,
  );
}
