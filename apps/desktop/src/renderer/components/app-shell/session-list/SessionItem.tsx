/*
 * Draws one chat as a row: a leading mark, the title with its state marks and age, and a second
 * line when there is a preview or search snippet. The row is a button that reports clicks upwards,
 * beside a "more" button that appears on hover. Both the context menu and the dropdown show the
 * same SessionMenu. The row keeps no state of its own; what it shows comes from its props and, for
 * the statuses, from the app shell context.
 */
import { cn, DropdownMenu, DropdownMenuTrigger, IconButton, Spinner, StyledDropdownMenuContent } from '@velto/ui';
import { Ellipsis, Flag, ShieldAlert } from 'lucide-react';
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import type { SessionMeta } from '../../../atoms/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import type { RovingItemProps } from '../../../hooks/use-roving-tab-index.ts';
import { shortAge } from '../../../lib/dates.ts';
import { getSessionPreviewText, getSessionTitle } from '../../../lib/sessions/session-title.ts';
import { highlightMatch } from '../../../lib/text/highlight-match.tsx';
import { ContextMenu } from '../../ui/context-menu.tsx';
import { SessionMenu } from './SessionMenu.tsx';
import { StatusGlyph } from '../../entities/statuses/StatusGlyph.tsx';

interface SessionItemProps extends RovingItemProps {
  session: SessionMeta;
  isSelected: boolean;
  /**
   * Shows the shield mark, which is labelled as a permission that is required.
   */
  hasPendingPrompt: boolean;
  /**
   * Marked in both the title and the second line wherever highlightMatch finds it.
   */
  query: string;
  /**
   * Takes the place of the usual preview when given. An empty string counts as given and leaves
   * the row with one line, centred.
   */
  snippet?: string;
  /**
   * inNewPanel is true for a click with Shift and either Meta or Ctrl held; Shift alone opens the
   * chat in the usual way.
   */
  onSelect: (sessionId: string, inNewPanel: boolean) => void;
  onRename: (session: SessionMeta) => void;
}

function LeadingMark({ session }: { session: SessionMeta }) {
  const { sessionStatuses } = useAppShellContext();
  const statusId = session.sessionStatus || 'todo';
  // Work in progress hides the status until it ends.
  if (session.isProcessing) return <Spinner className="text-accent" />;
  // A status that the workspace does not list is passed as undefined, with its id beside it, so
  // StatusGlyph has to cope with that.
  return <StatusGlyph statusId={statusId} status={sessionStatuses.find(({ id }) => id === statusId)} />;
}

function StateMarks({ session, hasPendingPrompt }: Pick<SessionItemProps, 'session' | 'hasPendingPrompt'>) {
  const { t } = useTranslation();
  // A fragment, so that the marks become items of the title's flex row and take their gaps from
  // it.
  return (
    <>
      {session.isFlagged && <Flag className="text-info size-3 fill-current" aria-label={t('sidebar.flagged')} />}
      {hasPendingPrompt && <ShieldAlert className="text-info-ink size-3.5" aria-label={t('chat.permissionRequired')} />}
    </>
  );
}

/**
 * memo compares props by identity. A caller that passes a new onSelect or onRename in each render
 * makes the row draw again each time.
 */
export const SessionItem = memo(function SessionItem(props: SessionItemProps) {
  // What is left after the row's own props belongs to keyboard movement and is spread on the
  // button. A new prop has to be named here, or it would end up on the DOM element.
  const { session, isSelected, hasPendingPrompt, query, snippet, onSelect, onRename, ...rovingProps } = props;
  const { t } = useTranslation();
  const age = shortAge(session.lastMessageAt ?? 0);
  const preview = snippet ?? getSessionPreviewText(session);
  // One element serves both menus, so a command added to SessionMenu appears in each.
  const menu = <SessionMenu session={session} onRename={onRename} />;
  return (
    <ContextMenu menu={menu}>
      <div
        className={cn(
          'group/item relative mx-2 rounded-md',
          isSelected ? 'bg-fill-3' : 'hover:bg-fill-1 has-data-[popup-open]:bg-fill-2',
        )}
      >
        <button
          {...rovingProps}
          type="button"
          aria-selected={isSelected}
          data-session-id={session.id}
          className={cn(
            // One height with and without a second line, which comes when the chat gets its title.
            'flex min-h-[52px] w-full gap-2.5 rounded-md px-2.5 py-2 text-left outline-offset-[-2px]',
            preview ? 'items-start' : 'items-center',
          )}
          onClick={(event) => onSelect(session.id, event.shiftKey && (event.metaKey || event.ctrlKey))}
        >
          <span className="flex h-5 w-3.5 shrink-0 items-center">
            <LeadingMark session={session} />
          </span>
          <span className="min-w-0 flex-1">
            <span className="flex items-center gap-1.5">
              <span
                className={cn(
                  'min-w-0 flex-1 truncate',
                  session.hasUnread ? 'font-semibold' : 'font-medium',
                  session.isRegeneratingTitle && 'animate-pulse',
                )}
              >
                {highlightMatch(getSessionTitle(session, t('session.defaultTitle')), query)}
              </span>
              <StateMarks session={session} hasPendingPrompt={hasPendingPrompt} />
              {session.hasUnread && (
                <span role="img" aria-label={t('session.unread')} className="bg-accent size-[7px] rounded-full" />
              )}
              <span className="text-faint tabular min-w-6 text-right text-sm group-hover/item:invisible">
                {t(age.key, { count: age.count })}
              </span>
            </span>
            {preview && <span className="text-faint block truncate text-sm">{highlightMatch(preview, query)}</span>}
          </span>
        </button>
        <DropdownMenu>
          <DropdownMenuTrigger>
            <IconButton
              label={t('common.more')}
              tooltip={false}
              tabIndex={-1}
              className="absolute top-[5px] right-1.5 size-6 opacity-0 group-hover/item:opacity-100 data-[popup-open]:opacity-100"
            >
              <Ellipsis />
            </IconButton>
          </DropdownMenuTrigger>
          <StyledDropdownMenuContent align="end">{menu}</StyledDropdownMenuContent>
        </DropdownMenu>
      </div>
    </ContextMenu>
  );
});
