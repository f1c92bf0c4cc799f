import { KEYS, set } from '../storage.ts';
import type { ColorMode, DocumentLook } from './document-look.ts';
import type { FontFamily } from './stored-theme.ts';

const STYLE_ID = 'theme-colors';
/** A photo as a background is too long for the browser's store. */
const MAX_KEPT_IMAGE = 100_000;

function styleText({ css, backgroundImage }: DocumentLook): string {
  const image = backgroundImage ? ` --background-image: url(${JSON.stringify(backgroundImage)});` : '';
  return css || image ? `:root { ${css}${image} }` : '';
}

export function colorStyle(): HTMLElement {
  const known = document.getElementById(STYLE_ID);
  if (known) return known;
  const style = document.createElement('style');
  style.id = STYLE_ID;
  return document.head.appendChild(style);
}

export function paintDocument(look: DocumentLook, font: FontFamily): void {
  const root = document.documentElement;
  root.classList.remove('light', 'dark');
  root.classList.add(look.mode);
  const marks = { font: font === 'inter' && 'inter', scenic: look.isScenic, themeMismatch: look.isMismatched };
  for (const [name, value] of Object.entries(marks)) {
    if (value) root.dataset[name] = String(value);
    else delete root.dataset[name];
  }
  const style = colorStyle();
  const text = styleText(look);
  if (style.textContent !== text) style.textContent = text;
}

/** The page's head paints these before any script of ours has loaded, so that no window begins in other colours. */
export function keepLooks(looks: Record<ColorMode, DocumentLook>, workspaceId: string | null): void {
  const kept = Object.fromEntries(
    Object.entries(looks).map(([mode, look]) => {
      const isLong = (look.backgroundImage?.length ?? 0) > MAX_KEPT_IMAGE;
      const style = styleText(isLong ? { ...look, backgroundImage: undefined } : look);
      return [mode, { mode: look.mode, isScenic: look.isScenic && !isLong, style }];
    }),
  );
  // A window's page can begin before its workspace is known.
  set(KEYS.themeLook, kept);
  if (workspaceId) set(KEYS.themeLook, kept, workspaceId);
}
