/*
 * Shows grouped entries under a search field and reports the id of the one chosen, either in place
 * or in a dialog. The groups go to the autocomplete as its items, and it hands each group and
 * entry that is left back to the drawing functions inside the list. It filters by itself unless
 * the caller listens to the query, who then has to pass in the matching groups. Nothing here
 * closes the dialog after a choice; that is up to whoever handles the chosen id.
 */
import { Autocomplete } from '@base-ui/react/autocomplete';
import { cn, DropdownMenuShortcut, MENU_LABEL, menuItemClass } from '@velto/ui';
import { Search } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Dialog, DialogContent } from '../dialog.tsx';

export interface CommandItem {
  /**
   * Reaches `onChoose` without its group, so it has to be unique across all groups and not just
   * within one.
   */
  id: string;
  /**
   * The autocomplete reads the `label` of an object, so this is both what is drawn and what the
   * query is matched against.
   */
  label: string;
  icon?: ReactNode;
  shortcut?: string;
  disabled?: boolean;
}

export interface CommandGroup {
  /**
   * Also the React key of its group, so two groups under the same heading would clash; a group
   * without one is keyed by its index.
   */
  heading?: string;
  items: readonly CommandItem[];
}

interface CommandProps {
  groups: readonly CommandGroup[];
  onChoose: (id: string) => void;
  /**
   * Also the accessible name of the field, of the list and, in `CommandDialog`, of the dialog, so
   * it must make sense when read alone.
   */
  placeholder: string;
  emptyText?: string;
  /** For a caller that filters by itself: the list then shows all that it is given. */
  onQueryChange?: (query: string) => void;
  className?: string;
}

/** A list with a search field, walked by the arrow keys. */
export function Command({ groups, onChoose, placeholder, emptyText, onQueryChange, className }: CommandProps) {
  const { t } = useTranslation();
  return (
    <Autocomplete.Root
      inline
      open
      keepHighlight
      autoHighlight="always"
      items={groups}
      mode={onQueryChange ? 'none' : 'list'}
      onValueChange={(query) => onQueryChange?.(query)}
    >
      <div data-slot="command" className={cn('flex size-full flex-col overflow-hidden', className)}>
        <div
          data-slot="command-input-wrapper"
          className="border-line flex h-9 shrink-0 items-center gap-2 border-b px-3"
        >
          <Search className="text-faint size-3.5 shrink-0" />
          <Autocomplete.Input
            aria-label={placeholder}
            placeholder={placeholder}
            className="placeholder:text-faint size-full outline-none"
          />
        </div>
        <Autocomplete.Empty className="text-faint px-4 text-center not-empty:py-6">
          {emptyText ?? t('common.noResults')}
        </Autocomplete.Empty>
        <Autocomplete.List
          aria-label={placeholder}
          className="max-h-[300px] scroll-py-1 overflow-x-hidden overflow-y-auto p-1 empty:p-0"
        >
          {({ heading, items }: CommandGroup, index: number) => (
            <Autocomplete.Group
              key={heading ?? index}
              items={items}
              className="border-line not-first:mt-1 not-first:border-t not-first:pt-1"
            >
              {heading && <Autocomplete.GroupLabel className={MENU_LABEL}>{heading}</Autocomplete.GroupLabel>}
              <Autocomplete.Collection>
                {(item: CommandItem) => (
                  <Autocomplete.Item
                    key={item.id}
                    value={item}
                    disabled={item.disabled}
                    className={menuItemClass()}
                    onClick={() => onChoose(item.id)}
                  >
                    {item.icon}
                    <span className="truncate">{item.label}</span>
                    {item.shortcut && <DropdownMenuShortcut>{item.shortcut}</DropdownMenuShortcut>}
                  </Autocomplete.Item>
                )}
              </Autocomplete.Collection>
            </Autocomplete.Group>
          )}
        </Autocomplete.List>
      </div>
    </Autocomplete.Root>
  );
}

interface CommandDialogProps extends CommandProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/**
 * The two selectors reach into `Command` by its `data-slot` and by the role of its options:
 * renaming that slot there would lose the taller field here.
 */
export function CommandDialog({ open, onOpenChange, ...command }: CommandDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      {/* Held at the top, so that the field stays where it is while the list shrinks. */}
      <DialogContent
        showCloseButton={false}
        aria-label={command.placeholder}
        className="top-[18%] max-w-[520px] translate-y-0 p-0"
      >
        <Command {...command} className="[&_[data-slot=command-input-wrapper]]:h-11 [&_[role=option]]:min-h-8" />
      </DialogContent>
    </Dialog>
  );
}
