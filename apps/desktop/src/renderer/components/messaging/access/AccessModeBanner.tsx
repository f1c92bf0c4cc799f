/*
 * Draws a tinted card row that warns of open access and offers a button to lock it down; the
 * caller decides when to show it and what the button does, and may replace the standard
 * description.
 */
import { ShieldAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button.tsx';
import { CardRow } from '../card-rows.tsx';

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
