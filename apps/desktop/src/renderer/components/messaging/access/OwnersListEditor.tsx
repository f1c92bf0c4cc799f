/*
 * Lists the people allowed to use the bot, one row each with a button that reports the user id to
 * the caller. It changes nothing itself, so a row stays until the caller passes a shorter list.
 */
import type { MessagingPlatformOwnerInfo } from '@velto/shared/protocol/messaging';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button.tsx';
import { EntityListBadge } from '../../ui/entity/entity-list-badge.tsx';
import { CardNote, CardRow } from '../card-rows.tsx';
import { identityOf, labelOf } from './people.ts';

interface OwnersListEditorProps {
  owners: MessagingPlatformOwnerInfo[];
  /**
   * When false, each row gets a badge saying that the list is not in force; the rows can still be
   * removed.
   */
  enforced: boolean;
  /**
   * Marks the matching row as the user's own; without it no row is marked.
   */
  currentUserId?: string;
  onRemove: (userId: string) => void;
}

export function OwnersListEditor({ owners, enforced, currentUserId, onRemove }: OwnersListEditorProps) {
  const { t } = useTranslation();
  // An empty list shows a note, so the card is never blank.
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
