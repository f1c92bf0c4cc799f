/*
 * Draws the row beneath a turn: a button with the totals of changed files and lines, then icons
 * for what can be done with the response. It keeps no state and takes the card's whole props, of
 * which it reads a part; an icon whose callback is absent is left out. From the card's module only
 * a type is imported, so the two don't load each other at run time.
 */
import { GitBranch, ListTree, Maximize2, Share } from 'lucide-react';
import { useMemo, type MouseEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../cn.ts';
import { CopyButton } from '../markdown/code/CopyButton.tsx';
import { IconButton } from '../widgets/IconButton.tsx';
import { collectFileChangesFromActivities } from './file-change.ts';
import { countChangedLines } from './line-counts.ts';
import type { TurnCardProps } from './TurnCard.tsx';
import type { ActivityItem } from './turns.ts';

function ChangesButton({ activities, onOpen }: { activities: ActivityItem[]; onOpen?: () => void }) {
  const { t } = useTranslation();
  // From activities to file changes to totals; the result is kept until the list is another one.
  const { files, added, removed } = useMemo(
    () => countChangedLines(collectFileChangesFromActivities(activities)),
    [activities],
  );
  // A turn that changed no files gets no button, and the icons move up to the left edge.
  if (files === 0) return null;
  return (
    <button
      type="button"
      className="text-muted hover:bg-fill-2 ring-line tabular flex h-6 items-center gap-2 rounded-sm px-2 text-sm ring-1 ring-inset"
      onClick={onOpen}
    >
      {t('turn.filesChanged', { count: files })}
      {added > 0 && <span className="text-success-ink">+{added}</span>}
      {removed > 0 && <span className="text-destructive-ink">−{removed}</span>}
    </button>
  );
}

/** What can be done with a finished turn. */
export function TurnFooter(props: TurnCardProps) {
  const { activities, response, onBranch, onShareBlock, onPopOut, onOpenDetails } = props;
  const { t } = useTranslation();
  // Undefined for a plan, which takes away copying, branching and sharing at once; the pop-out and
  // the details don't depend on it.
  const answer = response?.isPlan ? undefined : response;
  // Alt turns the default around: without it the branch is asked for in a new panel.
  const branch = ({ altKey }: MouseEvent) => answer && onBranch?.(answer.messageId, { newPanel: !altKey });
  return (
    <div className={cn('mt-2 flex h-7 items-center gap-1', props.compactMode && 'mt-1')} data-search-exclude="true">
      <ChangesButton activities={activities} onOpen={props.onOpenMultiFileDiff} />
      <div
        className={cn(
          'flex gap-0.5 first:-ml-1.5',
          'opacity-0 group-focus-within/turn:opacity-100 group-hover/turn:opacity-100 pointer-coarse:opacity-100',
          props.isLastResponse && 'opacity-100',
        )}
      >
        {answer && <CopyButton text={answer.text} />}
        {answer && onBranch && (
          <IconButton label={t('turn.branch')} onClick={branch}>
            <GitBranch />
          </IconButton>
        )}
        {answer && onShareBlock && (
          <IconButton label={t('turn.share')} onClick={() => onShareBlock([answer.messageId])}>
            <Share />
          </IconButton>
        )}
        {response && onPopOut && (
          <IconButton label={t('turn.popOut')} onClick={() => onPopOut(response.text, response.messageId)}>
            <Maximize2 />
          </IconButton>
        )}
        {activities.length > 0 && onOpenDetails && (
          <IconButton label={t('turn.details')} onClick={onOpenDetails}>
            <ListTree />
          </IconButton>
        )}
      </div>
    </div>
  );
}
