import { drawApart, svgToDataUrl } from '@velto/ui/foreign/draw-apart';
import { STYLE_THAT_LOADS } from '@velto/ui/foreign/remote-host';
import { isPlainSvg } from '@velto/ui/foreign/svg-cost';

const FALLBACK_FOREGROUND = '#e3e2e5';

export function getForegroundColor(): string {
  return getComputedStyle(document.documentElement).getPropertyValue('--foreground').trim() || FALLBACK_FOREGROUND;
}

/** A picture doesn't inherit the colour of the text around it, so the colour is written into it. */
export function themeSvgContent(svg: string, color = getForegroundColor()): string {
  return svg
    .replaceAll(/currentColor/gi, () => color)
    .replace(/<svg\b([^<>]*?)(\/?)>/i, (tag, attributes: string, slash: string) =>
      /\bfill\s*=/i.test(attributes) ? tag : `<svg${attributes} fill="${color}"${slash}>`,
    );
}

export const svgToThemedDataUrl = (svg: string, color?: string): string => svgToDataUrl(themeSvgContent(svg, color));

/** A list shows an icon dozens of times. */
const QUICK_MS = 20;
const LONGEST_EDGE = 256;

/** The same text for an icon that is drawn in a moment, else the address of a picture of it, if there can be one. */
export async function tameSvg(svg: string): Promise<string | undefined> {
  if (isPlainSvg(svg)) return svg;
  const address = svgToThemedDataUrl(svg);
  const drawn = await drawApart(address, { longestEdge: LONGEST_EDGE, quickMs: QUICK_MS });
  return drawn === address ? svg : drawn;
}

function fitToContainer(root: Element): void {
  const [width, height] = ['width', 'height'].map((name) => Number.parseFloat(root.getAttribute(name) ?? ''));
  if (width && height && !root.hasAttribute('viewBox')) root.setAttribute('viewBox', `0 0 ${width} ${height}`);
  root.removeAttribute('width');
  root.removeAttribute('height');
}

/** Markup that may stand in the page itself. Icons come from other people, and the page holds the whole client API. */
export async function sanitizeSvgForInline(svg: string): Promise<string | undefined> {
  const { default: purifier } = await import('dompurify');
  const fragment = purifier.sanitize(svg, {
    USE_PROFILES: { svg: true },
    FORBID_TAGS: ['style', 'a', 'image'],
    // The page's own classes could spread an icon over the whole window.
    FORBID_ATTR: ['style', 'class'],
    ALLOW_DATA_ATTR: false,
    RETURN_DOM_FRAGMENT: true,
  });
  const root = fragment?.querySelector('svg');
  if (!root) return undefined;
  for (const element of [root, ...root.querySelectorAll('*')]) {
    // A backslash could spell any of these words in another way.
    const loading = [...element.attributes].filter(({ value }) => /\\/.test(value) || STYLE_THAT_LOADS.test(value));
    for (const { name } of loading) element.removeAttribute(name);
  }
  fitToContainer(root);
  if (!root.hasAttribute('fill')) root.setAttribute('fill', 'currentColor');
  const markup = root.outerHTML;
  // A page also finds shapes where a picture of the file has none.
  return (await tameSvg(markup)) === markup ? markup : undefined;
}
