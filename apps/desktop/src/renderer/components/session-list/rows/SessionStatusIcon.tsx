/*
 * Draws a session's status mark in a list row and opens a menu from it for changing the status or
 * the archive flag. A click records the session's id together with the clicked element; while that
 * record is set, the popover is mounted and anchored to that element. Choosing an entry clears the
 * record first and then passes the change on to the app, so the popover keeps no state of its own.
 */
import { Spinner } from '@velto/ui';
import { memo, useCallback, useState, type MouseEvent } from 'react';
import { useTranslation } from 'react-i18next';
import type { SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useTaskRunState } from '../../../hooks/use-task-run-state.ts';
import { getSessionStatus } from '../../../lib/sessions/display/session-state.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { useSessionActions } from '../../chat/session-menu/use-session-actions.ts';
import { getState, StatusMark, useSessionStatuses, useStatusLabel } from '../../entities/statuses/session-status.tsx';
import { SessionStatusMenu } from '../../entities/statuses/SessionStatusMenu.tsx';
import { keepPress } from '../../ui/entity/entity-row.tsx';
import { Popover, PopoverContent } from '../../ui/popover.tsx';

function StatusPopover({ session, anchor, close }: { session: SessionMeta; anchor: Element; close: () => void }) {
  const { t } = useTranslation();
  const { onSessionStatusChange } = useAppShellContext();
  const { setArchived } = useSessionActions();
  // Serves both archive entries of the menu. Closing comes first, so the popover is already told
  // to go when the session changes.
  const archive = (isArchived: boolean) => {
    close();
    setArchived(session.id, isArchived);
  };
  return (
    <Popover open modal onOpenChange={close}>
      <PopoverContent aria-label={t('status.change')} anchor={anchor} align="start" className="w-auto p-0">
        <SessionStatusMenu
          states={useSessionStatuses()}
          activeState={getSessionStatus(session)}
          isArchived={session.isArchived}
          onArchive={() => archive(true)}
          onUnarchive={() => archive(false)}
          onSelect={(statusId) => {
            close();
            onSessionStatusChange(session.id, statusId);
          }}
        />
      </PopoverContent>
    </Popover>
  );
}

interface StatusSpotProps {
  statusId: string;
  isProcessing?: boolean;
  onClick: (event: MouseEvent) => void;
}

/** No button, which an option can't hold: the keyboard has the row's menu. */
const StatusSpot = memo(function StatusSpot({ statusId, isProcessing, onClick }: StatusSpotProps) {
  const { t } = useTranslation();
  const labelOf = useStatusLabel();
  // An id that no status answers to leaves `status` undefined; the span then has no `aria-label`,
  // and the mark is drawn without a status.
  const status = getState(statusId, useSessionStatuses());
  return (
    <span
      role="img"
      data-no-dnd="true"
      aria-label={status && labelOf(status)}
      title={t('status.change')}
      className="hover:bg-fill-3 -ml-0.5 grid size-5 place-items-center rounded-full"
      onMouseDown={keepPress}
      onContextMenu={keepPress}
      onClick={onClick}
    >
      {isProcessing ? <Spinner className="text-accent" /> : <StatusMark key={status?.id} status={status} />}
    </span>
  );
});

/** The status menu exists only while it is open: rows come and go by the hundred while the list scrolls. */
export function SessionStatusIcon({ session }: { session: SessionMeta }) {
  // The row may be given another session while the popover is open.
  const [opened, setOpened] = useState<{ id: string; anchor: Element }>();
  // Setting state while rendering makes React start over before it shows anything, so the menu
  // never appears for the wrong session. The next pass finds `opened` undefined, which ends the
  // loop.
  if (opened && opened.id !== session.id) setOpened(undefined);
  const latestId = useLatest(session.id);
  const isWorking = useTaskRunState(session) === 'working' || session.isProcessing;
  // The id is read at click time, which keeps it out of the dependencies: a new handler would make
  // the memoised `StatusSpot` render again. `currentTarget` is the span itself, even when the
  // click lands on the mark inside it.
  const open = useCallback(
    ({ currentTarget }: MouseEvent) => setOpened({ id: latestId(), anchor: currentTarget }),
    [latestId],
  );
  return (
    <>
      <StatusSpot statusId={getSessionStatus(session)} isProcessing={isWorking} onClick={open} />
      {opened && <StatusPopover session={session} anchor={opened.anchor} close={() => setOpened(undefined)} />}
    </>
  );
}
