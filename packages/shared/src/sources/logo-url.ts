import type { FolderSourceConfig } from './types.ts';

const FAVICON_SERVICE =
  'https://t3.gstatic.com/faviconV2?client=SOCIAL&type=FAVICON&fallback_opts=TYPE,SIZE,URL&size=128&url=';
const GOOGLE_ICONS = 'https://ssl.gstatic.com/docs';
const MICROSOFT_ICONS =
  'https://res-1.cdn.office.net/files/fabric-cdn-prod_20230815.002/assets/brand-icons/product/svg';

/** Products that share their site's icon with others. */
export const PROVIDER_ICON_URLS = new Map([
  ['docs', `${GOOGLE_ICONS}/documents/images/kix-favicon7.ico`],
  ['sheets', `${GOOGLE_ICONS}/spreadsheets/favicon3.ico`],
  ['outlook', `${MICROSOFT_ICONS}/outlook_48x1.svg`],
  ['microsoft-calendar', `${MICROSOFT_ICONS}/outlook_48x1.svg`],
  ['teams', `${MICROSOFT_ICONS}/teams_48x1.svg`],
  ['sharepoint', `${MICROSOFT_ICONS}/sharepoint_48x1.svg`],
]);

/** The site whose icon stands for a provider, which often is not the one that its API lives on. */
export const STATIC_PROVIDER_DOMAINS: ReadonlyMap<string, string> = new Map([
  ['gmail', 'mail.google.com'],
  ['google-calendar', 'calendar.google.com'],
  ['calendar', 'calendar.google.com'],
  ['google-drive', 'drive.google.com'],
  ['drive', 'drive.google.com'],
  ['google-docs', 'docs.google.com'],
  ['google-sheets', 'sheets.google.com'],
  ['outlook', 'outlook.live.com'],
  ['microsoft-calendar', 'outlook.live.com'],
  ['teams', 'teams.microsoft.com'],
  ['sharepoint', 'sharepoint.com'],
  ['onedrive', 'onedrive.live.com'],
  ['github', 'github.com'],
  ['linear', 'linear.app'],
  ['slack', 'slack.com'],
  ['notion', 'notion.so'],
]);

const TWO_PART_SUFFIX = /\.(co\.uk|com\.au|co\.nz|co\.jp|com\.br|co\.in)$/;

export function extractRootDomain(host: string): string {
  return host
    .split('.')
    .slice(TWO_PART_SUFFIX.test(host) ? -3 : -2)
    .join('.');
}

/** Undefined for this machine and its network, which have no logo. */
export function publicHostOf(serviceUrl: string): string | undefined {
  const host = URL.parse(serviceUrl)?.hostname;
  return host && !/^localhost$|\.local$|^[\d.]+$|^\[/.test(host) ? host : undefined;
}

export const faviconServiceUrl = (domain: string): string => `${FAVICON_SERVICE}https://${domain}`;

export function deriveServiceUrl({ type, api, mcp }: Pick<FolderSourceConfig, 'type' | 'api' | 'mcp'>): string | null {
  return (type === 'api' && api?.baseUrl) || (type === 'mcp' && mcp?.url) || null;
}

/** Where the logo of a service can be loaded from; computed without asking anybody, so also in a window. */
export function getLogoUrl(
  serviceUrl: string,
  provider?: string | null,
  domainOf = (name: string) => STATIC_PROVIDER_DOMAINS.get(name),
): string | null {
  const name = provider?.toLowerCase() ?? '';
  const icon = PROVIDER_ICON_URLS.get(name);
  if (icon) return icon;
  const known = domainOf(name);
  if (known) return faviconServiceUrl(known);
  const host = publicHostOf(serviceUrl);
  return host ? faviconServiceUrl(extractRootDomain(host)) : null;
}
