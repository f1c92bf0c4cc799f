import { createContext, useContext } from 'react';

/** A pair of highlighter themes: for light and for dark windows. */
export type HighlightThemes = readonly [light: string, dark: string];

export interface MarkdownActions {
  onUrlClick?: (url: string) => void;
  onFileClick?: (path: string) => void;
}

export const HighlightThemeContext = createContext<HighlightThemes>(['github-light', 'github-dark']);
export const MarkdownActionsContext = createContext<MarkdownActions>({});

export const useMarkdownActions = (): MarkdownActions => useContext(MarkdownActionsContext);
