/*
 * Lists permission rules and, where the caller passes handlers, lets them be switched between
 * allowed and denied one by one or all at once. The columns stay the same while rules change: the
 * list and the handlers travel by context, which the access cells and the access header read for
 * themselves. No choice is stored here; a switch only calls its handler, and the new position
 * appears when the caller passes changed `data`.
 */
import { cn } from '@velto/ui';
import type { TFunction } from 'i18next';
import { createContext, useContext, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { Column, ColumnDef } from '../../ui/lists/table-model.ts';
import { Info_Badge, Info_StatusBadge } from '../Info_Badge.tsx';
import { SortableHeader } from '../Info_DataTable.tsx';
import { PatternBadge, remarkColumn, sortableHeader } from './cells.tsx';
import { ExpandableTable, type TableOptions } from './ExpandableTable.tsx';

export type PermissionAccess = 'allowed' | 'blocked' | 'denied';
export type PermissionType = 'tool' | 'bash' | 'api' | 'mcp';

export interface PermissionRow {
  access: PermissionAccess;
  type: PermissionType;
  pattern: string;
  comment?: string | null;
}

export type SetDeniedHandler = (row: PermissionRow, denied: boolean) => void;
export type SetAllDeniedHandler = (denied: boolean) => void;

interface Rules {
  data: PermissionRow[];
  onSetDenied?: SetDeniedHandler;
  onSetAllDenied?: SetAllDeniedHandler;
}

/** Kept out of the columns: new ones would draw every cell anew, and take the focus from the switch just used. */
const RulesContext = createContext<Rules>({ data: [] });

/**
 * Rules of type `tool` and `api` show a badge only, and the switch for all rules leaves them out
 * of its state.
 */
const isDeniable = ({ type }: PermissionRow) => type === 'bash' || type === 'mcp';

interface AccessSwitchProps {
  label: string;
  /** Undefined while some are denied and some are not. */
  denied: boolean | undefined;
  onChoose: (denied: boolean) => void;
}

function AccessSwitch({ label, denied, onChoose }: AccessSwitchProps) {
  const { t } = useTranslation();
  // With `denied` undefined neither comparison holds, so both buttons stay unpressed and either
  // can be chosen.
  const part = (denies: boolean, text: string, tint: string) => (
    <button
      type="button"
      aria-pressed={denied === denies}
      className={cn('rounded-xs px-1.5 py-0.5', denied === denies ? tint : 'text-faint hover:text-foreground')}
      onClick={() => onChoose(denies)}
    >
      {text}
    </button>
  );
  return (
    <div
      role="group"
      aria-label={label}
      className="ring-line-strong flex w-fit rounded-sm p-0.5 text-sm font-medium whitespace-nowrap ring-1 select-none ring-inset"
    >
      {part(false, t('table.accessAllowed'), 'bg-accent/12 text-accent-ink')}
      {part(true, t('table.accessDenied'), 'bg-destructive/12 text-destructive-ink')}
    </div>
  );
}

function AccessCell({ rule }: { rule: PermissionRow }) {
  const { onSetDenied } = useContext(RulesContext);
  // Without a handler, or for a type that cannot be denied, the rule is only shown: `denied` and
  // `blocked` share one badge.
  if (!onSetDenied || !isDeniable(rule))
    return <Info_StatusBadge status={rule.access === 'allowed' ? 'allowed' : 'blocked'} />;
  const denied = rule.access === 'denied';
  // A press on the side already chosen calls nothing, so the handler hears of real changes only.
  return (
    <AccessSwitch
      label={rule.pattern}
      denied={denied}
      onChoose={(next) => next !== denied && onSetDenied(rule, next)}
    />
  );
}

function AccessHeader({ column }: { column: Column<PermissionRow> }) {
  const { t } = useTranslation();
  const { data, onSetAllDenied } = useContext(RulesContext);
  if (!onSetAllDenied) return <SortableHeader column={column} title={t('table.access')} />;
  // Holds which answers occur, at most `true` and `false`. A denied `bash` rule and an allowed
  // `mcp` rule give both, size 2, so neither side is pressed; two denied ones give a set of just
  // `true`, so the denied side is pressed. An `api` rule does not count.
  const states = new Set(data.filter(isDeniable).map(({ access }) => access === 'denied'));
  // No rule can be switched, so there is nothing for the header to offer.
  if (states.size === 0) return null;
  const label = t('table.allRules');
  return (
    <div className="flex items-center gap-2">
      <AccessSwitch label={label} denied={states.size === 1 ? states.has(true) : undefined} onChoose={onSetAllDenied} />
      {/* Above rules that are stacked, the switch would pass for that of the first one. */}
      <span aria-hidden className="hidden @max-md/panel:inline">
        {label}
      </span>
    </div>
  );
}

/**
 * `Record` makes the compiler ask for a word when an access value is added.
 */
const ACCESS_WORDS: Record<PermissionAccess, string> = {
  allowed: 'table.accessAllowed',
  denied: 'table.accessDenied',
  blocked: 'table.statusBlocked',
};

function columnsOf(t: TFunction, hideTypeColumn?: boolean): ColumnDef<PermissionRow>[] {
  const type: ColumnDef<PermissionRow> = {
    accessorKey: 'type',
    header: sortableHeader(t('common.type')),
    minSize: 80,
    cell: ({ row }) => (
      <Info_Badge color="muted" className="capitalize">
        {row.original.type}
      </Info_Badge>
    ),
  };
  return [
    {
      id: 'access',
      // The search and the order go by the word that is shown.
      accessorFn: ({ access }) => t(ACCESS_WORDS[access]),
      // A component of its own, as it has to read the context through a hook; it can then redraw
      // while the columns stay the same.
      header: ({ column }) => <AccessHeader column={column} />,
      minSize: 80,
      cell: ({ row }) => <AccessCell rule={row.original} />,
    },
    ...(hideTypeColumn ? [] : [type]),
    {
      accessorKey: 'pattern',
      header: sortableHeader(t('table.pattern')),
      minSize: 100,
      cell: ({ row }) => <PatternBadge pattern={row.original.pattern} maxWidth={240} tooltipFrom={30} />,
    },
    remarkColumn(t('table.comment'), ({ comment }) => comment),
  ];
}

/** A narrow panel would show the switches without what they switch: there a rule's cells stand below each other. */
const STACKED_WHEN_NARROW = cn(
  '@max-md/panel:[&_:is(table,thead,tbody)]:block @max-md/panel:[&_tr]:flex @max-md/panel:[&_tr]:flex-wrap',
  '@max-md/panel:[&_tr]:border-line @max-md/panel:[&_tr]:items-center @max-md/panel:[&_tr]:border-b @max-md/panel:[&_tr]:py-1.5',
  '@max-md/panel:[&_:is(td,th)]:max-w-none! @max-md/panel:[&_:is(td,th)]:border-0 @max-md/panel:[&_td]:py-1',
  '@max-md/panel:[&_td]:whitespace-normal! @max-md/panel:[&_th]:grow @max-md/panel:[&_th:not(:first-child)]:hidden',
);

interface PermissionsDataTableProps extends Rules, TableOptions {
  hideTypeColumn?: boolean;
}

export function PermissionsDataTable({
  data,
  hideTypeColumn,
  onSetDenied,
  onSetAllDenied,
  ...options
}: PermissionsDataTableProps) {
  const { t } = useTranslation();
  const columns = useMemo(() => columnsOf(t, hideTypeColumn), [t, hideTypeColumn]);
  // The provider surrounds the overlay's table as well, so both copies show and change the same
  // rules. `className` comes after the spread and takes in `options.className`, which it would
  // otherwise replace.
  return (
    <RulesContext value={{ data, onSetDenied, onSetAllDenied }}>
      <ExpandableTable
        fullscreenTitle={t('settings.permissions.title')}
        {...options}
        className={cn(STACKED_WHEN_NARROW, options.className)}
        columns={columns}
        data={data}
        emptyContent={t('table.noPermissionsConfigured')}
        searchPlaceholder={t('table.searchPatterns')}
        subtitle={t('table.ruleCount', { count: data.length })}
      />
    </RulesContext>
  );
}
