/*
 * Radio choices laid out as rows of one card. SettingsRadioGroup holds no choice of its own: it
 * gives the caller's value to the kit's RadioGroup and, through context, to the options inside. A
 * press on another option is reported by the kit as a change, and one on the current option by
 * chooseAgain, so either way the caller hears of it once. SettingsRadioCard also works without a
 * group, and then takes its state from its own props.
 */
import { Radio } from '@base-ui/react/radio';
import { RadioGroup } from '@base-ui/react/radio-group';
import { cn } from '@velto/ui';
import { createContext, useContext, useMemo, type ReactNode } from 'react';
import { AnimatedCollapsibleContent } from '../ui/display/collapsible.tsx';
import { CARD_INSETS, CARD_SURFACE, settingsUI } from './settings-ui.ts';
import { withDividers } from './SettingsCard.tsx';

interface Group {
  value: string;
  /** The kit reports only a change, so a press on the chosen option comes this way. */
  chooseAgain: () => void;
}

/**
 * Null means that there is no group above: SettingsRadioOption throws on it, and SettingsRadioCard
 * takes it as standing alone.
 */
const GroupContext = createContext<Group | null>(null);

/**
 * The `data-disabled:` styles go by the attribute being there, whatever its value. The kit sets it
 * on its radios; the plain button in SettingsRadioCard has to set it itself.
 */
const OPTION = `${CARD_INSETS} hover:bg-fill-1 flex w-full items-center gap-3.5 text-left -outline-offset-2 select-none data-disabled:pointer-events-none data-disabled:opacity-50`;

/**
 * Only a picture, with no role or state, so the element around it must carry both. At Tailwind's
 * default scale the circle is 16px wide, and the selected border of 5px on each side leaves a 6px
 * hole.
 */
export function RadioCircle({ isSelected }: { isSelected: boolean }) {
  return (
    <span
      className={cn(
        'size-4 shrink-0 rounded-full',
        isSelected ? 'border-foreground border-5' : 'border-line-focus border',
      )}
    />
  );
}

export interface SettingsRadioGroupProps<Value extends string = string> {
  value: Value;
  onValueChange: (value: Value) => void;
  children: ReactNode;
  className?: string;
  ariaLabel?: string;
}

export function SettingsRadioGroup<Value extends string>({
  value,
  onValueChange,
  children,
  className,
  ariaLabel,
}: SettingsRadioGroupProps<Value>) {
  // Memoized so that the options don't all render again with each render of the group. That works
  // only while the caller passes the same onValueChange; an inline function makes a new object
  // every time.
  const group = useMemo(() => ({ value, chooseAgain: () => onValueChange(value) }), [value, onValueChange]);
  return (
    <GroupContext value={group}>
      <RadioGroup
        aria-label={ariaLabel}
        value={value}
        onValueChange={(next) => onValueChange(next as Value)}
        className={cn(CARD_SURFACE, className)}
      >
        {withDividers(children)}
      </RadioGroup>
    </GroupContext>
  );
}

export interface SettingsRadioOptionProps {
  value: string;
  label: string;
  description?: string;
  disabled?: boolean;
  className?: string;
}

export function SettingsRadioOption({ value, label, description, disabled, className }: SettingsRadioOptionProps) {
  const group = useContext(GroupContext);
  if (!group) throw new Error('SettingsRadioOption must be used within SettingsRadioGroup');
  // Only the selected option gets a click handler. With one on the others too, a press there would
  // be reported twice, once by the kit and once by the click.
  const isSelected = group.value === value;
  return (
    <Radio.Root
      value={value}
      disabled={disabled}
      className={cn(OPTION, className)}
      onClick={isSelected ? group.chooseAgain : undefined}
    >
      <RadioCircle isSelected={isSelected} />
      <span>
        <span className={settingsUI.label}>{label}</span>
        {description && <span className="text-muted"> · {description}</span>}
      </span>
    </Radio.Root>
  );
}

export interface SettingsRadioCardProps extends SettingsRadioOptionProps {
  icon?: ReactNode;
  badge?: ReactNode;
  /** Unfolds under the option while it is selected. */
  expandedContent?: ReactNode;
  /** This and the next two are for a card outside a group. */
  selected?: boolean;
  onClick?: () => void;
  inCard?: boolean;
}

export function SettingsRadioCard(props: SettingsRadioCardProps) {
  const {
    value,
    label,
    description,
    icon,
    badge,
    disabled,
    expandedContent,
    className,
    selected = false,
    onClick,
    inCard,
  } = props;
  const group = useContext(GroupContext);
  const standsAlone = group === null;
  // Inside a group `selected` and `onClick` have no effect: the group's value decides, and presses
  // go to its onValueChange.
  const isSelected = standsAlone ? selected : group.value === value;
  const content = (
    <>
      <RadioCircle isSelected={isSelected} />
      <span className="min-w-0 flex-1">
        <span className={cn('flex flex-wrap items-center gap-x-2', settingsUI.label)}>
          {label}
          {badge}
        </span>
        {description && <span className={cn('block', settingsUI.description)}>{description}</span>}
      </span>
      {icon}
    </>
  );
  // The unfolding content sits beside the button, not in it, so it may hold controls of its own,
  // and a press there doesn't choose the card. Alone, data-disabled turns false into undefined,
  // since React would write out "false" and the disabled styles would match it. A lone card draws
  // its own surface unless it already lies in one.
  return (
    <div className={cn(standsAlone && !inCard && CARD_SURFACE, className)}>
      {standsAlone ? (
        <button
          type="button"
          role="radio"
          aria-checked={isSelected}
          disabled={disabled}
          data-disabled={disabled || undefined}
          className={OPTION}
          onClick={onClick}
        >
          {content}
        </button>
      ) : (
        <Radio.Root
          value={value}
          disabled={disabled}
          className={OPTION}
          onClick={isSelected ? group.chooseAgain : undefined}
        >
          {content}
        </Radio.Root>
      )}
      {expandedContent && (
        <AnimatedCollapsibleContent isOpen={isSelected} className="pr-4 pb-3.5 pl-11.5">
          {expandedContent}
        </AnimatedCollapsibleContent>
      )}
    </div>
  );
}
