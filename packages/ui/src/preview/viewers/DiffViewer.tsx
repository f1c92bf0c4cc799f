import { preloadHighlighter } from '@pierre/diffs';
import { MultiFileDiff, PatchDiff } from '@pierre/diffs/react';
import { use, useContext, useMemo } from 'react';
import type { FileChange } from '../../chat/file-change.ts';
import { escapeHidden } from '../../foreign/hidden-text.ts';
import { LongText } from '../../foreign/LongText.tsx';
import { knownThemes } from '../../markdown/code/known-themes.ts';
import { HighlightThemeContext } from '../../markdown/MarkdownContext.tsx';
import { useIsDark } from '../../markdown/use-is-dark.ts';
import { coarseDiff, coarsePatch } from './coarse-diff.ts';
import { diffEffort } from './diff-effort.ts';

const loading = new Map<string, Promise<void>>();

/** Without it the library draws nothing yet, and doesn't say so. The colours of a language come later. */
function loadedHighlighter({ light, dark }: ReturnType<typeof knownThemes>): Promise<void> {
  const key = `${light} ${dark}`;
  const known = loading.get(key) ?? preloadHighlighter({ themes: [light, dark], langs: ['text'] });
  loading.set(key, known);
  return known;
}

interface DiffViewerProps {
  change: FileChange;
  /** The lines were picked from somewhere: their numbers would mislead, and none is folded away. */
  isExcerpt?: boolean;
}

/** The library draws into a shadow root, where only custom properties reach. */
const STYLE = {
  '--diffs-font-family': 'var(--font-code)',
  '--diffs-font-size': '12px',
  '--diffs-line-height': '19px',
  '--diffs-bg-context-override': 'var(--popover-solid)',
  // Some highlighter themes have no green and no red, which here mean something.
  '--diffs-addition-color-override': 'var(--success)',
  '--diffs-deletion-color-override': 'var(--destructive)',
  '--diffs-font-features': "'liga' 0, 'calt' 0",
} as React.CSSProperties;

/**
 * The theme's own ground would stand as a patch on the surface of the window. Lines out of sight are not laid out. With
 * the library's "pre-wrap", a browser takes seconds for a long line in which fonts change, as in Russian or Chinese.
 */
const OWN_RULES = `
  :host { --diffs-bg: var(--popover-solid); }
  [data-line] { white-space: break-spaces; content-visibility: auto; contain-intrinsic-height: auto 19px; }`;

/** Parts of a file have no last line, and a note that it lacks a line break would only puzzle. */
const closeLastLine = (text: string): string => (text === '' || text.endsWith('\n') ? text : `${text}\n`);

/** The line ends of Windows hide nothing. */
const reveal = (text: string): string => text.split('\r\n').map(escapeHidden).join('\r\n');

/** Suspends until it can draw at once. */
export function DiffViewer({ change, isExcerpt = false }: DiffViewerProps) {
  const { filePath } = change;
  const [patch, original, modified] = useMemo(
    () => [reveal(change.unifiedDiff ?? ''), reveal(change.original), reveal(change.modified)] as const,
    [change],
  );
  const theme = useIsDark() ? ('dark' as const) : ('light' as const);
  const [light, dark] = useContext(HighlightThemeContext);
  const options = useMemo(
    () => ({
      theme: knownThemes([light, dark]),
      themeType: theme,
      diffStyle: 'unified' as const,
      // Colour alone doesn't tell everyone what came and what went.
      diffIndicators: 'classic' as const,
      overflow: 'wrap' as const,
      disableFileHeader: true,
      disableLineNumbers: isExcerpt,
      expandUnchanged: isExcerpt,
      unsafeCSS: OWN_RULES,
      ...diffEffort(patch || `${original}\n${modified}`),
    }),
    [light, dark, theme, isExcerpt, patch, original, modified],
  );
  const coarse = useMemo(
    () => (patch ? coarsePatch(patch) : coarseDiff(original, modified, isExcerpt)),
    [patch, original, modified, isExcerpt],
  );
  if (coarse !== undefined) {
    return (
      <pre dir="ltr" className="px-3 py-2 font-mono text-[12px] leading-[19px] wrap-anywhere whitespace-break-spaces">
        <LongText>{coarse}</LongText>
      </pre>
    );
  }
  use(loadedHighlighter(options.theme));
  if (patch) return <PatchDiff patch={patch} options={options} style={STYLE} />;
  return (
    <MultiFileDiff
      oldFile={{ name: filePath, contents: closeLastLine(original) }}
      newFile={{ name: filePath, contents: closeLastLine(modified) }}
      options={options}
      style={STYLE}
    />
  );
}
