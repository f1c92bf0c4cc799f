import type {
  MessagingPendingSenderInfo as PendingSender,
  MessagingPlatformAccessMode,
  MessagingPlatformOwnerInfo,
} from '@velto/shared/protocol/messaging';
import { Users } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { attempt } from '../attempt.ts';
import { CardRow, CardSeparator, FoldingRow, SubRowIcon } from '../card-rows.tsx';
import { AccessModeBanner } from './AccessModeBanner.tsx';
import { OwnersListEditor } from './OwnersListEditor.tsx';
import { PendingSendersList } from './PendingSendersList.tsx';
import { labelOf } from './people.ts';

interface TelegramAccessSectionProps {
  accessMode: MessagingPlatformAccessMode;
  owners: MessagingPlatformOwnerInfo[];
  pending: PendingSender[];
  hasOpenBinding: boolean;
  onLockDown: () => void;
  /** The lists should be read again. */
  onChanged: () => void;
}

function AllowedUsers({ accessMode, owners, onChanged }: TelegramAccessSectionProps) {
  const { t } = useTranslation();
  const enforced = accessMode === 'owner-only';
  const counted =
    owners.length === 0
      ? t('settings.messaging.telegram.access.allowedUsersSubtitleEmpty')
      : t('settings.messaging.telegram.access.allowedUsersSubtitle', { count: owners.length });
  // The whole list is written, so it is read first: a stale one would bring back somebody who was just removed.
  const remove = async (userId: string) => {
    const current = await desktopApi().getMessagingPlatformOwners('telegram');
    const rest = current.filter((owner) => owner.userId !== userId);
    await desktopApi().setMessagingPlatformOwners('telegram', rest);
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
  const entryOf = ({ reason = 'not-owner', bindingId }: PendingSender) => ({ reason, bindingId });
  const allow = (sender: PendingSender) =>
    attempt(
      desktopApi().allowMessagingPendingSender('telegram', sender.userId, entryOf(sender)),
      t('toast.messagingSenderAllowed', { name: labelOf(sender) }),
    );
  const ignore = (sender: PendingSender) =>
    attempt(desktopApi().dismissMessagingPendingSender('telegram', sender.userId, entryOf(sender)));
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
