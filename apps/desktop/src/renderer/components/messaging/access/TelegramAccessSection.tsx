/*
 * Shows who may use the workspace's Telegram bot and who was refused, with a warning on top while
 * the bot or one of its chats is open. The lists come in as props and are not kept here. Each
 * removal, approval or dismissal goes through the desktop API inside attempt, and onChanged then
 * asks the parent to read the lists again, which is what updates the rows.
 */
import type {
  MessagingPendingSenderInfo as PendingSender,
  MessagingPlatformAccessMode,
  MessagingPlatformOwnerInfo,
} from '@velto/shared/protocol/messaging';
import { ShieldAlert, Users } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { Button } from '../../ui/button.tsx';
import { EntityListBadge } from '../../ui/entity/entity-list-badge.tsx';
import { attempt } from '../attempt.ts';
import { CardNote, CardRow, CardSeparator, FoldingRow, SubRowIcon } from '../card-rows.tsx';
import { PendingSendersList } from './PendingSendersList.tsx';
import { identityOf, labelOf } from './people.ts';

interface OwnersListEditorProps {
  owners: MessagingPlatformOwnerInfo[];
  enforced: boolean;
  currentUserId?: string;
  onRemove: (userId: string) => void;
}

/**
 * Draws one row per owner, or a note when there are none. Removal is left to the caller, and the
 * badge for a list not in force depends on enforced alone.
 */
export function OwnersListEditor({ owners, enforced, currentUserId, onRemove }: OwnersListEditorProps) {
  const { t } = useTranslation();
  if (owners.length === 0) return <CardNote>{t('settings.messaging.telegram.access.owners.empty')}</CardNote>;
  return owners.map((owner) => (
    <CardRow key={owner.userId} title={labelOf(owner)} subtitle={identityOf(owner)}>
      {owner.userId === currentUserId && (
        <EntityListBadge colorClass="bg-fill-2">
          {t('settings.messaging.telegram.access.owners.youBadge')}
        </EntityListBadge>
      )}
      {!enforced && (
        <EntityListBadge colorClass="bg-fill-2">
          {t('settings.messaging.telegram.access.owners.notEnforced')}
        </EntityListBadge>
      )}
      <Button
        variant="ghost"
        size="sm"
        aria-label={t('settings.messaging.telegram.access.owners.removeAria', { name: labelOf(owner) })}
        onClick={() => onRemove(owner.userId)}
      >
        {t('settings.messaging.telegram.access.owners.remove')}
      </Button>
    </CardRow>
  ));
}

/**
 * Warns of open access. The standard description is used unless the caller gives its own, as the
 * section does when the bot is restricted but a single chat is open.
 */
export function AccessModeBanner({ description, onLockDown }: { description?: string; onLockDown: () => void }) {
  const { t } = useTranslation();
  return (
    <CardRow
      className="bg-info/10"
      icon={<ShieldAlert className="text-info-ink size-4" />}
      title={t('settings.messaging.telegram.access.banner.title')}
      subtitle={description ?? t('settings.messaging.telegram.access.banner.description')}
    >
      <Button variant="outline" size="sm" onClick={onLockDown}>
        {t('settings.messaging.telegram.access.banner.lockDown')}
      </Button>
    </CardRow>
  );
}

interface TelegramAccessSectionProps {
  accessMode: MessagingPlatformAccessMode;
  owners: MessagingPlatformOwnerInfo[];
  pending: PendingSender[];
  /**
   * True when at least one chat lets everybody in, whatever the bot's own mode is.
   */
  hasOpenBinding: boolean;
  onLockDown: () => void;
  /** The lists should be read again. */
  onChanged: () => void;
}

function AllowedUsers({ accessMode, owners, onChanged }: TelegramAccessSectionProps) {
  const { t } = useTranslation();
  // The list binds only in owner-only mode; in any other, the subtitle says so instead of
  // counting, and each row gets its badge.
  const enforced = accessMode === 'owner-only';
  const counted =
    owners.length === 0
      ? t('settings.messaging.telegram.access.allowedUsersSubtitleEmpty')
      : t('settings.messaging.telegram.access.allowedUsersSubtitle', { count: owners.length });
  // The whole list is written, so it is read first: a stale one would bring back somebody who was just removed.
  const remove = async (userId: string) => {
    // Read at the moment of removal and not taken from the owners prop, which may be out of date.
    const current = await desktopApi().getMessagingPlatformOwners('telegram');
    const rest = current.filter((owner) => owner.userId !== userId);
    // The list just read goes along as the base of the change. If the user was already gone from
    // it, the same people are written back.
    await desktopApi().setMessagingPlatformOwners('telegram', rest, current);
  };
  return (
    <FoldingRow
      startsOpen={owners.length > 0}
      icon={<SubRowIcon icon={Users} />}
      title={t('settings.messaging.telegram.access.allowedUsersTitle')}
      subtitle={enforced ? counted : t('settings.messaging.telegram.access.allowedUsersSubtitleOpen')}
    >
      <OwnersListEditor {...{ owners, enforced }} onRemove={(userId) => void attempt(remove(userId)).then(onChanged)} />
    </FoldingRow>
  );
}

function PendingRequests({ pending, onChanged }: TelegramAccessSectionProps) {
  const { t } = useTranslation();
  // One sender can be pending in several places, so the user id alone does not name a row. The
  // reason and binding tell which refusal is answered, and a missing reason becomes not-owner, the
  // same default that the list uses for its wording.
  const entryOf = ({ reason = 'not-owner', bindingId }: PendingSender) => ({ reason, bindingId });
  const allow = (sender: PendingSender) =>
    attempt(
      desktopApi().allowMessagingPendingSender('telegram', sender.userId, entryOf(sender)),
      t('toast.messagingSenderAllowed', { name: labelOf(sender) }),
    );
  // Unlike allowing, this passes no success message; the row's going is the sign.
  const ignore = (sender: PendingSender) =>
    attempt(desktopApi().dismissMessagingPendingSender('telegram', sender.userId, entryOf(sender)));
  // The heading row carries the count, and each answer is followed by onChanged so that the
  // answered row can drop out.
  return (
    <>
      <CardSeparator />
      <CardRow
        className="pb-0"
        title={t('settings.messaging.telegram.access.pendingRequestsTitle')}
        subtitle={t('settings.messaging.telegram.access.pendingRequestsSubtitle', { count: pending.length })}
      />
      <PendingSendersList
        pending={pending}
        onAllow={(sender) => void allow(sender).then(onChanged)}
        onIgnore={(sender) => void ignore(sender).then(onChanged)}
      />
    </>
  );
}

/** Who may use the workspace's Telegram bot, and who has tried to. */
export function TelegramAccessSection(props: TelegramAccessSectionProps) {
  const { t } = useTranslation();
  // An open bot takes precedence in the banner: its standard text is shown even if single chats
  // are open too. With the bot restricted and one chat open, the text about that chat appears
  // instead.
  const isOpen = props.accessMode === 'open';
  return (
    <>
      {(isOpen || props.hasOpenBinding) && (
        <AccessModeBanner
          description={isOpen ? undefined : t('settings.messaging.telegram.access.banner.descriptionLegacyBinding')}
          onLockDown={props.onLockDown}
        />
      )}
      <CardSeparator />
      <AllowedUsers {...props} />
      {props.pending.length > 0 && <PendingRequests {...props} />}
    </>
  );
}
