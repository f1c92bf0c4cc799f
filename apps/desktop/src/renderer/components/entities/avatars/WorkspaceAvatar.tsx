import { cn } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { workspaceAvatarColorsAtom } from '../../../atoms/appearance.ts';
import { CrossfadeAvatar } from '../../ui/display/avatar.tsx';

const AVATAR_HUES = [258, 232, 210, 300, 332, 12, 34, 282];

/** Only the shift is cut to 32 bits, not the sum: the usual form of this hash would recolour every workspace. */
export function getWorkspaceHue(id: string): number {
  let hash = 5381;
  for (let index = 0; index < id.length; index++) hash += (hash << 5) + id.charCodeAt(index);
  return AVATAR_HUES[Math.abs(hash) % AVATAR_HUES.length]!;
}

interface WorkspaceAvatarProps {
  workspaceId?: string;
  workspaceName?: string;
  src?: string | null;
  /** Gives size and shape. */
  className?: string;
  fallbackClassName?: string;
}

export function WorkspaceAvatar({
  workspaceId,
  workspaceName = '',
  src,
  className,
  fallbackClassName,
}: WorkspaceAvatarProps) {
  const chosen = useAtomValue(workspaceAvatarColorsAtom);
  const [initial = 'W'] = workspaceName.trim();
  const background = workspaceId ? chosen[workspaceId] || `hsl(${getWorkspaceHue(workspaceId)}, 45%, 52%)` : undefined;
  const monogram = (
    <span
      // Drawn like a picture, so that it is no part of the text of the button or row around it.
      data-initial={initial.toUpperCase()}
      className={cn(
        'grid size-full place-items-center text-[10px] font-medium before:content-[attr(data-initial)]',
        background ? 'text-[#fff]' : 'bg-fill-3',
        fallbackClassName,
      )}
      style={{ background }}
    />
  );
  return <CrossfadeAvatar src={src} alt={workspaceName} fallback={monogram} className={className} />;
}
