/*
 * Builds a status menu whose one text field both filters the rows and drives them from the
 * keyboard. `useEntries` turns the props and the filter text into a flat array, and `highlight` is
 * an index into that array, so the two must stay in step. Arrow keys, pointer moves and typing
 * change the highlight, while Enter and a click run the `choose` of a row. The arrows move no
 * focus: the field names the highlighted row through `aria-activedescendant`.
 */
import { cn, MENU_SEPARATOR, menuItemClass } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { Archive, ArchiveRestore, Ban } from 'lucide-react';
import { Fragment, useEffect, useId, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { StatusMark, useStatusLabel, type SessionStatus } from './session-status.tsx';

export interface SessionStatusMenuProps {
  states?: readonly SessionStatus[];
  /** Empty for none. */
  activeState: string;
  onSelect: (statusId: string) => void;
  isArchived?: boolean;
  onArchive?: () => void;
  onUnarchive?: () => void;
  onClear?: () => void;
  clearLabel?: string;
  className?: string;
  /** Not where it stands below another field. */
  takesFocus?: boolean;
}

interface Entry {
  label: string;
  icon: ReactNode;
  choose: () => void;
  isActive?: boolean;
  /**
   * Draws a separator above the row and keeps it from being the first highlight.
   */
  isApart?: boolean;
}

function useEntries(props: SessionStatusMenuProps, filter: string): Entry[] {
  const { states = [], activeState, onSelect, isArchived, onClear, clearLabel } = props;
  const { t } = useTranslation();
  const labelOf = useStatusLabel();
  const entries = states.map((status): Entry => ({
    label: labelOf(status),
    icon: <StatusMark status={status} />,
    choose: () => onSelect(status.id),
    isActive: status.id === activeState,
  }));
  // Returns before the clear and archive rows are added, so a search finds statuses only. Case and
  // outer spaces don't count: " Do" is compared as "do" and finds "Done".
  if (filter) return entries.filter(({ label }) => label.toLowerCase().includes(filter.trim().toLowerCase()));
  if (onClear) {
    entries.push({
      label: clearLabel ?? t('common.clear'),
      icon: <Ban />,
      choose: onClear,
      isActive: !activeState,
      isApart: true,
    });
  }
  // The row depends on the callback for the current state: an archived session with only
  // `onArchive` gets no row.
  const choose = isArchived ? props.onUnarchive : props.onArchive;
  const label = t(isArchived ? 'sessionMenu.unarchive' : 'sessionMenu.archive');
  if (choose) entries.push({ label, icon: isArchived ? <ArchiveRestore /> : <Archive />, choose, isApart: true });
  return entries;
}

/** The host places the menu, and closes it after a choice. */
export function SessionStatusMenu(props: SessionStatusMenuProps) {
  const { t } = useTranslation();
  const id = useId();
  const field = useRef<HTMLInputElement>(null);
  const [filter, setFilter] = useState('');
  const entries = useEntries(props, filter);
  // Computed on the first render only. `findIndex` gives -1 when no status is active, which
  // `Math.max` lifts to 0. The clear row counts as active when `activeState` is empty, so without
  // the `isApart` test the menu would open with it highlighted.
  const [highlight, setHighlight] = useState(() =>
    Math.max(
      0,
      entries.findIndex((entry) => entry.isActive && !entry.isApart),
    ),
  );
  const { takesFocus = true } = props;
  useEffect(() => {
    if (takesFocus) takeFocus(field.current, { preventScroll: true });
  }, [takesFocus]);
  const handleKey = ({ key, nativeEvent }: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    // While an input method is composing, Enter and the arrows belong to it. The length test also
    // keeps the modulo below from dividing by zero.
    if (nativeEvent.isComposing || entries.length === 0 || !(step || key === 'Enter')) return;
    nativeEvent.preventDefault();
    if (!step) return entries[highlight]?.choose();
    // Adding the length keeps the index from going negative: with 5 rows, up from 0 gives (0 - 1 +
    // 5) % 5 = 4, and down from 4 gives 0.
    const next = (highlight + step + entries.length) % entries.length;
    setHighlight(next);
    document.getElementById(`${id}-${next}`)?.scrollIntoView({ block: 'nearest' });
  };
  return (
    <div className={cn('min-w-[180px]', props.className)}>
      <input
        ref={field}
        value={filter}
        aria-label={t('status.filterStatuses')}
        role="combobox"
        aria-expanded
        aria-controls={id}
        aria-activedescendant={`${id}-${highlight}`}
        placeholder={t('status.filterStatuses')}
        className="border-line placeholder:text-faint h-9 w-full border-b px-3 outline-none"
        onKeyDown={handleKey}
        onChange={({ target }) => {
          setFilter(target.value);
          // The old index would point at a different row of the newly filtered list, or past its
          // end.
          setHighlight(0);
        }}
      />
      <div id={id} role="listbox" aria-label={t('sessionMenu.status')} className="max-h-[240px] overflow-y-auto p-1">
        {entries.map(({ label, icon, choose, isActive, isApart }, index) => (
          <Fragment key={index}>
            {isApart && <div className={MENU_SEPARATOR} />}
            <div
              id={`${id}-${index}`}
              role="option"
              aria-selected={isActive}
              className={cn(menuItemClass(), index === highlight && 'bg-fill-1', isActive && 'bg-fill-3')}
              onPointerMove={() => setHighlight(index)}
              onClick={choose}
            >
              {icon}
              <span className="truncate">{label}</span>
            </div>
          </Fragment>
        ))}
        {entries.length === 0 && <p className="text-faint py-4 text-center">{t('status.noneFound')}</p>}
      </div>
    </div>
  );
}
