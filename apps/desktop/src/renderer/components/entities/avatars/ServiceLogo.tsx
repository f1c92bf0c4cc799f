/*
 * Shows a service's logo, with the caller's icon on a filled ground as the fallback.
 */
import type { ReactNode } from 'react';
import { CrossfadeAvatar } from '../../ui/display/avatar.tsx';

interface ServiceLogoProps {
  logo?: string | null;
  name: string;
  fallbackIcon: ReactNode;
  /**
   * Replaces the default as a whole, so it must bring its own size.
   */
  className?: string;
}

export function ServiceLogo({
  logo,
  name,
  fallbackIcon,
  className = 'ring-line size-6 rounded-sm ring-1',
}: ServiceLogoProps) {
  return (
    <CrossfadeAvatar
      src={logo}
      alt={name}
      fallback={fallbackIcon}
      className={className}
      fallbackClassName="bg-fill-2"
    />
  );
}
