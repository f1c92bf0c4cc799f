/*
 * Renders the head of a board column as a coloured pill with its label and count. Where the column
 * can be changed, the pill is a button that opens a popover for its name, colour, drop status and
 * removal. The handlers passed in decide which of these parts appear. Every choice goes straight
 * to its handler with the column's id, without a step to confirm; only whether the popover is open
 * is kept here.
 */
import { Check, ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { KanbanColumnColor } from '../../../hooks/use-kanban-column-colors.ts';
import { selectText } from '../../../lib/focus/field-focus.ts';
import { useNameInPlace } from '../../../lib/focus/use-name-in-place.ts';
import { PROJECT_COLOR_PALETTE } from '../../../lib/theme/project-colors.ts';
import type { SessionStatus } from '../../entities/statuses/session-status.tsx';
import { SessionStatusMenu } from '../../entities/statuses/SessionStatusMenu.tsx';
import { Button } from '../../ui/button.tsx';
import { Input } from '../../ui/input.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx';
import type { ColumnActions } from '../types.ts';

interface ColumnHeaderProps extends ColumnActions {
  id: string;
  label: string;
  count: number;
  color?: KanbanColumnColor;
  statuses: readonly SessionStatus[];
  dropStatus?: SessionStatus;
}

const PILL = 'inline-flex h-7 max-w-full items-center gap-1.5 self-start rounded-full px-3 text-sm font-semibold';

/**
 * The current colour is found by comparing strings exactly, so one that is not in the palette, or
 * is written differently, leaves every swatch unmarked.
 */
function Swatches({ current, onChoose }: { current?: string; onChoose: (color: string) => void }) {
  const { t } = useTranslation();
  return (
    <div role="group" aria-label={t('kanban.column.color')} className="flex justify-between">
      {PROJECT_COLOR_PALETTE.map((hex) => (
        <button
          key={hex}
          type="button"
          title={hex}
          aria-pressed={hex === current}
          className="grid size-6 place-items-center rounded-full text-[white]"
          style={{ background: hex }}
          onClick={() => onChoose(hex)}
        >
          {hex === current && <Check className="size-3.5" />}
        </button>
      ))}
    </div>
  );
}

function NameField({ label, onRename, close }: { label: string; onRename: (name: string) => void; close: () => void }) {
  const { t } = useTranslation();
  // An empty name and an unchanged one are dropped here, so `onRename` gets only a real change.
  const field = useNameInPlace((name) => name && name !== label && onRename(name));
  return (
    <Input
      {...field}
      autoFocus
      ref={selectText}
      aria-label={t('kanban.column.name')}
      defaultValue={label}
      onKeyDown={(event) => {
        // Escape puts the old label back. Setting `value` in code fires no change event, so the
        // hook is told through `field.onChange`; the restored name then equals `label` and is not
        // sent.
        const { key, currentTarget, nativeEvent } = event;
        if (key === 'Escape') {
          currentTarget.value = label;
          field.onChange(event);
        }
        // An Enter that ends an input method's composition only accepts the characters, and must
        // not close the field.
        if (key !== 'Enter' || nativeEvent.isComposing) return;
        nativeEvent.preventDefault();
        // The field loses the focus while it is still mounted; closing first would remove it
        // before it could be left in the usual way.
        currentTarget.blur();
        close();
      }}
    />
  );
}

function ColumnSettings(props: ColumnHeaderProps & { close: () => void }) {
  const { id, label, color, statuses, dropStatus, onSelectDropStatus, onUpdateColumn, onRemoveColumn, close } = props;
  const { t } = useTranslation();
  // An empty id stands for no drop status, which is what the clear entry sends. Without
  // `onUpdateColumn` there is no name or colour to go on with, so the choice closes the popover;
  // otherwise it stays open for further changes.
  const select = (statusId: string) => {
    onSelectDropStatus?.(id, statusId);
    if (!onUpdateColumn) close();
  };
  // The name field takes the focus when it is shown, so the status menu takes it only without
  // `onUpdateColumn`. The status part also needs at least one status to offer.
  return (
    <>
      {onUpdateColumn && (
        <div className="flex flex-col gap-3 p-3 pb-0">
          <NameField label={label} close={close} onRename={(name) => onUpdateColumn(id, { name })} />
          <Swatches current={color?.solid} onChoose={(hex) => onUpdateColumn(id, { color: hex })} />
        </div>
      )}
      {onSelectDropStatus && statuses.length > 0 && (
        <>
          <p className="text-faint px-3 pt-3 text-sm">{t('kanban.column.setDropStatus')}</p>
          <SessionStatusMenu
            states={statuses}
            activeState={dropStatus?.id ?? ''}
            clearLabel={t('kanban.column.dropStatusNone')}
            takesFocus={!onUpdateColumn}
            onSelect={select}
            onClear={() => select('')}
          />
        </>
      )}
      {onRemoveColumn && (
        <Button variant="ghost" size="sm" className="text-destructive-ink m-1" onClick={() => onRemoveColumn(id)}>
          {t('kanban.column.remove')}
        </Button>
      )}
    </>
  );
}

export function ColumnHeader(props: ColumnHeaderProps) {
  const { label, count, color, dropStatus, onSelectDropStatus, onUpdateColumn } = props;
  const { t } = useTranslation();
  const [open, setOpen] = useState(false);
  // Without a colour both values are undefined, and the pill keeps the look of its classes.
  const style = { background: color?.accent, color: color?.onAccent };
  const face = (
    <>
      {dropStatus?.icon}
      <span className="truncate">{label}</span>
      <span className="rounded-full px-1.5 ring-1 ring-current/25 ring-inset text-xs tabular-nums">{count}</span>
    </>
  );
  // The popover needs a handler for the drop status or for updates; `onRemoveColumn` alone leaves
  // a plain label.
  if (!onSelectDropStatus && !onUpdateColumn)
    return (
      <span className={PILL} style={style}>
        {face}
      </span>
    );
  // The open state is controlled because `ColumnSettings` has to close the popover itself, after
  // Enter in the name or the choice of a status.
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger>
        <button
          type="button"
          title={t(onUpdateColumn ? 'kanban.column.edit' : 'kanban.column.setDropStatus')}
          className={PILL}
          style={style}
        >
          {face}
          <ChevronDown className="size-3.5 shrink-0" />
        </button>
      </PopoverTrigger>
      <PopoverContent align="start" aria-label={label} className="p-0">
        <ColumnSettings {...props} close={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  );
}
