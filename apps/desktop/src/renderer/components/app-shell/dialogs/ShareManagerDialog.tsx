/*
 * Lists the chats that have a shared link and lets the user open, copy or remove it, or go to the
 * chat. The list comes from the session map, so a row disappears once its session no longer has a
 * link. Removing takes two clicks: the first swaps the row's link buttons for a confirm button,
 * the second revokes the link. Which row is being confirmed is local to the list, while the
 * running removals are kept in an atom.
 */
import { IconButton, Spinner } from '@velto/ui';
import { atom, useAtom, useAtomValue, useSetAtom } from 'jotai';
import { CloudUpload, Copy, ExternalLink, MessageSquare, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { shareManagerOpenAtom } from '../../../atoms/overlays.ts';
import { newestFirst, sessionMetaMapAtom, type SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useNavigation } from '../../../context/NavigationContext.tsx';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';
import { revokeShare } from '../../chat/sharing/share.ts';
import { AirSheet } from '../../ui/air-sheet.tsx';
import { Button } from '../../ui/button.tsx';
import { Empty, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '../../ui/display/empty.tsx';
import { VirtualList } from '../../ui/lists/virtual-list.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';

/**
 * Tells the type checker that the link is present, which the filter in sharedSessionsAtom ensures.
 */
type SharedSession = SessionMeta & { sharedUrl: string };

/**
 * Sessions with a missing or empty link are left out. Sorting makes a new array, so the map keeps
 * its own order.
 */
const sharedSessionsAtom = atom((get) =>
  [...get(sessionMetaMapAtom).values()]
    .filter((session): session is SharedSession => Boolean(session.sharedUrl))
    .toSorted(newestFirst),
);

/** A removal goes on when the dialog closes. */
const revokingIdsAtom = atom<readonly string[]>([]);

const getKey = ({ id }: SharedSession) => id;

/**
 * The second click of a removal. onStart brings the link buttons back at once; if the user asks to
 * remove the same link again while the call runs, this button appears disabled with a spinner.
 */
function RemoveButton({ sessionId, onStart }: { sessionId: string; onStart: () => void }) {
  const { t } = useTranslation();
  const [revokingIds, setRevokingIds] = useAtom(revokingIdsAtom);
  const isRevoking = revokingIds.includes(sessionId);
  const revoke = () => {
    onStart();
    // The updater form matters, as several removals can run at once and each must change the
    // latest list.
    setRevokingIds((ids) => [...ids, sessionId]);
    // The id is taken out on success and on failure, so a failed removal can be tried again. With
    // a and b running, the end of a leaves b in the list.
    void revokeShare(sessionId).finally(() => setRevokingIds((ids) => ids.filter((id) => id !== sessionId)));
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-autofocus -- it takes the place of the button that had the focus
    <Button autoFocus variant="destructive" size="sm" disabled={isRevoking} onClick={revoke}>
      {isRevoking ? <Spinner /> : <Trash2 />}
      {t('shareManager.remove')}
    </Button>
  );
}

function LinkButtons({ session: { id, sharedUrl }, onRemove }: { session: SharedSession; onRemove: () => void }) {
  const { t } = useTranslation();
  const { onOpenUrl } = useAppShellContext();
  const { navigateToSession } = useNavigation();
  const setOpen = useSetAtom(shareManagerOpenAtom);
  // Closes the sheet as well, as it would otherwise cover the chat.
  const goToChat = () => {
    navigateToSession(id);
    setOpen(false);
  };
  // The toast waits for the clipboard, which may refuse the write; then the failure is shown
  // instead.
  const copy = () =>
    navigator.clipboard.writeText(sharedUrl).then(() => toast.success(t('chat.linkCopied')), showFailure);
  return (
    <div className="flex">
      <IconButton icon={<MessageSquare />} label={t('shareManager.goToChat')} onClick={goToChat} />
      <IconButton icon={<ExternalLink />} label={t('sessionMenu.openInBrowser')} onClick={() => onOpenUrl(sharedUrl)} />
      <IconButton icon={<Copy />} label={t('sessionMenu.copyLink')} onClick={() => void copy()} />
      <IconButton
        icon={<Trash2 />}
        label={t('shareManager.remove')}
        className="hover:text-destructive-ink"
        onClick={onRemove}
      />
    </div>
  );
}

function SharedList({ sessions }: { sessions: SharedSession[] }) {
  const { t } = useTranslation();
  const { onOpenUrl } = useAppShellContext();
  // Holds a single id, so asking to remove another link puts the former row back to its link
  // buttons.
  const [confirmingId, setConfirmingId] = useState<string>();
  // The link is shown without its http or https prefix to save room, but opening, copying and the
  // tooltip use it in full.
  const renderRow = (session: SharedSession) => (
    <div className="border-line mx-5 flex h-14 items-center gap-3 border-b">
      <div className="flex min-w-0 flex-1 flex-col items-start *:max-w-full *:truncate">
        <span className="font-medium">{getSessionTitle(session, t('session.defaultTitle'))}</span>
        <button
          type="button"
          title={session.sharedUrl}
          className="text-accent-ink text-sm hover:underline"
          onClick={() => onOpenUrl(session.sharedUrl)}
        >
          {session.sharedUrl.replace(/^https?:\/\//, '')}
        </button>
      </div>
      {confirmingId === session.id ? (
        <RemoveButton sessionId={session.id} onStart={() => setConfirmingId(undefined)} />
      ) : (
        <LinkButtons session={session} onRemove={() => setConfirmingId(session.id)} />
      )}
    </div>
  );
  // The estimate of 56 pixels matches the fixed row height, h-14, at the usual root font size of
  // 16 pixels. Change the two together.
  return <VirtualList className="flex-1" items={sessions} getKey={getKey} estimateSize={56} renderItem={renderRow} />;
}

/** Every chat of the workspace that has a live link. */
export function ShareManagerDialog() {
  const { t } = useTranslation();
  const [open, setOpen] = useAtom(shareManagerOpenAtom);
  // Read from the shared atom, so the list and the empty notice follow changes while the sheet is
  // open.
  const sessions = useAtomValue(sharedSessionsAtom);
  return (
    <AirSheet
      open={open}
      title={t('shareManager.title')}
      icon={<CloudUpload />}
      className="max-w-[1040px]"
      bodyClassName="flex flex-col"
      onClose={() => setOpen(false)}
    >
      <p className="text-muted px-5 py-3">{t('shareManager.description')}</p>
      {sessions.length > 0 ? (
        <SharedList sessions={sessions} />
      ) : (
        <Empty>
          <EmptyHeader>
            <EmptyMedia variant="icon">
              <CloudUpload />
            </EmptyMedia>
            <EmptyTitle>{t('shareManager.empty')}</EmptyTitle>
            <EmptyDescription>{t('shareManager.emptyDesc')}</EmptyDescription>
          </EmptyHeader>
        </Empty>
      )}
    </AirSheet>
  );
}
