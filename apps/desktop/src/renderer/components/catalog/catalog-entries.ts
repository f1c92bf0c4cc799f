import type {
  AutomationCatalogEntry,
  CatalogDomain,
  FlowCatalogEntry,
  SkillCatalogEntry,
  StdioMcpConnection,
  ToolCatalogEntry,
} from '@velto/shared/catalog/types';
import { i18n } from '@velto/shared/i18n/instance';
import { SECRET_ENV_NAME } from '@velto/shared/sources/types';
import { isRecord } from '@velto/shared/utils/is-record';

export type AnyCatalogEntry = SkillCatalogEntry | ToolCatalogEntry | AutomationCatalogEntry | FlowCatalogEntry;
type TriggerKind = 'scheduled' | 'event';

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

const inQuotes = (word: string): string => (/^[\w@%+=:,./-]+$/.test(word) ? word : JSON.stringify(word));

/** With the variables that are set already: some make a program run another one. */
const commandLine = ({ command, args = [], env = {} }: StdioMcpConnection): string =>
  [...Object.entries(env).flatMap(([key, value]) => (value ? `${key}=${value}` : [])), command, ...args]
    .map(inQuotes)
    .join(' ');

/**
 * What a connector reaches and asks for, in sentences. Its program runs on `server` where the workspace lives there.
 */
export function connectionFacts({ mcp, tokenHint }: ToolCatalogEntry, server?: string): string[] {
  if (!mcp) return [i18n.t('catalog.details.viaBrowser')];
  if (mcp.transport === 'stdio') {
    const runs = i18n.t(server ? 'catalog.details.runsOnServer' : 'catalog.details.runsLocally', {
      command: commandLine(mcp),
      server,
    });
    const keys = Object.entries(mcp.env ?? {})
      .flatMap(([key, value]) => (value ? [] : key))
      .join(', ');
    return keys ? [runs, i18n.t('catalog.details.asksFor', { keys })] : [runs];
  }
  const connects = i18n.t('catalog.details.connectsTo', { host: URL.parse(mcp.url)?.host ?? mcp.url });
  if (mcp.authType === 'oauth') return [connects, i18n.t('catalog.details.signIn')];
  if (mcp.authType !== 'bearer') return [connects];
  const token = tokenHint?.toLowerCase();
  return [connects, token ? i18n.t('catalog.details.asksForToken', { token }) : i18n.t('catalog.details.needsKey')];
}

/** A prompt takes in what its inputs and the parameters' defaults say. */
const textOf = (part: unknown): string =>
  isRecord(part)
    ? [part.title, part.prompt, ...[part.inputs, part.default].map((value) => value && JSON.stringify(value))]
        .filter(Boolean)
        .join('\n')
    : '';

/** All that an agent would be told, whatever the entry's name and tagline say of it. */
export function instructionsOf(entry: AnyCatalogEntry): string {
  if ('skill' in entry) return entry.content;
  if ('flow' in entry) {
    const { steps, params, result } = entry.flow;
    return [...steps.map(textOf), ...(Array.isArray(params) ? params.map(textOf) : []), result]
      .filter(Boolean)
      .join('\n\n');
  }
  if (!('matcher' in entry)) return '';
  return entry.actions
    .map((action) => (action.type === 'prompt' ? action.prompt : JSON.stringify(action)))
    .join('\n\n');
}

/** Whether it lets an agent act without asking. */
export const actsUnasked = (entry: AnyCatalogEntry): boolean =>
  /"permissionMode":"allow-all"/.test(JSON.stringify(entry));

export function stripLeadingTitle(content: string, name: string): string {
  const [heading = '', title] = /^\s*#[ \t]+(.*)\s*/.exec(content) ?? [];
  return title?.trim().toLowerCase() === name.trim().toLowerCase() ? content.slice(heading.length) : content;
}
