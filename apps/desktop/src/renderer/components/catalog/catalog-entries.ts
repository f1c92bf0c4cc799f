import type {
  AutomationCatalogEntry,
  CatalogDomain,
  FlowCatalogEntry,
  SkillCatalogEntry,
  ToolCatalogEntry,
} from '@velto/shared/catalog/types';
import { i18n } from '@velto/shared/i18n/instance';
import { SECRET_ENV_NAME } from '@velto/shared/sources/types';

export type AnyCatalogEntry = SkillCatalogEntry | ToolCatalogEntry | AutomationCatalogEntry | FlowCatalogEntry;
export type TriggerKind = 'scheduled' | 'event';

/** A value that the user has to type before a connector works. */
export interface SecretField {
  key: string;
  kind: 'env' | 'token';
  label: string;
  secret: boolean;
}

export interface CatalogFilter {
  search: string;
  category?: string;
  trigger?: TriggerKind;
}

/** What tells whether a workspace has the entry already. */
export const entryKey = (entry: AnyCatalogEntry): string =>
  'matcher' in entry ? entry.name.toLowerCase() : entry.slug;

export const autoTrigger = ({ event, matcher }: AutomationCatalogEntry): TriggerKind =>
  event === 'SchedulerTick' || matcher.cron ? 'scheduled' : 'event';

export const asTool = (domain: CatalogDomain, entry: AnyCatalogEntry) =>
  domain === 'tools' ? (entry as ToolCatalogEntry) : undefined;

export const isWebAddress = (icon = ''): boolean => /^https?:\/\//i.test(icon);

export function requiredSecrets(tool: ToolCatalogEntry | undefined): SecretField[] {
  if (!tool?.mcp) return [];
  if (tool.mcp.transport === 'stdio') {
    const blank = Object.entries(tool.mcp.env ?? {}).filter(([, value]) => !value);
    return blank.map(([key]) => ({ key, kind: 'env', label: key, secret: SECRET_ENV_NAME.test(key) }));
  }
  const label = tool.tokenHint ?? i18n.t('catalog.token');
  return tool.mcp.authType === 'bearer' ? [{ key: 'token', kind: 'token', label, secret: true }] : [];
}

/** A catalog from elsewhere may bring categories of its own, which stand as they are. */
export function categoryName(category: string): string {
  const key = `catalog.category.${category.toLowerCase().replaceAll(' ', '-')}`;
  return i18n.exists(key) ? i18n.t(key) : category;
}

/** A newer catalog may describe an entry otherwise than the text that was translated. */
export function taglineOf({ id, tagline }: Pick<AnyCatalogEntry, 'id' | 'tagline'>): string {
  const key = `catalog.tagline.${id}`;
  return i18n.exists(key) && i18n.t(key, { lng: 'en' }) === tagline ? i18n.t(key) : tagline;
}

export function filterEntries(
  entries: readonly AnyCatalogEntry[],
  { search, category, trigger }: CatalogFilter,
): AnyCatalogEntry[] {
  const text = search.trim().toLowerCase();
  return entries.filter((entry) => {
    if (trigger && 'matcher' in entry && autoTrigger(entry) !== trigger) return false;
    if (category && entry.category !== category) return false;
    return `${entry.name} ${taglineOf(entry)} ${categoryName(entry.category)}`.toLowerCase().includes(text);
  });
}

/** What a connector reaches and asks for, in sentences. */
export function connectionFacts({ mcp, tokenHint }: ToolCatalogEntry): string[] {
  if (!mcp) return [i18n.t('catalog.details.viaBrowser')];
  if (mcp.transport === 'stdio') {
    const runs = i18n.t('catalog.details.runsLocally', { command: [mcp.command, ...(mcp.args ?? [])].join(' ') });
    const keys = Object.keys(mcp.env ?? {}).join(', ');
    return keys ? [runs, i18n.t('catalog.details.asksFor', { keys })] : [runs];
  }
  const connects = i18n.t('catalog.details.connectsTo', { host: URL.parse(mcp.url)?.host ?? mcp.url });
  if (mcp.authType === 'oauth') return [connects, i18n.t('catalog.details.signIn')];
  if (mcp.authType !== 'bearer') return [connects];
  const token = tokenHint?.toLowerCase();
  return [connects, token ? i18n.t('catalog.details.asksForToken', { token }) : i18n.t('catalog.details.needsKey')];
}

export function stripLeadingTitle(content: string, name: string): string {
  const [heading = '', title] = /^\s*#[ \t]+(.*)\s*/.exec(content) ?? [];
  return title?.trim().toLowerCase() === name.trim().toLowerCase() ? content.slice(heading.length) : content;
}
