/*
 * Shows filters and grouping as a popup menu with a search field on top. Without text it lists
 * submenus for the kinds of filter and the grouping, then the entries in force; with text it lists
 * matching statuses and labels flat. Rows change the shared filtering state through the set
 * function of their choice and leave the menu open. Key presses are caught before the menu's items
 * see them, so typing reaches the field from elsewhere in the menu, and Enter in the field acts on
 * the first match that is not pinned.
 */
import {
  DropdownMenuLabel,
  MenuChoices,
  DropdownMenuSub,
  LongList,
  PopupMenu,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
  StyledDropdownMenuSubContent,
  StyledDropdownMenuSubTrigger,
} from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { Check, FolderKanban, Inbox, Layers, Tag, Trash2, X } from 'lucide-react';
import { useRef, useState, type KeyboardEvent, type MouseEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { isMac } from '../../../lib/platform.ts';
import { Submenu } from '../../entities/menu-parts.tsx';
import { MenuEntry } from '../../ui/menu-entry.tsx';
import { ChoiceName, FilterButton, FilterModeBadge, type FilterControlProps } from './filter-parts.tsx';
import { offeredGroupings } from './grouping.tsx';
import { searchChoices, type FilterChoice } from './use-list-filters.tsx';

/**
 * Reads altKey from mouse and key events alike, so Alt with a click or with Enter adds the choice
 * as excluded.
 */
const addedMode = ({ altKey }: { altKey: boolean }) => (altKey ? 'exclude' : 'include');

function FilterMenuRow(props: { choice: FilterChoice; showsPath?: boolean }) {
  const { t } = useTranslation();
  const { mode, isPinned, set } = props.choice;
  // A choice without a mode is a plain item that one click adds; once it has a mode it is drawn as
  // a submenu instead. Keeping the menu open lets several be added in a row.
  if (!mode) {
    return (
      <StyledDropdownMenuItem closeOnClick={false} disabled={isPinned} onClick={(event) => set(addedMode(event))}>
        <ChoiceName {...props} />
      </StyledDropdownMenuItem>
    );
  }
  // Enter and a tap fire a click too, but they mean to open the submenu.
  const removeByMouse = ({ nativeEvent }: MouseEvent) => {
    // A click made with the keyboard has a detail of 0 and a tap has a pointerType of touch, so
    // neither removes the entry. Calling set without an argument clears the mode.
    if ((nativeEvent as PointerEvent).pointerType === 'mouse' && nativeEvent.detail > 0) set();
  };
  return (
    <DropdownMenuSub>
      <StyledDropdownMenuSubTrigger onClick={removeByMouse}>
        <ChoiceName {...props} />
        <FilterModeBadge mode={mode} />
      </StyledDropdownMenuSubTrigger>
      <StyledDropdownMenuSubContent>
        <MenuEntry
          icon={Check}
          label={t('filter.include')}
          closeOnClick={false}
          className={mode === 'include' ? 'bg-fill-1' : ''}
          onClick={() => set('include')}
        />
        <MenuEntry
          icon={X}
          label={t('filter.exclude')}
          closeOnClick={false}
          className={mode === 'exclude' ? 'bg-fill-1' : ''}
          onClick={() => set('exclude')}
        />
        <StyledDropdownMenuSeparator />
        <MenuEntry icon={Trash2} label={t('common.clear')} closeOnClick={false} onClick={() => set()} />
      </StyledDropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

function FilterTree({ choices }: { choices: FilterChoice[] }) {
  // A choice with children becomes a submenu, whose trigger does not filter, so its own row is
  // repeated first inside. A label with two children gives three rows there. Deeper levels repeat
  // this through FilterTree.
  const draw = (choice: FilterChoice) => {
    const { key, icon, name, children } = choice;
    if (children.length === 0) return <FilterMenuRow key={key} choice={choice} />;
    const isMarked = choice.isPinned || [choice, ...children].some(({ mode }) => mode);
    return (
      <Submenu key={key} icon={icon} label={name} accessory={isMarked && <Check className="size-3.5" />}>
        <FilterMenuRow choice={choice} />
        <StyledDropdownMenuSeparator />
        <FilterTree choices={children} />
      </Submenu>
    );
  };
  return (
    <LongList isGapless rowHeight={28} className="w-72 max-md:w-full">
      {choices.map(draw)}
    </LongList>
  );
}

function AllFilters({ filtering, grouping }: FilterControlProps) {
  const { t } = useTranslation();
  const { statuses, labels, flatLabels, projects } = filtering;
  // The flat labels are used so that nested ones in force are listed as well. Pinned choices
  // belong here even without a mode; FilterMenuRow then draws them disabled.
  const inForce = [...statuses, ...flatLabels, ...projects].filter(({ mode, isPinned }) => mode || isPinned);
  // Kinds without choices are dropped, so that no submenu opens on an empty list.
  const sections = [
    { icon: <Inbox />, label: t('sidebar.statuses'), choices: statuses },
    { icon: <Tag />, label: t('sidebar.labels'), choices: labels },
    { icon: <FolderKanban />, label: t('sessionMenu.projects'), choices: projects },
  ].filter(({ choices }) => choices.length > 0);
  // The entries in force come last: above, each new one would push the open submenu from under the pointer.
  return (
    <>
      {sections.map(({ icon, label, choices }) => (
        <Submenu key={label} icon={icon} label={label}>
          <FilterTree choices={choices} />
          <DropdownMenuLabel>{t('filter.excludeHint', { key: isMac ? '⌥' : 'Alt' })}</DropdownMenuLabel>
        </Submenu>
      ))}
      <Submenu icon={<Layers />} label={t('sidebar.group')}>
        <MenuChoices
          value={grouping.value}
          choices={offeredGroupings(grouping).map(({ mode, icon: Icon, label }) => ({
            value: mode,
            icon: <Icon />,
            label: t(label),
          }))}
          onChange={grouping.onChange}
        />
      </Submenu>
      {(inForce.length > 0 || filtering.isFiltering) && <StyledDropdownMenuSeparator />}
      {inForce.map((choice) => (
        <FilterMenuRow key={choice.key} choice={choice} showsPath />
      ))}
      {filtering.isFiltering && <MenuEntry icon={Trash2} label={t('filter.clearAll')} onClick={filtering.clear} />}
    </>
  );
}

export function SessionFilterMenu(props: FilterControlProps) {
  const { filtering } = props;
  const { t } = useTranslation();
  const [text, setText] = useState('');
  const field = useRef<HTMLInputElement>(null);
  // Statuses precede labels here and in the drawn list, so the match that Enter takes is the
  // topmost one not pinned. Projects are not searched.
  const results = [...searchChoices(filtering.statuses, text), ...searchChoices(filtering.flatLabels, text)];
  // A menu takes typed letters to jump to an item; here they are the search, wherever the focus is.
  const typeIntoField = (event: KeyboardEvent) => {
    const isInField = event.target === field.current;
    // Printable keys have a name one character long, unlike Enter or Tab. A space counts as text
    // inside the field; elsewhere it is left to the menu, where it can activate the focused item.
    const isText = event.key === 'Backspace' || (event.key.length === 1 && (isInField || event.key !== ' '));
    // Focus moves during keydown, before the browser inserts the character, so the letter that
    // caused the move still lands in the field.
    if (isText) takeFocus(field.current);
    // These four keys move the caret and are kept from the menu, while the up and down arrows pass
    // through so that the menu can move among its items.
    if (isText || (isInField && ['Home', 'End', 'ArrowLeft', 'ArrowRight'].includes(event.key)))
      event.stopPropagation();
    // Enter on a row is left to that row. With blank text the results are not on show, so Enter
    // must not change one unseen.
    if (!isInField || event.key !== 'Enter' || event.nativeEvent.isComposing || !text.trim()) return;
    const first = results.find(({ isPinned }) => !isPinned);
    // Enter works as a toggle: after typing "bug", the first press includes the match and a second
    // one clears it. With Alt held, a match without a mode is excluded.
    first?.set(first.mode ? undefined : addedMode(event));
  };
  // The text is emptied on opening and not on closing, so the results stay as they are while the
  // menu goes away.
  return (
    <PopupMenu
      onOpenChange={(isOpen) => isOpen && setText('')}
      trigger={<FilterButton isFiltering={filtering.isFiltering} />}
      align="end"
      className="w-64"
      onKeyDownCapture={typeIntoField}
    >
      <input
        ref={field}
        value={text}
        aria-label={t('sidebar.searchStatusesLabels')}
        placeholder={t('sidebar.searchStatusesLabels')}
        className="placeholder:text-faint h-7 w-full px-2 outline-none"
        onChange={({ target }) => setText(target.value)}
      />
      <StyledDropdownMenuSeparator />
      {text.trim() ? (
        <LongList isGapless rowHeight={28}>
          {results.map((choice) => (
            <FilterMenuRow key={choice.key} choice={choice} showsPath />
          ))}
        </LongList>
      ) : (
        <AllFilters {...props} />
      )}
      {text.trim() && results.length === 0 && <p className="text-faint py-3 text-center">{t('common.noResults')}</p>}
    </PopupMenu>
  );
}
