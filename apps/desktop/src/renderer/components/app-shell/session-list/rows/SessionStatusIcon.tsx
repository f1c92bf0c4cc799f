/*
 * Draws a session's status mark and opens a popover for changing the status or archiving. The icon
 * remembers which session and which element were clicked; the popover is mounted from that and
 * anchored to the element. A choice closes the popover and then goes to the shell or to the
 * session actions, so the new status comes back through the session prop. While the session is
 * processing, a spinner takes the mark's place, yet a click still opens the popover.
 */
import { Spinner } from '@velto/ui';
import { useState, type MouseEvent } from 'react';
import { useTranslation } from 'react-i18next';
import type { SessionMeta } from '../../../../atoms/sessions.ts';
import { useAppShellContext } from '../../../../context/AppShellContext.tsx';
import { getSessionStatus } from '../../../../lib/sessions/display/session-state.ts';
import {
  getState,
  StatusMark,
  useSessionStatuses,
  useStatusLabel,
} from '../../../entities/statuses/session-status.tsx';
import { SessionStatusMenu } from '../../../entities/statuses/SessionStatusMenu.tsx';
import { keepPress } from '../../../ui/entity/entity-row.tsx';
import { Popover, PopoverContent } from '../../../ui/popover.tsx';
import { useSessionActions } from '../menus/use-session-actions.ts';

function StatusPopover({ session, anchor, close }: { session: SessionMeta; anchor: Element; close: () => void }) {
  const { t } = useTranslation();
  const { onSessionStatusChange } = useAppShellContext();
  const { setArchived } = useSessionActions();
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

/** Its popover exists only while it is open: rows come and go by the hundred while the list scrolls. */
export function SessionStatusIcon({ session }: { session: SessionMeta }) {
  const { t } = useTranslation();
  // The row may be given another session while the popover is open.
  const [opened, setOpened] = useState<{ id: string; anchor: Element }>();
  // Setting state during rendering makes React render this component again before its children, so
  // the popover isn't drawn for the wrong session. It can't loop, as the next pass finds opened
  // undefined.
  if (opened && opened.id !== session.id) setOpened(undefined);
  const labelOf = useStatusLabel();
  // The lines below cope with no status being found: the label is left out and the mark gets
  // undefined.
  const status = getState(getSessionStatus(session), useSessionStatuses());
  return (
    <>
      {/* No button, which an option can't hold: the keyboard has the row's menu. */}
      <span
        role="img"
        data-no-dnd="true"
        aria-label={status && labelOf(status)}
        title={t('status.change')}
        className="hover:bg-fill-3 -ml-0.5 grid size-5 place-items-center rounded-full"
        onMouseDown={keepPress}
        onContextMenu={keepPress}
        onClick={({ currentTarget }: MouseEvent) => setOpened({ id: session.id, anchor: currentTarget })}
      >
        {session.isProcessing ? <Spinner className="text-accent" /> : <StatusMark key={status?.id} status={status} />}
      </span>
      {opened && <StatusPopover session={session} anchor={opened.anchor} close={() => setOpened(undefined)} />}
    </>
  );
}
