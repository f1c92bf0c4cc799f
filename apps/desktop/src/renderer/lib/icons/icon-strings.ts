// Icons of sources and skills as plain texts, for code that builds markup outside components.
import type { LoadedSkill } from '@velto/shared/skills/types';
import { getLogoUrl } from '@velto/shared/sources/logo-url';
import type { FolderSourceConfig } from '@velto/shared/sources/types';
import { loadIconFile, peekEntityIcon, type EntityIconRequest } from './entity-icons.ts';

/** What follows it is drawn as text; any other icon string is the address of a picture. */
export const EMOJI_ICON_PREFIX = 'emoji:';

type SkillWithIcon = Pick<LoadedSkill, 'slug' | 'iconPath' | 'metadata'>;
type SourceConfig = Pick<FolderSourceConfig, 'slug' | 'type' | 'icon' | 'provider' | 'mcp' | 'api'>;

interface SourceWithIcon {
  config: SourceConfig;
  workspaceId: string;
}

function sourceIconRequest({ config: { slug, icon }, workspaceId }: SourceWithIcon): EntityIconRequest {
  const iconDir = `sources/${slug}`;
  const iconPath = icon?.startsWith('./') ? `${iconDir}/${icon.slice(2)}` : undefined;
  return { workspaceId, entityType: 'source', identifier: slug, iconValue: icon, iconDir, iconPath };
}

function skillIconRequest({ slug, iconPath, metadata }: SkillWithIcon, workspaceId: string): EntityIconRequest {
  const iconDir = `skills/${slug}`;
  return { workspaceId, entityType: 'skill', identifier: slug, iconValue: metadata.icon, iconDir, iconPath };
}

function getSourceLogoUrl({ type, mcp, api, slug, provider }: SourceConfig): string | null {
  const serviceUrl = (type === 'mcp' && mcp?.url) || (type === 'api' && api?.baseUrl);
  return serviceUrl ? getLogoUrl(serviceUrl, slug || provider) : null;
}

function peekIconString(request: EntityIconRequest, color?: string): string | null {
  const { kind, value } = peekEntityIcon(request, color);
  return kind === 'emoji' ? EMOJI_ICON_PREFIX + value : (value ?? null);
}

/** From the setting or the cache, without a read. They take the entity itself, so a changed setting shows at once. */
export const getSourceIconSync = (source: SourceWithIcon, color?: string): string | null =>
  peekIconString(sourceIconRequest(source), color) ?? getSourceLogoUrl(source.config);

export const getSkillIconSync = (skill: SkillWithIcon, workspaceId: string, color?: string): string | null =>
  peekIconString(skillIconRequest(skill, workspaceId), color);

export async function loadSourceIcon(source: SourceWithIcon): Promise<string | null> {
  await loadIconFile(sourceIconRequest(source));
  return getSourceIconSync(source);
}

export async function loadSkillIcon(skill: SkillWithIcon, workspaceId: string): Promise<string | null> {
  await loadIconFile(skillIconRequest(skill, workspaceId));
  return getSkillIconSync(skill, workspaceId);
}
