import type { Message } from '@velto/core/index';
import type { PermissionRequest } from '@velto/shared/protocol/sessions';
import { collectFileChangesFromActivities, type FileChange } from '@velto/ui';
import { useEffect, useMemo, useState } from 'react';
import { desktopApi } from '../../../lib/desktop-api.ts';

const changesOf = ({ id, toolName, toolInput }: Message): FileChange[] =>
  collectFileChangesFromActivities([{ id, toolName, toolInput }]);

/** Agents may name a file from their working folder; the request always has its whole path. */
const isSameFile = (named: string, path: string) =>
  named === path || path.replaceAll('\\', '/').endsWith(`/${named.replaceAll('\\', '/').replace(/^\.\//, '')}`);

/** The call that waits for consent. The request names only its path; its message holds all. */
export function findRequestedCall(messages: readonly Message[], request: PermissionRequest): Message | undefined {
  if (request.type !== 'file_write') return undefined;
  // Two calls may write to one file at once, and the card must show the one that is asked about.
  if (request.toolUseId) return messages.findLast(({ toolUseId }) => toolUseId === request.toolUseId);
  return messages.findLast(
    (message) =>
      message.toolStatus === 'executing' &&
      message.toolName === request.toolName &&
      changesOf(message).some(({ filePath }) => isSameFile(filePath, request.command)),
  );
}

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
export function useRequestedChanges(messages: readonly Message[], request?: PermissionRequest): FileChange[] | null {
  const call = request && findRequestedCall(messages, request);
  const path = request?.command ?? '';
  const changes = useMemo(
    () => (call ? changesOf(call).map((change) => ({ ...change, filePath: path })) : []),
    [call, path],
  );
  const [read, setRead] = useState<{ of: FileChange[]; whole: FileChange[] }>();
  useEffect(() => {
    if (changes.length === 0) return undefined;
    let isCurrent = true;
    void Promise.all(changes.map(withOldText)).then((whole) => isCurrent && setRead({ of: changes, whole }));
    return () => {
      isCurrent = false;
    };
  }, [changes]);
  if (changes.length === 0) return changes;
  return read?.of === changes ? read.whole : null;
}
