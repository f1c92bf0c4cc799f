/*
 * Draws the picture of a catalog entry: a round avatar with initials for a skill, a square icon
 * for the rest. For a connector with a web address, `useToolLogo` looks up a logo and shares the
 * answer between components through `logoUrlCache`. `CatalogIcon` then prefers an icon that is
 * itself a web address, next the logo, and last a text, which also stands in while a logo is on
 * its way or after an image has failed.
 */
import type { CatalogDomain, ToolCatalogEntry } from '@velto/shared/catalog/types';
import { cn } from '@velto/ui';
import { useEffect, useState } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';
import { logoUrlCache } from '../../lib/icons/index.ts';
import { asTool, isWebAddress, type AnyCatalogEntry } from './catalog-entries.ts';

const SIZES = { sm: 'size-6 text-xs', md: 'size-9 text-md', lg: 'size-12 text-lg' };
const BOX = 'flex shrink-0 items-center justify-center overflow-hidden font-semibold select-none';

interface Look {
  name: string;
  size: keyof typeof SIZES;
}

/**
 * Spreading splits by code point, so an emoji at the start is not cut in half; an empty word gives
 * an empty string.
 */
const initialOf = (word: string): string => ([...word][0] ?? '').toUpperCase();
/**
 * The same name gets the same hue, from 0 to 359. For `ab`: 97 after the first letter, then 97 *
 * 31 + 98 = 3105, and 3105 % 360 = 225.
 */
const hashHue = (name: string): number =>
  name.split('').reduce((hue, letter) => (hue * 31 + letter.charCodeAt(0)) % 360, 0);

/**
 * Answers `undefined` while no answer is known, `null` when the lookup found no logo, and
 * otherwise the address. A stdio connector has no address to look up.
 */
function useToolLogo(tool: ToolCatalogEntry | undefined): string | null | undefined {
  const url = tool?.mcp?.transport === 'stdio' ? undefined : tool?.mcp?.url;
  const provider = tool?.provider;
  const key = `catalog-tool-logo:${url}`;
  const [logo, setLogo] = useState(logoUrlCache.get(key));
  useEffect(() => {
    // Asks with `has`, since a stored `null` is an answer too and should not cause a second
    // lookup. A failed lookup stores nothing, so a later mount tries again.
    if (!url || logoUrlCache.has(key)) return;
    const keep = (found: string | null) => {
      logoUrlCache.set(key, found);
      setLogo(found);
    };
    desktopApi()
      .getLogoUrl(url, provider)
      .then(keep, () => {});
  }, [key, url, provider]);
  return logo;
}

/** A skill reads as someone rather than as a product. */
export function CoworkerAvatar({ name, size }: Look) {
  const hue = hashHue(name);
  const background = `linear-gradient(135deg, hsl(${hue} 68% 58%), hsl(${(hue + 40) % 360} 68% 48%))`;
  return (
    <span aria-hidden className={cn(BOX, SIZES[size], 'rounded-full text-[#fff]')} style={{ background }}>
      {name.trim().split(/\s+/).slice(0, 2).map(initialOf).join('') || '?'}
    </span>
  );
}

export function CatalogIcon({ icon, logoUrl, name, size }: Look & { icon?: string; logoUrl?: string | null }) {
  // Holds the address that failed rather than a flag, so a different `src` gets its own try.
  const [broken, setBroken] = useState<string>();
  const src = isWebAddress(icon) ? icon : logoUrl;
  // An icon that is no web address is taken as text to show, such as an emoji.
  const text = (!isWebAddress(icon) && icon) || initialOf(name);
  return (
    <span aria-hidden className={cn(BOX, SIZES[size], 'bg-fill-2 rounded-md')}>
      {src && src !== broken ? (
        <img src={src} alt="" loading="lazy" className="size-2/3 object-contain" onError={() => setBroken(src)} />
      ) : (
        text
      )}
    </span>
  );
}

export function EntryIcon({
  domain,
  entry,
  size,
}: {
  domain: CatalogDomain;
  entry: AnyCatalogEntry;
  size: Look['size'];
}) {
  // Called before the branch on the domain because hooks must run in the same order on each
  // render; outside the tools domain it gets `undefined` and looks nothing up.
  const logoUrl = useToolLogo(asTool(domain, entry));
  if (domain === 'skills') return <CoworkerAvatar name={entry.name} size={size} />;
  return <CatalogIcon icon={entry.icon} logoUrl={logoUrl} name={entry.name} size={size} />;
}
