/*
 * Lists commands in groups, with an optional filter field, and runs by pointer or keyboard. Each
 * render filters the groups, flattens what is left into a list of ids, and finds the highlighted
 * row in it. Keys bubble from the filter field or the list to the root, so the arrows and Enter
 * work from both. The highlight is kept as an id rather than a position, so it stays on its
 * command while the filter changes the rows around it.
 */
import { cn, MENU_SEPARATOR, menuItemClass } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { useEffect, useRef, useState, type KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { MenuRowContent } from '../menus/InlineMenu.tsx';
import type { SlashCommand } from '../menus/slash-commands.tsx';
import { FilterField } from '../toolbar/PickerDrawer.tsx';

export interface SlashCommandMenuProps {
  commands?: SlashCommand[];
  /** In place of `commands`, with a line between two groups. */
  commandGroups?: { id: string; commands: SlashCommand[] }[];
  activeCommands?: string[];
  onSelect: (id: string) => void;
  showFilter?: boolean;
  filterPlaceholder?: string;
  className?: string;
}

/**
 * Matches the id or the label in any case; an empty filter keeps all. The filter isn't trimmed, so
 * a trailing space counts.
 */
export const filterCommands = (commands: SlashCommand[], filter: string): SlashCommand[] =>
  commands.filter(({ id, label }) => [id, label].some((text) => text.toLowerCase().includes(filter.toLowerCase())));

/** Commands as the list of a popover, where the caret menu needs a composer. */
export function SlashCommandMenu(props: SlashCommandMenuProps) {
  // Given groups replace the plain commands altogether; without them the commands form a single
  // group.
  const { commands = [], commandGroups = [{ id: 'all', commands }], activeCommands = [], onSelect, showFilter } = props;
  const { t } = useTranslation();
  const [filter, setFilter] = useState('');
  // Read on the first render only: a later change of the active commands moves the check marks,
  // not the highlight.
  const [chosen, setChosen] = useState(activeCommands[0]);
  const root = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // On a touch screen the focus would raise the keyboard.
    if (navigator.maxTouchPoints === 0) takeFocus(root.current?.querySelector('input'), { preventScroll: true });
  }, []);
  // Groups left empty are dropped, so no separator is drawn for them and the first row of each
  // group can serve as its key.
  const groups = commandGroups.map((group) => filterCommands(group.commands, filter)).filter(({ length }) => length);
  const ids = groups.flat().map(({ id }) => id);
  // A chosen id that is filtered out, or none at all, gives -1, which becomes the first row.
  const index = Math.max(0, ids.indexOf(chosen ?? ''));
  // With a filter the menu must stay, or a search without results would take away the field needed
  // to change it. The hooks all stand above this return, as their order has to be the same in each
  // render.
  if (ids.length === 0 && !showFilter) return null;

  const handleKey = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to it.
    if (ids.length === 0 || event.nativeEvent.isComposing) return;
    // Both directions wrap. Of three rows, down from index 2 gives 3 % 3 = 0, and up from index 0
    // reads at(-1), the last.
    if (event.key === 'ArrowDown') setChosen(ids[(index + 1) % ids.length]);
    else if (event.key === 'ArrowUp') setChosen(ids.at(index - 1));
    else if (event.key === 'Enter') onSelect(ids[index]!);
    else return;
    // Reached only by the three keys handled above; others keep their effect, such as typing in
    // the filter.
    event.preventDefault();
  };
  const drawRow = (command: SlashCommand) => (
    <div
      key={command.id}
      role="option"
      aria-selected={command.id === ids[index]}
      data-highlighted={command.id === ids[index] || undefined}
      data-tutorial={`permission-mode-${command.id}`}
      className={menuItemClass()}
      onPointerMove={() => setChosen(command.id)}
      onClick={() => onSelect(command.id)}
    >
      <MenuRowContent row={{ ...command, isActive: activeCommands.includes(command.id) }} />
    </div>
  );
  const name = t('composer.commands');
  return (
    <div ref={root} className={cn('min-w-31', props.className)} onKeyDown={handleKey}>
      {showFilter && <FilterField value={filter} onChange={setFilter} placeholder={props.filterPlaceholder ?? name} />}
      <div role="listbox" aria-label={name} tabIndex={0} className="max-h-60 overflow-y-auto p-1 outline-none">
        {groups.map((group, position) => (
          <div key={group[0]!.id} role="group">
            {position > 0 && <div className={MENU_SEPARATOR} />}
            {group.map(drawRow)}
          </div>
        ))}
      </div>
      {ids.length === 0 && <p className="text-faint px-3 pb-2">{t('common.noResults')}</p>}
    </div>
  );
}
