import { DEFAULT_CODE_HIGHLIGHT_THEME } from '@velto/shared/config/themes/theme';
import { bundledThemes, type BundledTheme } from 'shiki/themes';
import type { HighlightThemes } from '../MarkdownContext.tsx';

const isKnown = (name: string): name is BundledTheme => Object.hasOwn(bundledThemes, name);

/** People name these in files of their own. A slip there costs them the theme and not the colours. */
export function knownThemes([light, dark]: HighlightThemes): { light: BundledTheme; dark: BundledTheme } {
  return {
    light: isKnown(light) ? light : DEFAULT_CODE_HIGHLIGHT_THEME.light,
    dark: isKnown(dark) ? dark : DEFAULT_CODE_HIGHLIGHT_THEME.dark,
  };
}
