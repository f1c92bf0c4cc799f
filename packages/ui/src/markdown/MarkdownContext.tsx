import { createContext, useContext, type ComponentProps, type ComponentType, type ReactNode } from 'react';

/** A pair of highlighter themes: for light and for dark windows. */
export type HighlightThemes = readonly [light: string, dark: string];

export type BlockKind =
  | 'code'
  | 'datatable'
  | 'spreadsheet'
  | 'latex'
  | 'mermaid'
  | `${'html' | 'pdf' | 'image' | 'markdown'}-preview`;

/** Counted within the piece of the text that was parsed with the block. */
export type SourcePosition = Record<'start' | 'end', { line: number }>;

export interface MarkdownActions {
  /** What it answers is shown for a fenced block. Must stay the same function. */
  wrapBlock?: (kind: BlockKind, text: string, block: ReactNode, position?: SourcePosition) => ReactNode;
  /** The source of a diagram whose corner the surface needs for a button of its own. */
  diagramWithoutExpand?: string;
  /** Somebody says yes to this text, so none of it may stay undrawn. */
  isToBeApproved?: boolean;
  onUrlClick?: (url: string) => void;
  onFileClick?: (path: string, line?: number) => void;
}

export const HighlightThemeContext = createContext<HighlightThemes>(['github-light', 'github-dark']);
export const MarkdownActionsContext = createContext<MarkdownActions>({});
/** What draws a picture, for a surface that can show more than addresses. */
export const MarkdownImageContext = createContext<{ Image?: ComponentType<ComponentProps<'img'>> }>({});

export const useMarkdownActions = (): MarkdownActions => useContext(MarkdownActionsContext);
