/*
 * Shows marked passages as chips with two buttons, one for the number and one for the excerpt with
 * its note, and reports clicks on either to the owner. A chip that is taken away stays for a
 * moment as inert, which plays its exit motion and keeps it from being clicked.
 */
import { cn, Hint } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { useLeaving } from '../../../lib/use-leaving.ts';
import type { FollowUpProps } from './composer-props.ts';

const MAX_EXCERPT = 50;
/**
 * Must match duration-160 in MOTION: a shorter time would cut the exit short, a longer one would
 * leave an invisible chip taking up room.
 */
const MOTION_MS = 160;
const MOTION = cn(
  'transition duration-160 ease-[cubic-bezier(0.2,0,0.2,1)]',
  'starting:translate-y-1.5 starting:scale-98 starting:opacity-0 inert:-translate-y-1 inert:scale-98 inert:opacity-0',
);

export function formatFollowUpChipText(text: string, fallback: string): string {
  // Splits by code points, so that the cut does not tear a surrogate pair. Of 51 letters, the
  // first 49 and the ellipsis remain, 50 in all.
  const letters = [...text.replaceAll(/\s+/g, ' ').trim()];
  if (letters.length <= MAX_EXCERPT) return letters.join('') || fallback;
  return `${letters
    .slice(0, MAX_EXCERPT - 1)
    .join('')
    .trimEnd()}…`;
}

/** The passages that the user has marked to ask back about. */
export function FollowUpChips({ followUpItems = [], onFollowUpClick, onFollowUpIndexClick }: FollowUpProps) {
  const { t } = useTranslation();
  // Includes chips on their way out, so the group stays until they are gone, even when
  // followUpItems is already empty.
  const chips = useLeaving(followUpItems, ({ id }) => id, MOTION_MS);
  if (chips.length === 0) return null;
  return (
    <div
      role="group"
      aria-label={t('annotation.pending')}
      className="flex max-h-28 flex-wrap gap-1.5 overflow-y-auto px-3 pt-3"
    >
      {chips.map(({ item, isLeaving }, position) => (
        <span
          key={item.id}
          inert={isLeaving}
          className={cn('bg-fill-2 flex h-7 max-w-full items-center rounded-md pl-1 text-sm', MOTION)}
        >
          <Hint label={item.selectedText.trim() || t('chat.selectedText')}>
            <button
              type="button"
              className="bg-background h-5 min-w-5 shrink-0 rounded-sm px-1 text-xs font-medium tabular-nums"
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => onFollowUpIndexClick?.(item)}
            >
              {item.index ?? position + 1}
            </button>
          </Hint>
          <button
            type="button"
            className="text-muted hover:text-foreground h-full truncate px-2"
            onClick={({ currentTarget }) => {
              // The parent is the whole chip. With left 100, width 200 and top 300, the point is x
              // 200 and y 292: centred, 8 pixels above.
              const { left, width, top } = currentTarget.parentElement!.getBoundingClientRect();
              onFollowUpClick?.(item, { x: left + width / 2, y: top - 8 });
            }}
          >
            {formatFollowUpChipText(item.selectedText, t('chat.selectedText'))}
            {' · '}
            <span className="text-foreground">{formatFollowUpChipText(item.noteLabel, t('chat.followUp'))}</span>
          </button>
        </span>
      ))}
    </div>
  );
}
