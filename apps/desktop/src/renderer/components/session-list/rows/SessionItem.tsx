/*
 * Draws one session as a row of the chat list. The outer component works out the session's state,
 * its preview and its age, then hands title, marks, badges and match count to the generic row,
 * wrapped in a colour stripe if the project has one. Search results reach the row in two ways: as
 * a hit from the list's search and as the count of the open chat, read from an atom. Smaller
 * components subscribe to bindings and match count themselves, so a change there need not render
 * the whole row.
 */
import { findLabelById, parseLabelEntry } from '@velto/shared/labels/tree';
import { cn } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { CloudUpload, Compass, Flag, MessageCircleQuestionMark, ShieldAlert } from 'lucide-react';
import { memo, type MouseEvent, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useProjectColorTreatment } from '../../../atoms/appearance.ts';
import { messagingBindingsBySessionAtom } from '../../../atoms/messaging.ts';
import { activeChatMatchAtom } from '../../../atoms/sessions/session-list.ts';
import type { SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useAge } from '../../../hooks/use-age.ts';
import { useTaskRunState } from '../../../hooks/use-task-run-state.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { hasUnreadMeta } from '../../../lib/sessions/display/session-state.ts';
import { getSessionPreviewText, getSessionTitle } from '../../../lib/sessions/session-title.ts';
import { cutToMatch, highlightMatch } from '../../../lib/text/highlight-match.tsx';
import { EntityListLabelBadge } from '../../entities/labels/LabelBadges.tsx';
import { PLATFORMS } from '../../entities/platforms/MessagingPlatformIcon.tsx';
import { EntityListBadge } from '../../ui/entity/entity-list-badge.tsx';
import { areRowPropsEqual, EntityRow, type EntityRowProps } from '../../ui/entity/entity-row.tsx';
import type { ContentSearchResult } from '../session-ranking.ts';
import { SessionStatusIcon } from './SessionStatusIcon.tsx';

/**
 * Platform id and tint. The order here is the order of the pills.
 */
const PILLS = [
  ['telegram', 'bg-[#0ea5e9]/12 text-[#075985] dark:text-[#7dd3fc]'],
  ['whatsapp', 'bg-[#10b981]/12 text-[#065f46] dark:text-[#6ee7b7]'],
] as const;

/** Tells in a session's row that it can be reached from a phone. */
function PlatformPills({ sessionId }: { sessionId: string }) {
  // A session without bindings has no entry in the map and shows no pill.
  const bindings = useAtomValue(messagingBindingsBySessionAtom).get(sessionId) ?? [];
  return PILLS.filter(([id]) => bindings.some(({ platform }) => platform === id)).map(([id, tint]) => (
    <EntityListBadge key={id} colorClass={tint}>
      {PLATFORMS[id].name}
    </EntityListBadge>
  ));
}

interface SessionItemProps extends Pick<
  EntityRowProps,
  'buttonProps' | 'isSelected' | 'isInMultiSelect' | 'onMouseDown' | 'activatesOnRelease' | 'showSeparator'
> {
  session: SessionMeta;
  query?: string;
  /**
   * The result of the content search for this session; its snippet replaces the preview and its
   * matchCount feeds the badge.
   */
  hit?: ContentSearchResult;
  hasPendingPrompt?: boolean;
  /**
   * Without a colour the row has no stripe and keeps its usual selection bar.
   */
  projectColor?: string | null;
}

interface StateMarksProps extends Pick<SessionMeta, 'isFlagged' | 'sharedUrl' | 'hasUnread' | 'awaitsUser'> {
  hasPendingPrompt?: boolean;
  hasPendingPlan: boolean;
}

/**
 * Takes single fields and not the session, so that memo can skip it when a new session object, say
 * after another message, brings the same marks. Passing the object itself would defeat this.
 */
const StateMarks = memo(function StateMarks(props: StateMarksProps) {
  const { isFlagged, sharedUrl, hasUnread, awaitsUser, hasPendingPrompt, hasPendingPlan } = props;
  const { t } = useTranslation();
  return (
    <>
      {isFlagged && <Flag className="text-info size-3 fill-current" aria-label={t('sidebar.flagged')} />}
      {sharedUrl && <CloudUpload className="text-faint size-3.5" aria-label={t('sessionMenu.shared')} />}
      {hasPendingPrompt && <ShieldAlert className="text-info-ink size-3.5" aria-label={t('chat.permissionRequired')} />}
      {awaitsUser && (
        <MessageCircleQuestionMark className="text-info-ink size-3.5" aria-label={t('chat.waitingForYou')} />
      )}
      {hasPendingPlan && <Compass className="text-accent-ink size-3.5" aria-label={t('session.planPending')} />}
      {hasUnread && <span role="img" aria-label={t('session.unread')} className="bg-accent size-[7px] rounded-full" />}
    </>
  );
});

/** No row is so wide that it shows more. */
const MOST_BADGES = 40;

function SessionBadges({ sessionId, entries }: { sessionId: string; entries: string[] }) {
  const { labels, onSessionLabelsChange } = useAppShellContext();
  // Cut before parsing, so that a session with hundreds of labels costs no more than one with 40.
  const shown = entries.slice(0, MOST_BADGES).map(parseLabelEntry);
  return shown.map(({ id, rawValue }, index) => {
    // An entry whose label is not in the tree gives no badge. The index in the key keeps two
    // entries of the same label apart, for instance with different values.
    const label = findLabelById(labels, id);
    // The badge is given the full entries below, not the 40 shown, so that an edit starts from the
    // complete list and the hidden ones are not lost.
    const change = (next: string[]) => onSessionLabelsChange(sessionId, next);
    return (
      label && (
        <EntityListLabelBadge
          key={`${id}-${index}`}
          label={label}
          rawValue={rawValue}
          sessionLabels={entries}
          onLabelsChange={change}
        />
      )
    );
  });
}

function MatchCount({ session, hit }: SessionItemProps) {
  const own = useAtomValue(activeChatMatchAtom);
  // For the session that the atom names, its count wins over the search hit, even when it is 0:
  // with 5 from the search and 0 in the open chat, no badge appears. Other rows use the hit, and
  // without one show nothing.
  const count = own?.sessionId === session.id ? own.count : hit?.matchCount;
  return count ? <EntityListBadge colorClass="bg-info/25 text-info-ink">{count}</EntityListBadge> : null;
}

function SessionProjectColorWrapper({ color, children }: { color: string; children: ReactNode }) {
  // The stripe is drawn in either case; this setting adds a 6% tint of the same colour behind the
  // row. The stripe ignores the pointer, so that clicks at the edge still reach the row.
  const isTinted = useProjectColorTreatment() === 'stripe-tint';
  return (
    <div
      className="relative"
      style={isTinted ? { background: `color-mix(in srgb, ${color} 6%, transparent)` } : undefined}
    >
      {children}
      <span
        aria-hidden
        className="pointer-events-none absolute inset-y-1.5 left-0 w-[3px] rounded-r-full"
        style={{ backgroundColor: color }}
      />
    </div>
  );
}

/**
 * The custom comparison decides when a row renders again, so a new prop has to be one whose change
 * it notices.
 */
export const SessionItem = memo(function SessionItem(props: SessionItemProps) {
  const { session, query, hit, projectColor, isSelected, isInMultiSelect, activatesOnRelease } = props;
  const { id, labels = [], isFlagged, sharedUrl } = session;
  // Either source is enough: a task run that is waiting, or the session's own flag.
  const awaitsUser = useTaskRunState(session) === 'waiting' || session.awaitsUser;
  const hasUnread = hasUnreadMeta(session);
  // A plan counts as pending while it is the last message and nothing is being processed. A
  // further message or a new run ends that without any flag to reset.
  const hasPendingPlan = session.lastMessageRole === 'plan' && !session.isProcessing;
  const age = useAge(session.lastMessageAt);
  // An absent or empty snippet falls back to the session's usual preview text. A snippet is cut
  // with the query in view, since the line is truncated at its end and could hide the match.
  const preview = hit?.snippet ? cutToMatch(hit.snippet, query ?? '') : getSessionPreviewText(session);
  // Set after the caller's props, so that the attribute always names this row's session.
  const buttonProps = { ...props.buttonProps, 'data-session-id': id };
  const press = (event: MouseEvent) => {
    // Shift with Command or Control and the left button opens the chat in a new panel. The list's
    // own handler is then not called; any other press goes to it unchanged.
    const wantsPanel = event.button === 0 && event.shiftKey && (event.metaKey || event.ctrlKey);
    if (!wantsPanel) return props.onMouseDown?.(event);
    event.preventDefault();
    navigate(routes.view.allSessions(id), { newPanel: true });
  };
  const previewText = <span className="flex-1 basis-12 truncate">{highlightMatch(preview, query)}</span>;
  // Beside many labels the preview wraps out of sight, before it is cut to a single letter.
  const secondLine =
    labels.length > 0 ? (
      <span className="flex h-[18px] flex-1 flex-wrap gap-1 overflow-hidden leading-[18px]">
        <span className="flex max-w-full gap-1 overflow-hidden empty:hidden">
          <SessionBadges key={id} sessionId={id} entries={labels} />
        </span>
        {previewText}
      </span>
    ) : (
      previewText
    );
  const marks = (
    <>
      <PlatformPills sessionId={id} />
      <StateMarks
        {...{ isFlagged, sharedUrl, hasUnread, awaitsUser, hasPendingPlan }}
        hasPendingPrompt={props.hasPendingPrompt}
      />
    </>
  );
  // MatchCount is also drawn for a selected row without a hit, because the open chat can have a
  // count of its own. The second line is left out when there is neither a preview nor a label. The
  // selection bar gives way to the project's stripe at the left edge.
  const row = (
    <EntityRow
      {...{ isSelected, isInMultiSelect, activatesOnRelease, buttonProps }}
      hasMenu
      showSeparator={props.showSeparator}
      onMouseDown={press}
      suppressSelectionBar={Boolean(projectColor)}
      icon={<SessionStatusIcon session={session} />}
      title={highlightMatch(getSessionTitle(session), query)}
      titleClassName={cn(hasUnread && 'font-semibold', session.isRegeneratingTitle && 'animate-pulse')}
      titleSuffix={marks}
      titleTrailing={age}
      badges={(preview || labels.length > 0) && secondLine}
      trailing={query && (hit || isSelected) && <MatchCount session={session} hit={hit} />}
    />
  );
  return projectColor ? <SessionProjectColorWrapper color={projectColor}>{row}</SessionProjectColorWrapper> : row;
}, areRowPropsEqual);
