import type { PermissionRequest } from '@velto/shared/protocol/sessions';
import type { FileChange } from '@velto/ui';
import { useMemo } from 'react';
import { useAnswerFor } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';

const changesOf = ({ requestId, command, changes = [] }: PermissionRequest): FileChange[] =>
  changes.map(({ original, modified }, index) => ({
    id: `${requestId}:${index}`,
    filePath: command,
    toolType: original === undefined ? 'Write' : 'Edit',
    original: original ?? '',
    modified,
  }));

/** A call that writes a whole file says nothing of the text that it replaces. */
async function withOldText(change: FileChange): Promise<FileChange> {
  if (change.toolType !== 'Write') return change;
  try {
    return { ...change, original: await desktopApi().readFile(change.filePath) };
  } catch (error) {
    const isNewFile = error instanceof Error && error.message.includes('ENOENT: no such file');
    return { ...change, isOriginalUnknown: !isNewFile };
  }
}

/** What the user is asked to allow, as changes to files; null while their old text is being read. */
export function useRequestedChanges(request?: PermissionRequest): FileChange[] | null {
  const changes = useMemo(() => (request ? changesOf(request) : []), [request]);
  const isEmpty = changes.length === 0;
  const whole = useAnswerFor(isEmpty ? undefined : changes, (bare) => Promise.all(bare.map(withOldText)));
  return isEmpty ? changes : (whole ?? null);
}
