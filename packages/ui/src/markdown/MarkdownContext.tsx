import { createContext, useContext, type ComponentProps, type ComponentType } from 'react';
import { ForeignImage } from '../foreign/ForeignImage.tsx';

/** A pair of highlighter themes: for light and for dark windows. */
export type HighlightThemes = readonly [light: string, dark: string];

export interface MarkdownActions {
  onUrlClick?: (url: string) => void;
  onFileClick?: (path: string) => void;
}

export const HighlightThemeContext = createContext<HighlightThemes>(['github-light', 'github-dark']);
export const MarkdownActionsContext = createContext<MarkdownActions>({});
/** What draws a picture, for a surface that can show more than addresses. */
export const MarkdownImageContext = createContext<{ Image: ComponentType<ComponentProps<'img'>> }>({
  Image: ForeignImage,
});

export const useMarkdownActions = (): MarkdownActions => useContext(MarkdownActionsContext);
