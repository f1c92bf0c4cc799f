/*
 * Draws a button with an icon, a label and, after a dot, a value or the hint that one is missing.
 * `MetadataBadge` splits its props into those that shape the chip and those that go to the button
 * element, and leaves the value to `BadgeValue`, which can take clicks of its own.
 */
import { cn } from '@velto/ui';
import { ChevronDown } from 'lucide-react';
import type { ComponentProps, CSSProperties, MouseEvent, ReactNode } from 'react';

/**
 * The button's native `value` is left out, because here the name means the text that is shown.
 */
export interface MetadataBadgeProps extends Omit<ComponentProps<'button'>, 'value'> {
  label: string;
  value?: string;
  onValueClick?: (event: MouseEvent) => void;
  icon?: ReactNode;
  /** Stands where a value is missing. */
  valueHintIcon?: ReactNode;
  badgeColor?: string;
  /**
   * Changes only the look; a click handler works without it, and `isActive` shows only together
   * with it.
   */
  interactive?: boolean;
  isActive?: boolean;
  showChevron?: boolean;
  shadow?: 'none' | 'minimal';
}

export function BadgeValue({
  value,
  onValueClick,
  valueHintIcon,
}: Pick<MetadataBadgeProps, 'value' | 'onValueClick' | 'valueHintIcon'>) {
  // An empty string counts as missing. Without a hint icon the dot goes too, so that it never
  // trails behind the label.
  if (!value && !valueHintIcon) return null;
  // The value lies inside the badge's button, so without stopping the click here it would also set
  // off the badge's own handler.
  const follow = (event: MouseEvent) => {
    event.stopPropagation();
    onValueClick?.(event);
  };
  return (
    <>
      <span className="opacity-40">·</span>
      {value ? (
        <span
          className={cn(
            'max-w-[140px] truncate font-normal opacity-75',
            onValueClick && 'cursor-pointer opacity-90 hover:underline',
          )}
          {...(onValueClick && { title: value, onClick: follow })}
        >
          {value}
        </span>
      ) : (
        valueHintIcon
      )}
    </>
  );
}

/** A chip of a name and a value; it can be the trigger of a popover. */
export function MetadataBadge(props: MetadataBadgeProps) {
  const { label, value, onValueClick, icon, valueHintIcon, badgeColor = 'var(--foreground)', ...rest } = props;
  // What remains in `button` is spread onto the element, so a new prop that only steers the look
  // must be taken out here.
  const { interactive, isActive, showChevron, shadow = 'minimal', className, style, ...button } = rest;
  // The colour is set after the caller's `style` and wins over a `--badge-color` in it. The ground
  // is a 6 % tint of it, and the text mixes 25 % of it into the foreground.
  return (
    <button
      type="button"
      {...button}
      style={{ ...style, '--badge-color': badgeColor } as CSSProperties}
      className={cn(
        'inline-flex h-7 shrink-0 items-center gap-1.5 rounded-md px-2.5 text-sm font-medium whitespace-nowrap select-none',
        'bg-(--badge-color)/6 text-[color-mix(in_oklab,var(--foreground)_75%,var(--badge-color))]',
        interactive ? 'cursor-pointer hover:bg-(--badge-color)/14' : 'cursor-default',
        interactive && isActive && 'bg-(--badge-color)/14',
        shadow === 'minimal' && 'shadow-xs',
        className,
      )}
    >
      {icon}
      <span className="max-w-60 truncate max-md:max-w-32">{label}</span>
      <BadgeValue value={value} onValueClick={onValueClick} valueHintIcon={valueHintIcon} />
      {showChevron && <ChevronDown className="size-3 opacity-50" />}
    </button>
  );
}
