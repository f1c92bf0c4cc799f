/*
 * Lets the user tick several rows of a searchable list that opens from the caller's own trigger.
 * The combobox handles plain string keys, while a map built from the items on each render supplies
 * the label, icon and disabled state for a key. The selection lives with the caller: a pick goes
 * out through the callback and shows as ticked once it comes back in as the value.
 */
import { Combobox } from '@base-ui/react/combobox';
import {
  cn,
  FLOATING_SURFACE,
  menuItemClass,
  POPUP_LAYER,
  type Align,
  type Side,
  type TriggerElement,
} from '@velto/ui';
import { Check } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { SelectOption } from '../select.tsx';
import { ComboboxSearch } from './combobox-search.tsx';

interface FilterableSelectPopoverProps {
  /** The trigger. */
  children: TriggerElement;
  /**
   * Rows draw only the icon and label, so a group or description would have no place here.
   */
  items: readonly Omit<SelectOption, 'group' | 'description'>[];
  value: string[];
  /**
   * Gets the whole next selection, not just the row that was toggled.
   */
  onValueChange: (value: string[]) => void;
  /**
   * Also names the popup and its search field for screen readers.
   */
  placeholder: string;
  emptyText?: string;
  /** By which a tutorial points at the first row. */
  firstRowMark?: string;
  side?: Side;
  align?: Align;
}

/** Picks any number out of a long list, and stays open after a pick. */
export function FilterableSelectPopover(props: FilterableSelectPopoverProps) {
  const { children, items, value, onValueChange, placeholder, emptyText, side, align = 'start' } = props;
  const { t } = useTranslation();
  // Two items with the same value become one row: it keeps the first one's position but takes the
  // later one's data.
  const byValue = new Map(items.map((item) => [item.value, item]));
  // The list is made of keys, so the search needs this to match what the user reads. A key without
  // an item is shown as itself.
  const labelOf = (key: string) => byValue.get(key)?.label ?? key;
  return (
    <Combobox.Root
      multiple
      autoHighlight
      items={[...byValue.keys()]}
      itemToStringLabel={labelOf}
      value={value}
      onValueChange={(next) => onValueChange(next)}
    >
      <Combobox.Trigger render={children} />
      <Combobox.Portal>
        <Combobox.Positioner side={side} align={align} sideOffset={4} collisionPadding={12} className={POPUP_LAYER}>
          <Combobox.Popup
            data-slot="popover-content"
            aria-label={placeholder}
            className={cn(FLOATING_SURFACE, 'flex max-h-[min(320px,var(--available-height))] w-64 flex-col')}
          >
            <ComboboxSearch label={placeholder} />
            <Combobox.Empty className="text-faint px-4 text-center not-empty:py-5">
              {emptyText ?? t('common.noResults')}
            </Combobox.Empty>
            <Combobox.List className="scroll-py-1 overflow-y-auto p-1 empty:p-0">
              {(key: string, index: number) => (
                <Combobox.Item
                  key={key}
                  value={key}
                  disabled={byValue.get(key)?.disabled}
                  data-tutorial={index === 0 ? props.firstRowMark : undefined}
                  className={menuItemClass()}
                >
                  {byValue.get(key)?.icon}
                  <span className="min-w-0 flex-1 truncate">{labelOf(key)}</span>
                  <Combobox.ItemIndicator>
                    <Check className="size-3.5" />
                  </Combobox.ItemIndicator>
                </Combobox.Item>
              )}
            </Combobox.List>
          </Combobox.Popup>
        </Combobox.Positioner>
      </Combobox.Portal>
    </Combobox.Root>
  );
}
