import { desktopApi } from '../desktop-api.ts';

const NAMES_ITS_SCHEME = /^(?:[A-Za-z][\w+.-]*:\/\/|mailto:)/;

/** A link label keeps its value as it was typed, which may be a bare host name. */
export function openLabelLink(rawValue: string): void {
  const value = rawValue.trim();
  if (!value) return;
  const url = NAMES_ITS_SCHEME.test(value) ? value : `https://${value}`;
  desktopApi()
    .openUrl(url)
    .catch((error) => console.error('[openLabelLink] Failed to open URL:', url, error));
}
