/*
 * Draws a field that shows the chosen option and opens a list of all options, on top of Base UI's
 * select. The caller holds the value: a pick travels from the list through the root to
 * `onValueChange`, and the field changes when the new `value` comes back down. The same `items`
 * feed both sides, once to find the label of the closed field and once to fill the popup. No state
 * is kept here.
 */
import { Select as Base } from '@base-ui/react/select';
import { cn, MENU_LABEL, MENU_SEPARATOR, MENU_SURFACE, menuItemClass, POPUP_LAYER, type PartProps } from '@velto/ui';
import { giveBackFocus } from '@velto/ui/focus';
import { Check, ChevronDown } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import { FIELD } from './field-style.ts';

export interface SelectOption<Value extends string = string> {
  value: Value;
  label: string;
  description?: string;
  icon?: ReactNode;
  disabled?: boolean;
  /** Options of one group stand together under this heading. */
  group?: string;
}

/**
 * These three are left out because the select sets them itself. What remains goes on to the
 * trigger button.
 */
type TriggerProps = Omit<PartProps<typeof Base.Trigger>, 'value' | 'children' | 'onChange'>;

interface SelectProps<Value extends string> extends TriggerProps {
  items: readonly SelectOption<Value>[];
  /**
   * Null and undefined both mean that nothing is chosen.
   */
  value: Value | null | undefined;
  onValueChange: (value: Value) => void;
  placeholder?: string;
  onOpenChange?: (open: boolean) => void;
}

/**
 * The label also goes in as a prop, so typing letters in the open list matches the label and not
 * the description.
 */
function SelectItem({ value, label, description, icon, disabled }: SelectOption) {
  return (
    <Base.Item data-slot="select-item" value={value} label={label} disabled={disabled} className={menuItemClass()}>
      {icon}
      <span className="flex min-w-0 flex-1 flex-col">
        <Base.ItemText className="truncate">{label}</Base.ItemText>
        {description && <span className="text-faint text-sm text-wrap">{description}</span>}
      </span>
      <span className="flex w-5 shrink-0 justify-end">
        <Base.ItemIndicator>
          <Check className="size-3.5" />
        </Base.ItemIndicator>
      </span>
    </Base.Item>
  );
}

function SelectContent({ items }: { items: readonly SelectOption[] }) {
  // A Set keeps the order of first appearance, so options of one group need not be neighbours.
  // Groups X, none, X give two blocks: both X options under their heading, then the one without a
  // group, which gets no heading. A separator stands before each block but the first.
  const groups = [...new Set(items.map(({ group }) => group))];
  return (
    <Base.Portal>
      <Base.Positioner
        align="start"
        alignItemWithTrigger={false}
        sideOffset={4}
        collisionPadding={12}
        className={POPUP_LAYER}
      >
        <Base.Popup
          data-slot="select-content"
          finalFocus={giveBackFocus}
          className={cn(
            MENU_SURFACE,
            'max-h-[min(360px,var(--available-height))] min-w-[max(120px,var(--anchor-width))]',
          )}
        >
          {groups.map((heading, index) => (
            <Fragment key={heading ?? ''}>
              {index > 0 && <div aria-hidden data-slot="select-separator" className={MENU_SEPARATOR} />}
              <Base.Group>
                {heading && (
                  <Base.GroupLabel data-slot="select-label" className={MENU_LABEL}>
                    {heading}
                  </Base.GroupLabel>
                )}
                {items
                  .filter(({ group }) => group === heading)
                  .map((item) => (
                    <SelectItem key={item.value} {...item} />
                  ))}
              </Base.Group>
            </Fragment>
          ))}
        </Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  );
}

/** A field with its list. It takes the options as data, because the field shows a label while the list is not drawn. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  // `disabled` goes to the root and `className` is merged; the rest is spread last on the trigger
  // and so wins over the attributes set there.
  const { items, value, onValueChange, onOpenChange, placeholder, disabled, className, ...trigger } = props;
  // A value that matches no option leaves this undefined. The field then shows the raw value in
  // the faint colour, or the placeholder if there is no value either.
  const chosen = items.find((item) => item.value === value);
  return (
    <Base.Root<Value>
      value={value ?? null}
      disabled={disabled}
      onValueChange={(next) => next !== null && onValueChange(next)}
      onOpenChange={(open) => onOpenChange?.(open)}
    >
      <Base.Trigger
        data-slot="select-trigger"
        className={cn(
          FIELD,
          'data-popup-open:ring-accent flex h-[34px] items-center gap-2 pr-2.5 text-left select-none pointer-coarse:min-h-11',
          '[&>svg]:size-3.5 [&>svg]:shrink-0',
          className,
        )}
        {...trigger}
      >
        {chosen?.icon}
        <span className={cn('min-w-0 flex-1 truncate', !chosen && 'text-faint')}>
          {chosen?.label ?? (value || placeholder)}
        </span>
        <ChevronDown className="text-faint" />
      </Base.Trigger>
      <SelectContent items={items} />
    </Base.Root>
  );
}
