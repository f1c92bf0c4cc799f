import { debug } from '../utils/debug.ts';
import { isEmoji, isIconUrl } from './constants.ts';

type ResolvedIcon = { type: 'emoji' | 'url' | 'file'; value: string } | { type: 'none'; value?: undefined };

/** The icon of a source, skill or status as written in its file: an emoji or a web address, else nothing. */
export function validateIconValue(icon: unknown, context = 'Icon'): string | undefined {
  const value = typeof icon === 'string' ? icon.trim() : '';
  if (!value) return undefined;
  if (isEmoji(value) || isIconUrl(value)) return value;
  if (/^(?:<|\.{0,2}[\\/])/.test(value)) {
    debug(`[${context}] Invalid icon value (inline SVG or relative path not supported):`, value.slice(0, 50));
  } else {
    debug(`[${context}] Unknown icon format, must be emoji or URL:`, value);
  }
  return undefined;
}

/** The configured value goes before a local file. */
export function resolveIcon(iconValue: string | null | undefined, localIconPath?: string | null): ResolvedIcon {
  if (iconValue && isEmoji(iconValue)) return { type: 'emoji', value: iconValue };
  if (iconValue && isIconUrl(iconValue)) return { type: 'url', value: iconValue };
  return localIconPath ? { type: 'file', value: localIconPath } : { type: 'none' };
}

export function getEmojiIcon(value?: string | null): string | undefined {
  return value && isEmoji(value) ? value : undefined;
}

export function needsIconDownload(iconValue: unknown, iconPath?: string | null): boolean {
  return isIconUrl(iconValue) && !iconPath;
}
