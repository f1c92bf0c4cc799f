/*
 * A button that opens a menu of options, with a search field when the list is long.
 * SettingsMenuSelect finds the chosen option, builds the trigger from it and gives that same
 * trigger to ShortMenu or SearchMenu, so both look alike when closed. A choice goes out through
 * onValueChange, and the highlighted option through onHover. Whoever previews on onHover relies on
 * the closing null, so each menu sends it on closing and SettingsMenuSelect sends it on unmount.
 */
import { Combobox } from '@base-ui/react/combobox';
import {
  cn,
  MenuChoices,
  FLOATING_SURFACE,
  menuItemClass,
  POPUP_LAYER,
  PopupMenu,
  type TriggerElement,
} from '@velto/ui';
import { Check } from 'lucide-react';
import { useEffect, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useLatest } from '../../lib/use-latest.ts';
import { ComboboxSearch } from '../ui/pickers/combobox-search.tsx';
import { SelectButton } from '../ui/pickers/select-button.tsx';
import { settingsUI } from './settings-ui.ts';
import { SettingsRow } from './SettingsRow.tsx';

/**
 * Eight options still open the plain menu; the ninth brings the search field, unless the caller
 * sets `searchable`.
 */
const MOST_OPTIONS_WITHOUT_SEARCH = 8;

export interface SettingsMenuSelectOption<Value extends string = string> {
  value: Value;
  label: string;
  description?: string;
  icon?: ReactNode;
}

export interface SettingsMenuSelectProps<Value extends string = string> {
  value: Value;
  onValueChange: (value: Value) => void;
  options: readonly SettingsMenuSelectOption<Value>[];
  placeholder?: string;
  disabled?: boolean;
  className?: string;
  menuWidth?: number;
  /** The option under the pointer or the arrow keys, for a preview; null when that ends. */
  onHover?: (value: Value | null) => void;
  searchable?: boolean;
  searchPlaceholder?: string;
  /** What is chosen here, for those who don't see the row. */
  ariaLabel?: string;
}

type MenuProps<Value extends string> = SettingsMenuSelectProps<Value> & { trigger: TriggerElement };

/**
 * A blank query finds everything, but otherwise its spaces count: " blue" finds "Cold blue", while
 * " arctic" doesn't find "Arctic". Each text is searched by itself, so a query can't match across
 * label and description.
 */
export function matchesOption({ label, value, description = '' }: SettingsMenuSelectOption, query: string): boolean {
  return !query.trim() || [label, value, description].some((text) => text.toLowerCase().includes(query.toLowerCase()));
}

/**
 * Focus on an item starts its preview. Both the pointer leaving the menu and the menu closing end
 * it, so null may come more than once and must be harmless to repeat. Disabling works through the
 * trigger alone.
 */
function ShortMenu<Value extends string>(props: MenuProps<Value>) {
  const { value, onValueChange, options, menuWidth = 280, onHover, trigger } = props;
  return (
    <PopupMenu
      onOpenChange={(isOpen) => !isOpen && onHover?.(null)}
      trigger={trigger}
      align="end"
      style={{ width: menuWidth }}
      onMouseLeave={() => onHover?.(null)}
    >
      <MenuChoices
        value={value}
        choices={options.map((option) => ({ ...option, onFocus: () => onHover?.(option.value) }))}
        onChange={onValueChange}
      />
    </PopupMenu>
  );
}

function SearchResult({ value, label, description, icon }: SettingsMenuSelectOption) {
  return (
    <Combobox.Item value={value} className={menuItemClass()}>
      {icon}
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="truncate">{label}</span>
        {description && <span className={settingsUI.descriptionSmall}>{description}</span>}
      </span>
      <Combobox.ItemIndicator>
        <Check className="size-3.5" />
      </Combobox.ItemIndicator>
    </Combobox.Item>
  );
}

function SearchMenu<Value extends string>(props: MenuProps<Value>) {
  const { t } = useTranslation();
  const {
    value,
    onValueChange,
    options,
    menuWidth = 280,
    onHover,
    trigger,
    searchPlaceholder = t('common.search'),
  } = props;
  // The combobox works on bare values, and this map leads back to the option for its label, its
  // search texts and its row. Values should be unique: of two options with the same one, only the
  // later is shown. The lookups with `!` hold because the items are this map's own keys.
  const byValue = new Map(options.map((option) => [option.value, option]));
  // A null from the combobox means that nothing is selected, and is not passed on, so the caller's
  // value can't be cleared from here. The preview ends only once the closing has completed, not
  // when it starts.
  return (
    <Combobox.Root<Value>
      autoHighlight
      disabled={props.disabled}
      items={[...byValue.keys()]}
      itemToStringLabel={(key) => byValue.get(key)?.label ?? key}
      filter={(key, query) => matchesOption(byValue.get(key)!, query)}
      value={value}
      onValueChange={(next) => next !== null && onValueChange(next)}
      onItemHighlighted={(key) => onHover?.(key ?? null)}
      onOpenChangeComplete={(isOpen) => !isOpen && onHover?.(null)}
    >
      <Combobox.Trigger render={trigger} />
      <Combobox.Portal>
        <Combobox.Positioner align="end" sideOffset={4} collisionPadding={8} className={POPUP_LAYER}>
          <Combobox.Popup
            data-slot="popover-content"
            aria-label={props.ariaLabel}
            className={cn(
              FLOATING_SURFACE,
              'flex max-h-[min(300px,var(--available-height))] max-w-(--available-width) flex-col',
            )}
            style={{ width: menuWidth }}
          >
            <ComboboxSearch label={searchPlaceholder} />
            <Combobox.Empty className="text-faint text-center not-empty:py-5">{t('common.noResults')}</Combobox.Empty>
            <Combobox.List className="scroll-py-1 overflow-y-auto p-1 empty:p-0">
              {(key: Value) => <SearchResult key={key} {...byValue.get(key)!} />}
            </Combobox.List>
          </Combobox.Popup>
        </Combobox.Positioner>
      </Combobox.Portal>
    </Combobox.Root>
  );
}

export function SettingsMenuSelect<Value extends string>(props: SettingsMenuSelectProps<Value>) {
  const { value, options, placeholder, disabled, className, ariaLabel } = props;
  // The default is worked out from the number of options, so a list that grows past the limit
  // while mounted switches from one menu component to the other, and an open menu would start
  // over.
  const { searchable = options.length > MOST_OPTIONS_WITHOUT_SEARCH } = props;
  const { t } = useTranslation();
  // Read through a getter so that the cleanup calls the handler of the latest render, not the one
  // from the first.
  const latestOnHover = useLatest(props.onHover);
  // The page may be left while its menu is open.
  useEffect(() => () => latestOnHover()?.(null), [latestOnHover]);
  const chosen = options.find((option) => option.value === value);
  // With `||` an empty label falls back too, as does a value that is in none of the options.
  const text = chosen?.label || (placeholder ?? t('common.select'));
  // An aria-label replaces the button's own text for screen readers, so the chosen text is put
  // into it: "Font: Arial" rather than only "Font".
  const trigger = (
    <SelectButton
      data-slot="select-trigger"
      aria-label={ariaLabel && `${ariaLabel}: ${text}`}
      disabled={disabled}
      className={cn('@md/panel:max-w-64', className)}
    >
      {chosen?.icon}
      <span className="truncate">{text}</span>
    </SelectButton>
  );
  return searchable ? <SearchMenu {...props} trigger={trigger} /> : <ShortMenu {...props} trigger={trigger} />;
}

export interface SettingsMenuSelectRowProps<Value extends string = string> extends SettingsMenuSelectProps<Value> {
  label: string;
  description?: string;
  inCard?: boolean;
}

export function SettingsMenuSelectRow<Value extends string>(props: SettingsMenuSelectRowProps<Value>) {
  // className goes to the row and not to the button. The row gets no htmlFor, so its label is
  // plain text and the button is named through ariaLabel instead; one passed by the caller comes
  // later in the spread and wins over the label.
  const { label, description, inCard, className, ...select } = props;
  return (
    <SettingsRow {...{ label, description, inCard, className }}>
      <SettingsMenuSelect ariaLabel={label} {...select} />
    </SettingsRow>
  );
}

/** Of a field for a model's name whose list is fetched on demand. */
export interface SearchableModelInputProps {
  value: string;
  onChange: (text: string) => void;
  /** The caller saves here. */
  onBlur?: () => void;
  placeholder?: string;
  models: readonly SettingsMenuSelectOption[];
  isLoading?: boolean;
  onFetchModels?: () => void;
  fetchDisabled?: boolean;
  className?: string;
}
