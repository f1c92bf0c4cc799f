/*
 * Draws the bell and its list of what waits, runs and has ended. Two atoms feed it, the active
 * nodes and the notifications, and useActivity sorts them into three lists without showing a
 * resolved notification beside its own node. Opening or closing the list marks the notifications
 * as read. Choosing a row closes the list, stores the node to focus and, if need be, switches the
 * workspace.
 */
import { cn, IconButton, Spinner } from '@velto/ui';
import { useAtomValue, useStore } from 'jotai';
import { Bell, Check, CircleAlert, CircleSlash, CircleX } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { activeAirNodesAtom, notificationsAtom, unreadNotificationCountAtom } from '../../../../atoms/air-activity.ts';
import { focusAirNodeAtom } from '../../../../atoms/air.ts';
import { useAppShellContext } from '../../../../context/AppShellContext.tsx';
import {
  convKeyOf,
  isLiveNode,
  keyOf,
  type AirNotification,
  type SeenAirNode,
} from '../../../../lib/air/air-activity.ts';
import { isWindowWorkspace } from '../../../../lib/connection/window-workspace.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../../../ui/popover.tsx';
import { showFailure } from '../../../ui/show-failure.ts';
import { WAIT_KEYS } from './use-air-notifications.ts';

/**
 * The two are told apart by the kind field, which the code looks for with "in".
 */
type Row = SeenAirNode | AirNotification;

/** Of runs that came to no answer. */
const ENDS = {
  error: { mark: <CircleX className="text-destructive-ink" />, labelKey: 'common.failed' },
  cancelled: { mark: <CircleSlash className="text-faint" />, labelKey: 'air.runs.cancelled' },
};

/**
 * Undefined for a run that is done or has no outcome yet; the row then takes the mark of its
 * section.
 */
const endOf = ({ outcome }: Row) => (outcome && outcome !== 'done' ? ENDS[outcome] : undefined);

interface RowsProps {
  title: string;
  mark: ReactNode;
  rows: Row[];
  onFocusNode: (row: Row) => void;
}

/**
 * Draws one section, or nothing at all, heading included, when it has no rows.
 */
function Rows({ title, mark, rows, onFocusNode }: RowsProps) {
  const { t } = useTranslation();
  if (rows.length === 0) return null;
  // An unresolved notification is described by what it waits for. Once resolved, its outcome
  // counts instead: "error" gives the failed label, while "done" gives no label.
  const stateOf = (row: Row) => ('kind' in row && !row.resolvedAt ? WAIT_KEYS[row.kind] : endOf(row)?.labelKey);
  // The workspace is named only if it is not this window's own; otherwise the entry is false and
  // is filtered out before joining. A canvas Trip in a foreign workspace Home ends in "Home ·
  // Trip", in the own workspace in "Trip".
  const describe = (row: Row) => [
    t(stateOf(row) ?? ''),
    !isWindowWorkspace(row.workspaceId) && row.workspaceName,
    row.canvasName || t('air.canvases.untitled'),
  ];
  return (
    <section aria-label={title}>
      <h3 className="text-faint px-2 pt-1.5 pb-1 text-sm font-medium">{title}</h3>
      {rows.map((row) => (
        <button
          key={keyOf(row)}
          type="button"
          className="hover:bg-fill-2 flex w-full items-center gap-2.5 rounded-md px-2 py-1.5 text-left"
          onClick={() => onFocusNode(row)}
        >
          <span className="grid size-4 shrink-0 place-items-center *:size-4">{endOf(row)?.mark ?? mark}</span>
          <span className="min-w-0 flex-1">
            <span className="block truncate">{row.title || t('common.untitled')}</span>
            <span className="text-faint block truncate text-sm">{describe(row).filter(Boolean).join(' · ')}</span>
          </span>
        </button>
      ))}
    </section>
  );
}

/**
 * Example: node A runs, B runs but needs action, C has ended; there is an unresolved notification
 * for B and resolved ones for C and D. Waiting gets B, running gets A, and finished gets node C
 * and notification D.
 */
function useActivity() {
  const nodes = useAtomValue(activeAirNodesAtom);
  const notifications = useAtomValue(notificationsAtom);
  // Compared by convKeyOf and not by the row key, so that a notification can be matched with a
  // node.
  const active = new Set(nodes.map(convKeyOf));
  // A resolved notification is left out while its conversation still has a node, which already
  // stands under running or finished.
  const dealtWith = notifications.filter((entry) => entry.resolvedAt && !active.has(convKeyOf(entry)));
  // A live node that needs action is kept out of running; what stands for it is its unresolved
  // notification.
  return {
    waiting: notifications.filter(({ resolvedAt }) => !resolvedAt),
    running: nodes.filter((node) => isLiveNode(node) && !node.needsAction),
    finished: [...nodes.filter((node) => !isLiveNode(node)), ...dealtWith],
  };
}

/**
 * Gives false for zero, so no empty badge is drawn.
 */
export const CountMark = ({ count }: { count: number }) =>
  count > 0 && (
    <span className="bg-accent text-background tabular absolute -top-0.5 -right-0.5 h-3.5 min-w-3.5 rounded-full px-1 text-[10px] leading-3.5 font-semibold">
      {count}
    </span>
  );

/** The bell: what waits, runs and has ended on all canvases. A row leads to its node. */
export function AirNotifications({ hideWhenEmpty }: { hideWhenEmpty?: boolean }) {
  const { t } = useTranslation();
  const store = useStore();
  const { onSelectWorkspace } = useAppShellContext();
  const [isOpen, setOpen] = useState(false);
  const { waiting, running, finished } = useActivity();
  const unread = useAtomValue(unreadNotificationCountAtom);
  const isEmpty = waiting.length + running.length + finished.length === 0;
  // An open list stays even when its last row goes, so the popover does not vanish under the user.
  // The return must come after the hooks above, whose number may not change between draws.
  if (isEmpty && hideWhenEmpty && !isOpen) return null;

  const toggle = (open: boolean) => {
    setOpen(open);
    // The spread comes last, so an earlier readAt wins: an entry read at 1000 keeps 1000, and one
    // without gets the present time. As this also runs on closing, entries that came in while the
    // list was open are marked too.
    store.set(notificationsAtom, (entries) => entries.map((entry) => ({ readAt: Date.now(), ...entry })));
  };
  // The target is stored before the switch of workspace begins, so it is already there when the
  // other workspace opens. A failed switch is shown to the user; the list is closed by then.
  const onFocusNode = ({ workspaceId, canvasId, groupId, blockId }: Row) => {
    toggle(false);
    store.set(focusAirNodeAtom, { workspaceId, canvasId, groupId, blockId });
    if (!isWindowWorkspace(workspaceId)) onSelectWorkspace(workspaceId).catch(showFailure);
  };
  return (
    <Popover open={isOpen} onOpenChange={toggle}>
      <PopoverTrigger>
        <IconButton
          icon={<Bell className={cn(running.length > 0 && 'text-accent-ink animate-pulse')} />}
          label={t('air.activity.title')}
          side="bottom"
          className="relative"
        >
          <CountMark count={unread} />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent
        aria-label={t('air.activity.title')}
        align="end"
        sideOffset={10}
        collisionPadding={12}
        className="w-80 p-1.5"
      >
        {isEmpty && <p className="text-faint px-4 py-6 text-center">{t('air.activity.empty')}</p>}
        <Rows
          title={t('air.activity.waiting')}
          mark={<CircleAlert className="text-info-ink" />}
          rows={waiting}
          onFocusNode={onFocusNode}
        />
        <Rows title={t('air.activity.running')} mark={<Spinner />} rows={running} onFocusNode={onFocusNode} />
        <Rows
          title={t('air.activity.finished')}
          mark={<Check className="text-faint" />}
          rows={finished}
          onFocusNode={onFocusNode}
        />
      </PopoverContent>
    </Popover>
  );
}
