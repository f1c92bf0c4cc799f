/*
 * Two looks for a choice among a few options: a compact strip of segments, and a grid of cards
 * with radio circles. Both draw a kit RadioGroup from the same options and keep no state, so the
 * caller must pass the new value back for the mark to move. The kit reports only changes, so a
 * click handler on each option reports a press on the current one.
 */
import { Radio } from '@base-ui/react/radio';
import { RadioGroup } from '@base-ui/react/radio-group';
import { cn } from '@velto/ui';
import type { ReactNode } from 'react';
import { RadioCircle } from './SettingsRadioGroup.tsx';

export interface SettingsSegmentedOption<Value extends string = string> {
  /**
   * Also the React key, so it must be unique within the options.
   */
  value: Value;
  label: string;
  icon?: ReactNode;
}

interface SegmentsProps<Value extends string> {
  value: Value;
  onValueChange: (value: Value) => void;
  options: readonly SettingsSegmentedOption<Value>[];
  className?: string;
  ariaLabel?: string;
}

export interface SettingsSegmentedControlProps<Value extends string = string> extends SegmentsProps<Value> {
  size?: 'sm' | 'md';
}

/**
 * For a press on another option the click handler's comparison fails and the kit's change is the
 * only report; on the current option it is the other way round. Dropping the comparison would
 * report each change twice, the first or second time with the old value.
 */
export function SettingsSegmentedControl<Value extends string>(props: SettingsSegmentedControlProps<Value>) {
  const { value, onValueChange, options, size = 'md', className, ariaLabel } = props;
  return (
    <RadioGroup
      aria-label={ariaLabel}
      value={value}
      onValueChange={(next) => onValueChange(next as Value)}
      className={cn('bg-fill-2 inline-flex flex-wrap gap-0.5 rounded-md p-0.5 @max-md/panel:w-full', className)}
    >
      {options.map((option) => (
        <Radio.Root
          key={option.value}
          value={option.value}
          onClick={() => option.value === value && onValueChange(value)}
          className={cn(
            'text-muted hover:text-foreground flex grow items-center justify-center gap-1.5 rounded-sm whitespace-nowrap transition-colors select-none',
            'data-checked:bg-paper dark:data-checked:bg-fill-3 data-checked:text-foreground data-checked:shadow-xs forced-colors:data-checked:border [&>svg]:size-3.5',
            size === 'sm' ? 'h-[22px] px-2 text-sm' : 'h-[26px] px-2.5 pointer-coarse:h-9',
          )}
        >
          {option.icon}
          {option.label}
        </Radio.Root>
      ))}
    </RadioGroup>
  );
}

export interface SettingsSegmentedControlCardProps<Value extends string = string> extends SegmentsProps<Value> {
  columns?: 2 | 3 | 4;
}

/**
 * Whole class names, because Tailwind finds classes by scanning the source: one put together as
 * `grid-cols-${columns}` would get no styles.
 */
const COLUMNS = { 2: 'grid-cols-2', 3: 'grid-cols-3', 4: 'grid-cols-4' };

/**
 * The number of columns holds only while the panel is wide enough; in a narrow one the cards fall
 * into a single column. The circle is told its state by the same comparison that the click handler
 * uses.
 */
export function SettingsSegmentedControlCard<Value extends string>(props: SettingsSegmentedControlCardProps<Value>) {
  const { value, onValueChange, options, columns = 3, className, ariaLabel } = props;
  return (
    <RadioGroup
      aria-label={ariaLabel}
      value={value}
      onValueChange={(next) => onValueChange(next as Value)}
      className={cn('grid gap-2 @max-md/panel:grid-cols-1', COLUMNS[columns], className)}
    >
      {options.map((option) => (
        <Radio.Root
          key={option.value}
          value={option.value}
          onClick={() => option.value === value && onValueChange(value)}
          className="bg-fill-1 hover:bg-fill-2 data-checked:bg-fill-3 flex items-center gap-2.5 rounded-lg px-3 py-2.5 transition-colors select-none [&>svg]:size-4"
        >
          <RadioCircle isSelected={option.value === value} />
          <span className="min-w-0 flex-1 wrap-anywhere">{option.label}</span>
          {option.icon}
        </Radio.Root>
      ))}
    </RadioGroup>
  );
}
