/*
 * Shows a fenced diff of one file in the diff viewer. The two sides are rebuilt from the marks at
 * the start of the lines; where that gives no usable change, the plain code is shown.
 */
import { useMemo } from 'react';
import type { FileChange } from '../../chat/file-change.ts';
import { DiffViewer } from '../../preview/viewers/DiffViewer.tsx';
import { CopyButton } from '../code/CopyButton.tsx';
import { BlockFrame, type BlockProps } from './BlockFrame.tsx';

const FILE_HEADER = /^(?:diff .*\n(?:index .*\n)?)?--- .*\n\+\+\+ (?:b\/)?(.*)\n/;

/** Read by its marks alone: a model's hunk headers are often missing or miscounted, and a parser would drop lines. */
function toChange(code: string): FileChange | undefined {
  // The header is optional. Without one the whole code is the body and the title is "diff".
  const header = FILE_HEADER.exec(code);
  const body = code.slice(header?.[0].length ?? 0);
  const hasMoreFiles = /^--- .*\n\+\+\+ /m.test(body);
  const lines = body.split('\n');
  // Drops the lines of one side and cuts one mark off the rest: from " a", "-b", "+c",
  // `without('+')` makes "a" and "b", `without('-')` "a" and "c".
  const without = (mark: string) =>
    lines
      .filter((line) => !line.startsWith(mark))
      .map((line) => line.replace(/^[ +-]/, ''))
      .join('\n');
  const [original, modified] = [without('+'), without('-')];
  if (hasMoreFiles || original === modified) return undefined;
  return { id: '', toolType: 'Edit', filePath: header?.[1] ?? 'diff', original, modified };
}

export default function DiffBlock({ code, fallback }: BlockProps) {
  const change = useMemo(() => toChange(code), [code]);
  if (!change) return fallback;
  return (
    <BlockFrame title={change.filePath} actions={<CopyButton text={code} />}>
      <div className="max-h-[480px] overflow-auto">
        <DiffViewer change={change} isExcerpt />
      </div>
    </BlockFrame>
  );
}
