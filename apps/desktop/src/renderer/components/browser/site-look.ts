/*
 * Turns a site's URL, title and theme colour into what the browser components show: a short label
 * and a readable pair of colours. Labels prefer the title and fall back to the host name. Colours
 * go through relative luminance, which decides between light and dark text.
 */
import { i18n } from '@velto/shared/i18n/instance';
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import type { CSSProperties } from 'react';

/**
 * Luminance runs from 0 to 1. #808080 comes to about 0.22 and counts as dark, #c0c0c0 to about
 * 0.53 and counts as light.
 */
const DARK_BELOW = 0.42;

export function getHostname(url: string): string {
  if (!url || url === 'about:blank') return i18n.t('browser.newTab');
  try {
    const { protocol, pathname, hostname } = new URL(url);
    if (protocol === 'file:') return decodeURIComponent(pathname).split('/').at(-1) || i18n.t('browser.localFile');
    return hostname.replace(/^www\./, '') || protocol.slice(0, -1);
  } catch {
    // Reached for text that is no URL and for a broken percent escape in a file path; both are
    // shown as they came.
    return url;
  }
}

export function labelOf({ title, url }: BrowserInstanceInfo): string {
  // The literal English title is swapped for the translation, and a blank title gives way to the
  // host name.
  return title === 'New Tab' ? i18n.t('browser.newTab') : title.trim() || getHostname(url);
}

/** The browser reads every notation that a page may use, by painting it. */
function paint(color: string): number[] | null {
  const canvas = typeof OffscreenCanvas === 'undefined' ? null : new OffscreenCanvas(1, 1).getContext('2d');
  // A canvas ignores a colour it cannot parse and keeps its former fill, black at first, so
  // unsupported text must be turned away before painting.
  if (!canvas || !CSS.supports('color', color)) return null;
  canvas.fillStyle = color;
  canvas.fillRect(0, 0, 1, 1);
  return [...canvas.getImageData(0, 0, 1, 1).data];
}

export function getThemeLuminance(color: string): number | null {
  // Six-digit hex is read directly and needs no canvas; shorter forms such as #fff, and named
  // colours, are painted.
  const hex = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(color)?.slice(1);
  const channels = hex?.map((pair) => Number.parseInt(pair, 16)) ?? paint(color);
  if (!channels) return null;
  // Undoes the sRGB curve before weighting, since the stored values are not proportional to light.
  // A painted colour brings a fourth channel, alpha, which is left out.
  const [red = 0, green = 0, blue = 0] = channels
    .map((value) => value / 255)
    .map((value) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4));
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/**
 * A colour that cannot be read counts as luminance 1, hence as light, and a missing one is not
 * dark either.
 */
export const isDarkTheme = (color: string | null | undefined): boolean =>
  Boolean(color) && (getThemeLuminance(color!) ?? 1) < DARK_BELOW;

/** A site's own colour, with text that can be read on it. */
export function themeStyle(color: string | null | undefined): CSSProperties | undefined {
  if (!color) return undefined;
  return { backgroundColor: color, color: isDarkTheme(color) ? 'rgb(255 255 255 / 90%)' : 'rgb(0 0 0 / 80%)' };
}
