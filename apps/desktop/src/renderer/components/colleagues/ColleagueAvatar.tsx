import type { Colleague } from '@velto/shared/colleagues/types';
import { isEmoji } from '@velto/shared/icons/constants';
import { cn } from '@velto/ui';
import { User } from 'lucide-react';
import { useEntityIcon } from '../../lib/icons/index.ts';

interface ColleagueAvatarProps {
  colleague: Pick<Colleague, 'id' | 'icon' | 'updatedAt'>;
  workspaceId: string;
  className?: string;
}

/** One emoji, also in a skin colour, which the icons of things don't know. Any other text is a picture's path. */
export const isFace = (text: string): boolean => isEmoji(text) || /^\p{RGI_Emoji}$/v.test(text);

export const hasPicture = ({ icon }: Pick<Colleague, 'icon'>): boolean => Boolean(icon && !isFace(icon));

function Picture({ colleague: { id, icon, updatedAt }, workspaceId, className }: ColleagueAvatarProps) {
  // A new picture has the old one's path, so the path alone would show the old one for ever.
  const identifier = `${id}:${updatedAt}`;
  const picture = useEntityIcon({ workspaceId, entityType: 'colleague', identifier, iconPath: icon });
  return (
    <span
      className={cn('ring-line grid size-5 shrink-0 place-items-center overflow-hidden rounded-full ring-1', className)}
    >
      {picture.kind === 'file' ? (
        <img src={picture.value} alt="" className="size-full min-h-0 object-cover" />
      ) : (
        <User className="text-faint size-3/5" />
      )}
    </span>
  );
}

export function ColleagueAvatar(props: ColleagueAvatarProps) {
  const { colleague, className } = props;
  if (hasPicture(colleague)) return <Picture {...props} />;
  if (colleague.icon) return <span className={cn('text-[15px] leading-none', className)}>{colleague.icon}</span>;
  return <User className={cn('text-foreground/45 size-4', className)} />;
}
