/** In the order in which icon files are looked for. */
export const ICON_EXTENSIONS = ['.svg', '.png', '.jpg', '.jpeg', '.ico', '.webp', '.gif'] as const;

const EMOJI_REGEX =
  /^(?:\p{Emoji_Presentation}|\p{Emoji}\uFE0F)(?:\u200D(?:\p{Emoji_Presentation}|\p{Emoji}\uFE0F))*$/u;

/** True when the whole text is one emoji; flags, keycaps and skin tones are left out. */
export function isEmoji(value: unknown): boolean {
  return typeof value === 'string' && EMOJI_REGEX.test(value);
}

export function isIconUrl(value: unknown): boolean {
  if (typeof value !== 'string' || !URL.canParse(value)) return false;
  return ['http:', 'https:'].includes(new URL(value).protocol);
}

export type IconSize = 'xs' | 'sm' | 'md' | 'lg' | 'xl';

export const ICON_SIZE_CLASSES: Readonly<Record<IconSize, string>> = {
  xs: 'size-3.5',
  sm: 'size-4',
  md: 'size-5',
  lg: 'size-6',
  xl: 'size-8',
};

/** Font size of an emoji that fills a container of that size. */
export const ICON_EMOJI_SIZES: Readonly<Record<IconSize, string>> = {
  xs: 'text-[11px]',
  sm: 'text-[13px]',
  md: 'text-[16px]',
  lg: 'text-[19px]',
  xl: 'text-[26px]',
};

export interface ResolvedEntityIcon {
  kind: 'emoji' | 'file' | 'fallback';
  /** The emoji, or the image as a data URL. */
  value?: string;
  /** Drawn in the current colour, so that the entity's colour can tint it. */
  colorable: boolean;
  rawSvg?: string;
}
