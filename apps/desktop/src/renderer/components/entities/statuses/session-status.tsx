/*
 * Turns the status configs of a workspace into statuses with a theme-dependent colour and a ready
 * icon element, and offers the lookups and labels to show them with. `useSessionStatuses` reads
 * the atoms and the theme and maps each config through `statusConfigToSessionStatus`, which gives
 * `StatusIcon` a `StatusGlyph` as its fallback. `StatusMark` then draws the icon, tinted by
 * `getStatusIconStyle` where tinting applies. Labels are translated apart from this, when a caller
 * uses the function from `useStatusLabel`.
 */
import { resolveEntityColor } from '@velto/shared/colors/display';
import { isEmoji, type IconSize } from '@velto/shared/icons/constants';
import { getDefaultStatusColor } from '@velto/shared/statuses/colors';
import type { StatusConfig } from '@velto/shared/statuses/types';
import { useAtomValue } from 'jotai';
import { Circle } from 'lucide-react';
import { useCallback, useMemo, type CSSProperties, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { statusesAtom } from '../../../atoms/entities/workspace-entities.ts';
import { windowWorkspaceIdAtom } from '../../../atoms/sessions/sessions.ts';
import { useTheme } from '../../../context/ThemeContext.tsx';
import { useEntityIcon } from '../../../lib/icons/index.ts';
import { EntityIcon } from '../../ui/entity/entity-icon.tsx';
import { StatusGlyph } from './StatusGlyph.tsx';

const ICON_FOLDER = 'statuses/icons';
const FILE_NAME = /^[^/\\]+\.(?:svg|png|jpe?g|webp)$/i;

export function resolveStatusIconSource(statusId: string, icon?: string) {
  const value = typeof icon === 'string' ? icon.trim() : undefined;
  // " star.svg " is trimmed and becomes "statuses/icons/star.svg". An emoji fails the pattern and
  // goes on as `iconValue`, with the status id as the file name.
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

/** A status ready to be drawn. */
export interface SessionStatus extends Omit<StatusConfig, 'icon'> {
  resolvedColor: string;
  icon: ReactNode;
  /** An emoji keeps its own colours. */
  iconColorable: boolean;
}

type States = readonly SessionStatus[];

export const DEFAULT_STATUS_IDS: ReadonlySet<string> = new Set([
  'backlog',
  'todo',
  'needs-review',
  'done',
  'cancelled',
]);

/**
 * Takes the theme as an argument instead of reading it with a hook, because it is called inside a
 * `map` in `useMemo`, where hooks may not run.
 */
export function statusConfigToSessionStatus(config: StatusConfig, workspaceId: string, isDark: boolean): SessionStatus {
  const { id, icon, color } = config;
  const fallback = <StatusGlyph statusId={id} status={config} />;
  // The spread must come first: the `icon` element below replaces the config's own `icon` text.
  return {
    ...config,
    resolvedColor: resolveEntityColor(color ?? getDefaultStatusColor(id), isDark),
    iconColorable: !isEmoji(icon),
    icon: <StatusIcon statusId={id} icon={icon} workspaceId={workspaceId} size="xs" chromeless fallback={fallback} />,
  };
}

/** The statuses of the window's workspace. */
export function useSessionStatuses(): SessionStatus[] {
  const configs = useAtomValue(statusesAtom);
  const workspaceId = useAtomValue(windowWorkspaceIdAtom) ?? '';
  const { isDark } = useTheme();
  // Keeps the same array and icon elements between renders until the configs, the workspace or the
  // theme change.
  return useMemo(
    () => configs.map((config) => statusConfigToSessionStatus(config, workspaceId, isDark)),
    [configs, workspaceId, isDark],
  );
}

/** Built-in statuses are translated, whatever the file calls them; one of the user's own keeps its name. */
export function useStatusLabel(): (status: Pick<StatusConfig, 'id' | 'label'>) => string {
  const { t } = useTranslation();
  // The returned function changes only with `t`, so it can stand in dependency lists. If a
  // translation is absent, the label from the config is used.
  return useCallback(
    ({ id, label }) => (DEFAULT_STATUS_IDS.has(id) ? t(`status.${id}`, { defaultValue: label }) : label),
    [t],
  );
}

export const getState = (id: string, states: States) => states.find((status) => status.id === id);
/**
 * An id with no status in the list is shown as it is. The label found is the stored one, not the
 * translated one from `useStatusLabel`.
 */
export const getStateLabel = (id: string, states: States): string => getState(id, states)?.label ?? id;

/**
 * Undefined for an emoji and for a missing status, so the mark then inherits the text colour
 * around it.
 */
export const getStatusIconStyle = (status?: SessionStatus): CSSProperties | undefined =>
  status?.iconColorable ? { color: status.resolvedColor } : undefined;

/** A status's icon in its colour; a bullet for a status that no longer exists. */
export function StatusMark({ status }: { status?: SessionStatus }) {
  return (
    <span
      aria-hidden
      className="inline-flex size-3.5 shrink-0 items-center justify-center text-xs"
      style={getStatusIconStyle(status)}
    >
      {status?.icon ?? '●'}
    </span>
  );
}
