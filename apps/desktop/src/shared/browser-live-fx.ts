export type BrowserLiveFxPlatform = 'darwin' | 'win32' | 'linux' | 'other';
export type BrowserLiveFxCornerRadii = Record<'topLeft' | 'topRight' | 'bottomLeft' | 'bottomRight', string>;

/** For styles put into a foreign page, where a variable would resolve against that page's own. */
export function resolveBrowserLiveFxBorder(accentColor: string) {
  const accentAt = (percent: number) => `color-mix(in oklab, ${accentColor} ${percent}%, transparent)`;
  return { color: accentColor, boxShadow: `inset 0 0 0 1px ${accentAt(45)}, inset 0 0 20px ${accentAt(28)}` };
}

/** The frame that marks a browser window while an agent drives it. */
export const BROWSER_LIVE_FX_BORDER = {
  width: '1.5px',
  style: 'solid',
  ...resolveBrowserLiveFxBorder('var(--accent)'),
};

const WINDOW_CORNERS = { darwin: '16px', win32: '8px', linux: '6px', other: '6px' };

export function getBrowserLiveFxCornerRadii(platform: BrowserLiveFxPlatform): BrowserLiveFxCornerRadii {
  const bottom = WINDOW_CORNERS[platform];
  return { topLeft: '0px', topRight: '0px', bottomLeft: bottom, bottomRight: bottom };
}
