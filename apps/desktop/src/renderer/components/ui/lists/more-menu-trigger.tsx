/*
 * Supplies the button that triggers a menu, with a translated label; the caller's props come last
 * and may replace the icon and the label too.
 */
import { DropdownMenuTrigger, IconButton } from '@velto/ui';
import { Ellipsis } from 'lucide-react';
import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';

/** The three dots that open the `DropdownMenu` around them. */
export function MoreMenuTrigger(props: Partial<ComponentProps<typeof IconButton>>) {
  const { t } = useTranslation();
  return (
    <DropdownMenuTrigger>
      <IconButton icon={<Ellipsis />} label={t('common.more')} {...props} />
    </DropdownMenuTrigger>
  );
}
