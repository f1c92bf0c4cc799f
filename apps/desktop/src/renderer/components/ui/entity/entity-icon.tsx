/*
 * Draws an icon as an emoji, as inline SVG, as an image or, where it is none of these, as the
 * fallback glyph. The kinds are tried in that order and the first fit returns, so each branch
 * relies on those above having been ruled out. The classes for size and frame are worked out
 * beforehand and shared.
 */
import {
  ICON_EMOJI_SIZES,
  ICON_SIZE_CLASSES,
  type IconSize,
  type ResolvedEntityIcon,
} from '@velto/shared/icons/constants';
import { cn } from '@velto/ui';
import type { ComponentType, ReactNode } from 'react';
import { CrossfadeAvatar } from '../display/avatar.tsx';

export type IconComponent = ComponentType<{ className?: string }>;

export interface EntityIconProps {
  icon: ResolvedEntityIcon;
  size?: IconSize;
  fallbackIcon: IconComponent;
  fallback?: ReactNode;
  alt?: string;
  className?: string;
  /** In place of the size's. */
  containerClassName?: string;
  /** Without background, ring and corners. */
  chromeless?: boolean;
  /** Without any container. */
  bare?: boolean;
}

export function EntityIcon(props: EntityIconProps) {
  const { icon, size = 'md', fallbackIcon: Glyph, fallback, alt, className, chromeless, bare } = props;
  // `chromeless` takes away ring and corners but keeps the size; `bare` leaves the whole frame out
  // of `box`.
  const frame = cn(props.containerClassName ?? ICON_SIZE_CLASSES[size], !chromeless && 'ring-line rounded-xs ring-1');
  const ground = !chromeless && 'bg-fill-2';
  const box = cn('inline-flex shrink-0 items-center justify-center leading-none', !bare && frame);
  if (icon.kind === 'emoji') {
    return (
      <span title={alt} className={cn(box, ICON_EMOJI_SIZES[size], !bare && ground, className)}>
        {icon.value}
      </span>
    );
  }
  // A colourable file without markup falls through to the image below.
  if (icon.kind === 'file' && icon.colorable && icon.rawSvg) {
    // The icon cache has cleaned the markup; as an image it could not take the text's colour.
    const markup = { __html: icon.rawSvg };
    return (
      <span
        title={alt}
        className={cn(box, bare && 'size-3.5', '*:size-full', className)}
        dangerouslySetInnerHTML={markup}
      />
    );
  }
  // `fallback` goes before `fallbackIcon`, and also serves as the avatar's fallback for a file.
  const glyph = fallback ?? <Glyph className={cn('text-muted', bare ? 'size-3.5' : 'size-full p-0.5')} />;
  if (icon.kind === 'file') {
    return (
      <CrossfadeAvatar
        src={icon.value}
        alt={alt}
        fallback={glyph}
        className={cn(frame, className)}
        fallbackClassName={cn(ground)}
      />
    );
  }
  return (
    <span title={alt} className={cn(box, !bare && ground, className)}>
      {glyph}
    </span>
  );
}

// Set on the function itself, so it can be read without rendering an icon.
EntityIcon.acceptsBare = true;
