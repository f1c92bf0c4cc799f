/*
 * Draws an info button that opens the popover with a chat's details, and draws nothing without a
 * session id; the hook runs before that check to keep React's order of hooks.
 */
import { IconButton } from '@velto/ui';
import { Info } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { SessionInfoPopover } from '../SessionInfoPopover.tsx';

/** Opens the chat's title and its files. */
export function FilesPopoverButton({ sessionId }: { sessionId?: string }) {
  const { t } = useTranslation();
  if (!sessionId) return null;
  const trigger = (
    <IconButton label={t('chat.sessionInfo')} side="bottom">
      <Info />
    </IconButton>
  );
  return <SessionInfoPopover sessionId={sessionId} side="bottom" trigger={trigger} />;
}
