/*
 * Draws a source's icon: its own if it has one, else the logo of its service, else a glyph for its
 * type. Only when useEntityIcon reports a fallback does serviceUrlOf supply an address, and
 * useFaviconFallback then asks for the logo and keeps the answer in a cache shared between
 * avatars.
 */
import type { IconSize } from '@velto/shared/icons/constants';
import type { LoadedSource } from '@velto/shared/sources/types';
import { useAtomValue } from 'jotai';
import { Compass, Globe, HardDrive, Mail, Plug } from 'lucide-react';
import { useEffect, useReducer } from 'react';
import { windowWorkspaceIdAtom } from '../../../atoms/sessions/sessions.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { logoUrlCache, useEntityIcon } from '../../../lib/icons/index.ts';
import { EntityIcon, type IconComponent } from '../../ui/entity/entity-icon.tsx';
import { ConnectionDot } from './SourceStatusIndicator.tsx';
import { McpIcon } from '../../ui/display/glyphs.tsx';

/**
 * A Map rather than a plain object, so that an unknown type can't hit an inherited member such as
 * 'constructor'; it gets the plug.
 */
const SOURCE_FALLBACKS = new Map<string, IconComponent>(
  Object.entries({ mcp: McpIcon, api: Globe, gmail: Mail, local: HardDrive, browser: Compass }),
);
/**
 * Five icon sizes share three dot sizes: an 'lg' icon gets an 'sm' dot.
 */
const DOT_SIZES = { xs: 'xs', sm: 'xs', md: 'sm', lg: 'sm', xl: 'md' } as const;

export const getSourceFallbackIcon = (type: string): IconComponent => SOURCE_FALLBACKS.get(type) ?? Plug;

/**
 * Undefined for local sources, browsers and an MCP source without a url, and then no logo is asked
 * for.
 */
function serviceUrlOf({ config }: LoadedSource): string | undefined {
  if (config.type === 'mcp') return config.mcp?.url;
  return config.type === 'api' ? config.api?.baseUrl : undefined;
}

/**
 * React doesn't see changes to the cache, so the counter exists only to render again once an
 * answer is stored.
 */
function useFaviconFallback(serviceUrl: string | undefined, provider: string): string | undefined {
  const key = `${serviceUrl}:${provider}`;
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!serviceUrl || logoUrlCache.has(key)) return;
    // A failure is stored as null. The key then exists, so `has` stops later mounts from asking
    // again.
    const keep = (url: string | null) => {
      logoUrlCache.set(key, url);
      redraw();
    };
    desktopApi()
      .getLogoUrl(serviceUrl, provider)
      .then(keep, () => keep(null));
  }, [serviceUrl, provider, key]);
  // A stored null becomes undefined, which leaves the caller with the source's own fallback.
  return (serviceUrl && logoUrlCache.get(key)) || undefined;
}

interface SourceAvatarProps {
  source: LoadedSource;
  size?: IconSize;
  /** Fills its parent. */
  fluid?: boolean;
  showStatus?: boolean;
  className?: string;
}

export function SourceAvatar({ source, size = 'md', fluid, showStatus, className }: SourceAvatarProps) {
  const { config } = source;
  const { slug } = config;
  // The source's own field names the place of its secrets.
  const workspaceId = useAtomValue(windowWorkspaceIdAtom) ?? '';
  const own = useEntityIcon({
    workspaceId,
    entityType: 'source',
    identifier: slug,
    iconDir: `sources/${slug}`,
    iconValue: config.icon,
  });
  // The hook has to run on every render, so an undefined address is what keeps it idle for a
  // source with its own icon.
  const favicon = useFaviconFallback(own.kind === 'fallback' ? serviceUrlOf(source) : undefined, slug);
  const avatar = (
    <EntityIcon
      icon={favicon ? { kind: 'file', value: favicon, colorable: false } : own}
      size={size}
      alt={config.name}
      fallbackIcon={getSourceFallbackIcon(config.type)}
      containerClassName={fluid ? 'size-full' : undefined}
      className={className}
    />
  );
  if (!showStatus) return avatar;
  return (
    <span className="relative inline-flex shrink-0">
      {avatar}
      <ConnectionDot source={source} size={DOT_SIZES[size]} className="absolute -right-0.5 -bottom-0.5" />
    </span>
  );
}
