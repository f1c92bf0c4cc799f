/*
 * Draws one file change as a unified diff with wrapped lines. A patch that comes with the change
 * is drawn as it is; without one, the old and the new contents are handed over to be compared. The
 * pair of highlight themes comes from context, while the theme prop picks the light or the dark
 * one.
 */
import { MultiFileDiff, PatchDiff } from '@pierre/diffs/react';
import { useContext, useMemo } from 'react';
import type { FileChange } from '../chat/file-change.ts';
import { HighlightThemeContext } from '../markdown/MarkdownContext.tsx';

interface DiffViewerProps {
  change: FileChange;
  theme: 'light' | 'dark';
}

/** The library draws into a shadow root, where only custom properties reach. */
const STYLE = {
  '--diffs-font-family': 'var(--font-code)',
  '--diffs-font-size': '12px',
  '--diffs-line-height': '19px',
} as React.CSSProperties;

export function DiffViewer({ change, theme }: DiffViewerProps) {
  const [light, dark] = useContext(HighlightThemeContext);
  const options = useMemo(
    () => ({
      theme: { light, dark } as never,
      themeType: theme,
      diffStyle: 'unified' as const,
      overflow: 'wrap' as const,
      disableFileHeader: true,
    }),
    [light, dark, theme],
  );
  const { unifiedDiff, filePath, original, modified } = change;
  // An empty patch counts as none, so the two contents are compared instead.
  if (unifiedDiff) return <PatchDiff patch={unifiedDiff} options={options} style={STYLE} />;
  return (
    <MultiFileDiff
      oldFile={{ name: filePath, contents: original }}
      newFile={{ name: filePath, contents: modified }}
      options={options}
      style={STYLE}
    />
  );
}
