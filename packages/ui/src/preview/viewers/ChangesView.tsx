/*
 * Shows file changes as a list of sections, each with a sticky heading, line counts and its diffs.
 * ChangesView groups the changes, by file or one to a section, and tells each FileSection whether
 * it holds the focused change and whether it may be drawn later. The first sections draw at once
 * and the rest through InTurn, so that a long list does not have to be laid out in one go.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { useEffect, useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { FileChange } from '../../chat/file-change.ts';
import { countChangedLines } from '../../chat/line-counts.ts';
import { DrawGuard } from '../../foreign/DrawGuard.tsx';
import { ForeignText } from '../../foreign/ForeignText.tsx';
import { InTurn } from '../../foreign/InTurn.tsx';
import { escapeHidden, escapeToLine } from '../../foreign/hidden-text.ts';
import { DiffViewer } from './DiffViewer.tsx';

export interface ChangesViewProps {
  changes: FileChange[];
  /** Grouped by file, or each change by itself. */
  consolidated?: boolean;
  /**
   * Scrolls to the section that holds the change, which in a consolidated view may begin with
   * other changes to the same file.
   */
  focusedChangeId?: string;
}

interface FileGroup {
  key: string;
  filePath: string;
  changes: FileChange[];
}

/**
 * Ungrouped keys carry the index, so that they stay unique even if an id occurs twice.
 */
function groupChanges(changes: FileChange[], consolidated: boolean): FileGroup[] {
  if (!consolidated) {
    return changes.map((change, index) => ({
      key: `${change.id}-${index}`,
      filePath: change.filePath,
      changes: [change],
    }));
  }
  // Files keep the order in which they first appear: changes to a, b, a give a with two changes,
  // then b.
  const byFile = Map.groupBy(changes, ({ filePath }) => filePath);
  return [...byFile].map(([filePath, members]) => ({ key: filePath, filePath, changes: members }));
}

const FILES_AT_ONCE = 20;
/**
 * Pixels set aside for each change of a late section: one with three changes reserves 300.
 */
const CHANGE_HEIGHT = 100;

interface FileSectionProps {
  group: FileGroup;
  isFocused: boolean;
  isLate: boolean;
}

function FileSection({ group, isFocused, isLate }: FileSectionProps) {
  const { t } = useTranslation();
  const section = useRef<HTMLElement>(null);
  // Runs when the section appears and when its focus changes. Moving the focus between two changes
  // of the same section does not scroll again.
  useEffect(() => {
    if (isFocused) section.current?.scrollIntoView({ block: 'start' });
  }, [isFocused]);
  const { added, removed } = countChangedLines(group.changes);
  // The guard gets the diff if there is one and the new text otherwise, with hidden characters
  // escaped. An edit without a unified diff is marked as an excerpt.
  const changes = group.changes.map((change, index) => (
    <div key={`${change.id}-${index}`} className="border-line [&+&]:border-t">
      {change.error && <p className="text-destructive-ink px-5 py-2">{translateEngineText(change.error)}</p>}
      {change.isOriginalUnknown && <p className="text-info-ink px-5 py-2">{t('permission.oldTextUnread')}</p>}
      <DrawGuard text={escapeHidden(change.unifiedDiff ?? change.modified)} className="px-5">
        <DiffViewer change={change} isExcerpt={change.toolType === 'Edit' && !change.unifiedDiff} />
      </DrawGuard>
    </div>
  ));
  return (
    <section ref={section} className="border-line [&+&]:border-t">
      <h3 className="bg-popover border-line sticky top-0 z-10 flex min-h-9 items-center gap-3 border-b px-5 py-1.5 font-mono text-[12px]">
        <ForeignText isCode className="min-w-0">
          {escapeToLine(group.filePath)}
        </ForeignText>
        <span className="ml-auto flex gap-2 tabular-nums">
          {added > 0 && <span className="text-success-ink">+{added}</span>}
          {removed > 0 && <span className="text-destructive-ink">−{removed}</span>}
        </span>
      </h3>
      {isLate ? (
        <InTurn name={group.key} height={CHANGE_HEIGHT * group.changes.length}>
          {changes}
        </InTurn>
      ) : (
        changes
      )}
    </section>
  );
}

export function ChangesView({ changes, consolidated = false, focusedChangeId }: ChangesViewProps) {
  // Compares the array by identity, so a caller that builds a new one on each render has the
  // groups made anew each time.
  const groups = useMemo(() => groupChanges(changes, consolidated), [changes, consolidated]);
  return groups.map((group, index) => (
    <FileSection
      key={group.key}
      group={group}
      isFocused={focusedChangeId !== undefined && group.changes.some(({ id }) => id === focusedChangeId)}
      isLate={index >= FILES_AT_ONCE}
    />
  ));
}
