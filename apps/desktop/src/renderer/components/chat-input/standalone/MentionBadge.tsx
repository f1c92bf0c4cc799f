/*
 * Draws mentions as small labelled badges, singly or as a wrapping row. The row gives each badge
 * its mention's fields and binds the remove callback to that mention, so a badge never needs to
 * know its id. Nothing is kept here: removing only calls the owner, who has to pass a shorter
 * list.
 */
import type { LoadedSkill } from '@velto/shared/skills/types';
import type { LoadedSource } from '@velto/shared/sources/types';
import { cn } from '@velto/ui';
import { X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { SkillAvatar } from '../../entities/avatars/SkillAvatar.tsx';
import { SourceAvatar } from '../../entities/avatars/SourceAvatar.tsx';

export type MentionItemType = 'skill' | 'source' | 'colleague' | 'file' | 'folder';

/**
 * The record that fits the type brings the avatar. A skill or source without its record, or one of
 * the other types, shows its label alone.
 */
export interface ParsedMention {
  id: string;
  type: MentionItemType;
  label: string;
  skill?: LoadedSkill;
  source?: LoadedSource;
}

interface MentionBadgeProps extends Omit<ParsedMention, 'id'> {
  workspaceId?: string;
  onRemove?: () => void;
  className?: string;
}

export function MentionBadge({ type, label, skill, source, workspaceId, onRemove, className }: MentionBadgeProps) {
  const { t } = useTranslation();
  return (
    <span className={cn('bg-fill-2 inline-flex h-6 items-center gap-1.5 rounded-sm px-1.5 text-sm', className)}>
      {type === 'skill' && skill && <SkillAvatar skill={skill} size="xs" workspaceId={workspaceId} />}
      {type === 'source' && source && <SourceAvatar source={source} size="xs" />}
      <span className="max-w-25 truncate">{label}</span>
      {onRemove && (
        <button
          type="button"
          aria-label={t('chat.removeAttachment', { name: label })}
          className="text-faint hover:text-foreground"
          onClick={(event) => {
            // The badge may stand inside something clickable, which must not take the removal for
            // a click on itself.
            event.stopPropagation();
            onRemove();
          }}
        >
          <X className="size-3" />
        </button>
      )}
    </span>
  );
}

interface ActiveMentionBadgesProps {
  mentions: ParsedMention[];
  workspaceId?: string;
  /**
   * Gets the type beside the id, as a skill and a source may share one. The row's keys join both
   * for the same reason: "skill-review" and "source-review" stay apart.
   */
  onRemove?: (id: string, type: MentionItemType) => void;
  className?: string;
}

export function ActiveMentionBadges({ mentions, workspaceId, onRemove, className }: ActiveMentionBadgesProps) {
  // No empty container is left behind, whose className could still take up room.
  if (mentions.length === 0) return null;
  return (
    <div className={cn('flex flex-wrap gap-1', className)}>
      {mentions.map(({ id, ...mention }) => (
        <MentionBadge
          {...mention}
          key={`${mention.type}-${id}`}
          workspaceId={workspaceId}
          onRemove={onRemove && (() => onRemove(id, mention.type))}
        />
      ))}
    </div>
  );
}
