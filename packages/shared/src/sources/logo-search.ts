import { debug } from '../utils/debug.ts';
import { extractRootDomain, faviconServiceUrl, PROVIDER_ICON_URLS, publicHostOf } from './logo-url.ts';
import { getProviderDomain } from './provider-domains.ts';

const HIGH_RES_FAVICON_PATHS = [
  '/favicon.svg',
  '/apple-touch-icon.png',
  '/favicon.png',
  '/android-chrome-512x512.png',
  '/fluidicon.png',
  '/icon.svg',
];
/** For the whole search: somebody is waiting for a new source. */
const SEARCH_LIMIT_MS = 8000;
const MAX_PAGE_LENGTH = 256 * 1024;
const LARGE_ICON = 128;

interface FaviconCandidate {
  href: string;
  sizes?: string;
}

/** Looks for a large icon on the service's own site before it falls back to the favicon service. */
export async function getHighQualityLogoUrl(serviceUrl: string, provider?: string): Promise<string | null> {
  const signal = AbortSignal.timeout(SEARCH_LIMIT_MS);
  const name = provider?.toLowerCase() ?? '';
  const direct = PROVIDER_ICON_URLS.get(name);
  if (direct) {
    if (await urlExists(direct, signal)) return direct;
    PROVIDER_ICON_URLS.delete(name);
    debug(`[logo] Direct icon URL broken for "${provider}", falling back to favicon API`);
  }
  const host = getProviderDomain(name) ?? publicHostOf(serviceUrl);
  if (!host) return null;
  for (const domain of new Set([host, extractRootDomain(host)])) {
    const icon = await searchSite(`https://${domain}`, signal);
    if (icon) return icon;
  }
  return faviconServiceUrl(host);
}

async function searchSite(origin: string, signal: AbortSignal): Promise<string | null> {
  for (const path of HIGH_RES_FAVICON_PATHS) if (await urlExists(origin + path, signal)) return origin + path;
  const best = pickBestFavicon(await parseFaviconsFromHtml(origin, signal));
  return best && (await urlExists(best, signal)) ? best : null;
}

/** Many sites answer every path with their start page, which is no icon. */
async function urlExists(url: string, signal: AbortSignal): Promise<boolean> {
  const response = await fetch(url, { method: 'HEAD', signal }).catch(() => undefined);
  return response?.ok === true && !response.headers.get('content-type')?.includes('text/html');
}

export async function parseFaviconsFromHtml(
  pageUrl: string,
  signal = AbortSignal.timeout(SEARCH_LIMIT_MS),
): Promise<FaviconCandidate[]> {
  try {
    const response = await fetch(pageUrl, { headers: { 'User-Agent': 'Mozilla/5.0' }, signal });
    if (!response.ok) return [];
    const [beforeBody = ''] = (await readStart(response)).split(/<\/head>/i, 1);
    const start = beforeBody.search(/<head[\s>]/i);
    const links = start < 0 ? [] : (beforeBody.slice(start).match(/<link\s[^<>]*>/gi) ?? []);
    return links.flatMap((link) => {
      const href = attributeOf(link, 'href');
      const isIcon = /(^|\s)(apple-touch-)?icon(\s|$)/i.test(attributeOf(link, 'rel') ?? '');
      if (!href || !isIcon) return [];
      return [{ href: new URL(href, new URL(pageUrl).origin).href, sizes: attributeOf(link, 'sizes') }];
    });
  } catch {
    return [];
  }
}

async function readStart(response: Response): Promise<string> {
  let text = '';
  for await (const chunk of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    text += chunk;
    if (text.length > MAX_PAGE_LENGTH) break;
  }
  return text;
}

const attributeOf = (tag: string, name: string) => new RegExp(`\\s${name}=["']([^"']*)["']`, 'i').exec(tag)?.[1];
const sizeOf = ({ sizes = '' }: FaviconCandidate) => Number(/(\d{1,5})x\d/.exec(sizes)?.[1] ?? 0);

export function pickBestFavicon(candidates: readonly FaviconCandidate[]): string | null {
  const vector = candidates.find(({ href }) => href.endsWith('.svg'));
  const large = candidates.filter((one) => sizeOf(one) >= LARGE_ICON).toSorted((a, b) => sizeOf(b) - sizeOf(a));
  return (vector ?? large[0] ?? candidates[0])?.href ?? null;
}
