import { asRecord } from '../annotations.ts';
import type { ActivityItem } from './turns.ts';

export interface FileChange {
  id: string;
  filePath: string;
  toolType: 'Edit' | 'Write';
  original: string;
  modified: string;
  /** From a backend that reports a diff in place of the two texts. */
  unifiedDiff?: string;
  /** The file may hold a text that `original` lacks. */
  isOriginalUnknown?: boolean;
  error?: string;
}

type Input = Record<string, unknown>;

const firstText = (...values: unknown[]): string =>
  values.find((value): value is string => typeof value === 'string' && value !== '') ?? '';

function collectEdits(id: string, input: Input): Omit<FileChange, 'error' | 'toolType'>[] {
  const filePath = firstText(input.file_path, input.path) || 'unknown';
  if (Array.isArray(input.changes)) {
    return input.changes.map(asRecord).map(({ path, diff }) => ({
      id: `${id}-${firstText(path) || 'unknown'}`,
      filePath: firstText(path) || 'unknown',
      original: '',
      modified: '',
      unifiedDiff: firstText(diff),
    }));
  }
  const edits: unknown[] = Array.isArray(input.edits) ? input.edits : [];
  if (edits.length > 0) {
    return edits.map(asRecord).map(({ oldText, newText }, index) => ({
      id: edits.length === 1 ? id : `${id}:${index}`,
      filePath,
      original: firstText(oldText),
      modified: firstText(newText),
    }));
  }
  return [
    {
      id,
      filePath,
      original: firstText(input.old_string, input.oldText),
      modified: firstText(input.new_string, input.newText),
    },
  ];
}

/** What a turn changed on disk, one entry for each change; the backends describe edits in different shapes. */
export function collectFileChangesFromActivities(
  activities: Pick<ActivityItem, 'id' | 'toolName' | 'toolInput' | 'error'>[],
): FileChange[] {
  return activities.flatMap(({ id, toolName, toolInput, error }): FileChange[] => {
    if (!toolInput) return [];
    const failure = error ? { error } : {};
    if (toolName === 'Edit') {
      return collectEdits(id, toolInput).map((change) => ({ ...change, toolType: 'Edit', ...failure }));
    }
    if (toolName !== 'Write') return [];
    const filePath = firstText(toolInput.file_path, toolInput.path) || 'unknown';
    return [{ id, filePath, toolType: 'Write', original: '', modified: firstText(toolInput.content), ...failure }];
  });
}

/** The change on which a view of one activity opens. */
export function getFirstFileChangeIdForActivity(activityId: string, changes: FileChange[]): string | undefined {
  const own = changes.find(({ id }) => id === activityId);
  return (own ?? changes.find(({ id }) => id.startsWith(`${activityId}:`) || id.startsWith(`${activityId}-`)))?.id;
}
