import { Avatar as Base } from '@base-ui/react/avatar';
import { cn, type PartProps } from '@velto/ui';
import { Children, type ReactNode } from 'react';

export const Avatar = ({ className, ...props }: PartProps<typeof Base.Root>) => (
  <Base.Root
    data-slot="avatar"
    className={cn('relative flex size-9 shrink-0 overflow-hidden rounded-full', className)}
    {...props}
  />
);

export const AvatarImage = ({ className, ...props }: PartProps<typeof Base.Image>) => (
  <Base.Image data-slot="avatar-image" className={cn('size-full object-cover', className)} {...props} />
);

export const AvatarFallback = ({ className, ...props }: PartProps<typeof Base.Fallback>) => (
  <Base.Fallback
    data-slot="avatar-fallback"
    className={cn('bg-fill-3 text-muted flex size-full items-center justify-center font-medium select-none', className)}
    {...props}
  />
);

interface CrossfadeAvatarProps {
  /**
   * Null or an empty string renders no image, so the fallback stays visible.
   */
  src?: string | null;
  /**
   * Empty by default, which makes the picture decorative for screen readers.
   */
  alt?: string;
  fallback: ReactNode;
  /** Gives size and shape. */
  className?: string;
  fallbackClassName?: string;
  imageClassName?: string;
}

/** Shows its fallback until the picture has loaded; a picture from the cache shows at once. */
export function CrossfadeAvatar({
  src,
  alt = '',
  fallback,
  className,
  fallbackClassName,
  imageClassName,
}: CrossfadeAvatarProps) {
  // The image stays mounted while it loads, since the fallback's `:has` selector watches its
  // state. Once it carries neither `data-loading` nor `data-error`, the fallback fades out as the
  // image fades in. A picture that fails stays transparent over the fallback.
  return (
    <Base.Root className={cn('group/avatar relative flex shrink-0 overflow-hidden', className)}>
      <span
        aria-hidden
        className={cn(
          'flex size-full items-center justify-center transition-opacity duration-200 group-has-[>img:not([data-loading],[data-error])]/avatar:opacity-0',
          fallbackClassName,
        )}
      >
        {fallback}
      </span>
      {src && (
        <Base.Image
          keepMounted
          src={src}
          alt={alt}
          className={cn(
            'absolute inset-0 size-full transition-opacity duration-200 data-error:opacity-0 data-loading:opacity-0',
            src.endsWith('.svg') ? 'object-contain' : 'object-cover',
            imageClassName,
          )}
        />
      )}
    </Base.Root>
  );
}

export function AvatarGroup({
  children,
  max = 3,
  className,
}: {
  children: ReactNode;
  max?: number;
  className?: string;
}) {
  // `toArray` drops null, undefined and booleans, so children left out by a condition aren't
  // counted.
  const avatars = Children.toArray(children);
  // With five avatars and a `max` of 3 this is 2, shown as "+2". At zero or below no counter
  // appears.
  const hidden = avatars.length - max;
  return (
    <div className={cn('*:ring-paper *:bg-paper flex items-center -space-x-1.5 *:rounded-full *:ring-2', className)}>
      {avatars.slice(0, max)}
      {hidden > 0 && (
        <span className="relative">
          <span className="bg-fill-3 text-muted tabular flex h-6 min-w-6 items-center justify-center rounded-full px-1 text-xs font-medium">
            +{hidden}
          </span>
        </span>
      )}
    </div>
  );
}
