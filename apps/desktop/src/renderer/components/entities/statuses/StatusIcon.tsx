/*
 * Finds the icon configured for a status and draws it. `resolveStatusIconSource` sorts the
 * configured text into a file path or a plain value, and `StatusIcon` spreads that into the icon
 * hook and gives the outcome to `EntityIcon` with the remaining look props.
 */
import type { IconSize } from '@velto/shared/icons/constants';
import { Circle } from 'lucide-react';
import type { ReactNode } from 'react';
import { useEntityIcon } from '../../../lib/icons/index.ts';
import { EntityIcon } from '../../ui/entity/entity-icon.tsx';

const ICON_FOLDER = 'statuses/icons';
/**
 * Slashes are excluded, so a match lies directly in `ICON_FOLDER`: "Star.PNG" matches,
 * "a/star.png" does not.
 */
const FILE_NAME = /^[^/\\]+\.(?:svg|png|jpe?g|webp)$/i;

export function resolveStatusIconSource(statusId: string, icon?: string) {
  const value = typeof icon === 'string' ? icon.trim() : undefined;
  if (value && FILE_NAME.test(value)) return { iconPath: `${ICON_FOLDER}/${value}` };
  return { iconValue: value, iconFileName: statusId };
}

interface StatusIconProps {
  statusId: string;
  icon?: string;
  workspaceId: string;
  size?: IconSize;
  /** Stands until the file is read, and when there is none. */
  fallback?: ReactNode;
  className?: string;
  chromeless?: boolean;
  bare?: boolean;
}

export function StatusIcon({ statusId, icon, workspaceId, size = 'sm', ...look }: StatusIconProps) {
  const source = resolveStatusIconSource(statusId, icon);
  const resolved = useEntityIcon({
    workspaceId,
    entityType: 'status',
    identifier: statusId,
    iconDir: ICON_FOLDER,
    ...source,
  });
  return <EntityIcon icon={resolved} size={size} fallbackIcon={Circle} {...look} />;
}

StatusIcon.acceptsBare = true;
