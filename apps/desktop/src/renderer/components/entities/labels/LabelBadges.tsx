/*
 * Shows the labels of a session as badges that open an editor for their value. A session keeps its
 * labels as a list of text entries, each an id with an optional value, which are parsed for
 * display and formatted again on a change. Each edit hands a whole new list to `onLabelsChange`
 * and leaves the old one untouched. The row above a composer edits by position, the chip in a list
 * by label id.
 */
import {
  extractLabelId,
  flattenLabels,
  formatLabelEntry,
  parseLabelEntry,
  type LabelConfig,
} from '@velto/shared/labels/tree';
import { formatDisplayValue } from '@velto/shared/labels/values';
import { cn } from '@velto/ui';
import { useEffect, useMemo, useState, type CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import { openLabelLink } from '../../../lib/links/label-link.ts';
import { keepPress } from '../../ui/entity/entity-row.tsx';
import { BadgeValue, MetadataBadge } from '../../ui/entity/metadata-badge.tsx';
import { LabelIcon, LabelValueTypeIcon, useLabelColor } from './LabelIcon.tsx';
import { LabelValuePopover, type LabelValuePopoverProps } from './LabelValuePopover.tsx';

interface Entries {
  sessionLabels: readonly string[];
  /**
   * Gets the complete new list. Without it the editor still opens, but changes go nowhere.
   */
  onLabelsChange?: (entries: string[]) => void;
}

/**
 * The formatted text is for display only; opening a link uses the raw value. A label with a type
 * but no value yet still gets the icon of its type.
 */
function useShownValue({ valueType }: LabelConfig, rawValue?: string) {
  const { i18n } = useTranslation();
  return {
    value: rawValue ? formatDisplayValue(rawValue, valueType, i18n.language) : undefined,
    valueHintIcon: valueType && <LabelValueTypeIcon valueType={valueType} />,
    onValueClick: valueType === 'link' && rawValue ? () => openLabelLink(rawValue) : undefined,
  };
}

interface LabelBadgeProps extends Omit<LabelValuePopoverProps, 'children' | 'open' | 'onOpenChange'> {
  /** With it the badge opens by itself, and says so. */
  onAutoOpen?: () => void;
}

export function LabelBadge({ onAutoOpen, ...props }: LabelBadgeProps) {
  const { label, value } = props;
  const [open, setOpen] = useState(false);
  // Setting the state during the render opens the popover before anything is painted. The caller
  // has to drop `onAutoOpen` once it has been called: as long as it is there, closing the popover
  // opens it again.
  if (onAutoOpen && !open) setOpen(true);
  useEffect(() => onAutoOpen?.(), [onAutoOpen]);
  const shown = useShownValue(label, value);
  const color = useLabelColor(label);
  return (
    <LabelValuePopover {...props} open={open} onOpenChange={setOpen}>
      <MetadataBadge
        {...shown}
        label={label.name}
        icon={<LabelIcon label={label} size="lg" />}
        badgeColor={color}
        isActive={open}
        interactive
        showChevron
      />
    </LabelValuePopover>
  );
}

interface LabelBadgeRowProps extends Entries {
  labels: LabelConfig[];
  className?: string;
}

/** The labels above a composer. It works by position, so two entries of one label stay apart. */
export function LabelBadgeRow({ sessionLabels, labels, onLabelsChange, className }: LabelBadgeRowProps) {
  // Flattened first, so that nested labels are found by id too.
  const byId = useMemo(() => new Map(flattenLabels(labels).map((label) => [label.id, label])), [labels]);
  // Stands after `useMemo`, as hooks must run on every render, also with an empty list.
  if (sessionLabels.length === 0) return null;
  // An entry whose label is no longer configured is shown under its id, so it can still be edited
  // or removed. The key joins id and position, since the id alone would repeat for two entries of
  // one label.
  return (
    <div data-beside-message className={cn('flex flex-wrap gap-1.5', className)}>
      {sessionLabels.map(parseLabelEntry).map(({ id, rawValue }, index) => (
        <LabelBadge
          key={`${id}-${index}`}
          label={byId.get(id) ?? { id, name: id }}
          value={rawValue}
          onValueChange={(value) => onLabelsChange?.(sessionLabels.with(index, formatLabelEntry(id, value)))}
          onRemove={() => onLabelsChange?.(sessionLabels.toSpliced(index, 1))}
        />
      ))}
    </div>
  );
}

/**
 * The chip of a label in a list's row. It changes every entry of its label, and is no button: an option can't hold one.
 */
export function EntityListLabelBadge(props: Entries & { label: LabelConfig; rawValue?: string }) {
  const { label, rawValue, sessionLabels, onLabelsChange } = props;
  // The clicked chip, which doubles as the open state: undefined means closed.
  const [anchor, setAnchor] = useState<Element>();
  const shown = useShownValue(label, rawValue);
  // The styles below mix from `--label`, so a label without a colour needs a real one here.
  const color = useLabelColor(label) ?? 'var(--foreground)';
  const isOwn = (entry: string) => extractLabelId(entry) === label.id;
  // Two entries of this label both get the new value; all others keep their value and place.
  const setValue = (value?: string) =>
    onLabelsChange?.(sessionLabels.map((entry) => (isOwn(entry) ? formatLabelEntry(label.id, value) : entry)));
  const remove = () => onLabelsChange?.(sessionLabels.filter((entry) => !isOwn(entry)));
  // The popover stands beside the chip, not inside it: React events bubble up the component tree
  // even out of a portal, so a click in the editor would otherwise reach the chip's `onClick`.
  return (
    <>
      <span
        data-no-dnd="true"
        title={[label.name, shown.value].filter(Boolean).join(' · ')}
        style={{ '--label': color } as CSSProperties}
        className="inline-flex h-[18px] max-w-[120px] shrink-0 items-center gap-1 overflow-hidden rounded-xs bg-(--label)/10 px-1.5 text-xs font-medium text-[color-mix(in_oklab,var(--label)_70%,var(--foreground))]"
        onMouseDown={keepPress}
        onClick={({ currentTarget }) => setAnchor(currentTarget)}
      >
        <span className="truncate">{label.name}</span>
        <BadgeValue {...shown} />
      </span>
      {anchor && (
        <LabelValuePopover
          open
          anchor={anchor}
          label={label}
          value={rawValue}
          onOpenChange={() => setAnchor(undefined)}
          onValueChange={setValue}
          onRemove={remove}
        />
      )}
    </>
  );
}
