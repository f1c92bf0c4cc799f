/*
 * Button in the header of the chat list or the board that navigates to the other view. It reads
 * the experience level from shared state and keeps none of its own.
 */
import { IconButton } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { MessagesSquare, SquareKanban } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { experienceLevelAtom } from '../../atoms/appearance.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import { isNavVisibleAt } from '../../lib/sidebar/experience-levels.ts';

/** The board takes the place of the chat list, so the header of each leads to the other. */
export function BoardListToggle({ value }: { value: 'list' | 'board' }) {
  const { t } = useTranslation();
  const level = useAtomValue(experienceLevelAtom);
  if (value === 'board') {
    return (
      <IconButton
        icon={<MessagesSquare />}
        label={t('kanban.showChatList')}
        side="bottom"
        onClick={() => navigate(routes.view.allSessions())}
      />
    );
  }
  // Only the way to the board depends on the level. The way back is returned above, so a user
  // whose level hides the tasks entry can still leave the board.
  if (!isNavVisibleAt(level, 'nav:tasks')) return null;
  return (
    <IconButton
      icon={<SquareKanban />}
      label={t('kanban.showBoard')}
      side="bottom"
      onClick={() => navigate(routes.view.board())}
    />
  );
}
