/*
 * Lists senders who were refused, with buttons to allow or ignore each. The rows are keyed by
 * sender and place, while the buttons are keyed by the order of the whole list, so any shift
 * replaces all the buttons but keeps the rows.
 */
import type { MessagingPendingSenderInfo as PendingSender } from '@velto/shared/protocol/messaging';
import { Clock } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { formatRelativeTime } from '../../../lib/dates.ts';
import { Button } from '../../ui/button.tsx';
import { CardRow, SubRowIcon } from '../card-rows.tsx';
import { identityOf, labelOf } from './people.ts';

interface PendingSendersListProps {
  pending: PendingSender[];
  onAllow: (sender: PendingSender) => void;
  onIgnore: (sender: PendingSender) => void;
}

/** A sender has a row for each place that refused them. */
const keyOf = ({ userId, reason, bindingId }: PendingSender) => [userId, reason, bindingId].join(':');

export function PendingSendersList({ pending, onAllow, onIgnore }: PendingSendersListProps) {
  const { t } = useTranslation();
  // Going from ann, eve to eve, ann changes this string, and so does losing a row. A further
  // attempt by the sender already on top changes just the count and time, so the buttons stay as
  // they are.
  const order = pending.map(keyOf).join();
  return pending.map((sender) => {
    // An entry without a reason counts as refused by the workspace, which decides the wording of
    // the allow button.
    const { reason = 'not-owner', attemptCount: count, lastAttemptAt } = sender;
    const attempts = t('settings.messaging.telegram.access.pending.attempts', { count });
    return (
      <CardRow
        key={keyOf(sender)}
        icon={<SubRowIcon icon={Clock} />}
        title={labelOf(sender)}
        subtitle={[identityOf(sender), attempts, formatRelativeTime(lastAttemptAt)].join(' · ')}
      >
        {/* Whoever writes now comes first, and an answer takes its row away: then each stands where another one stood. */}
        <span key={order} className="no-hasty-clicks flex flex-wrap gap-1">
          <Button variant="outline" size="sm" onClick={() => onAllow(sender)}>
            {reason === 'not-owner'
              ? t('settings.messaging.telegram.access.pending.allow')
              : t('settings.messaging.telegram.access.pending.allowForBinding')}
          </Button>
          <Button variant="ghost" size="sm" onClick={() => onIgnore(sender)}>
            {t('settings.messaging.telegram.access.pending.ignore')}
          </Button>
        </span>
      </CardRow>
    );
  });
}
