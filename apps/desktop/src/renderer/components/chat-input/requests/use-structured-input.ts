/*
 * Picks the one pending request of a session that the user sees, and sends the answer back under
 * that request's id. A permission's changes are first completed with the files' present text, read
 * from disk, and stay null until then. State, answer and key all come from the same two pending
 * values, and the permission wins in each.
 */
import type { PermissionRequest } from '@velto/shared/protocol/sessions';
import type { FileChange } from '@velto/ui';
import { useMemo } from 'react';
import { useAppShellContext, usePendingCredential, usePendingPermission } from '../../../context/AppShellContext.tsx';
import { useAnswerFor } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import type { StructuredInputState, StructuredResponse } from './structured-input.ts';

/**
 * The index keeps ids apart within one request, as in `r:0` and `r:1`. An empty `original` still
 * makes an edit; only a missing one makes a write.
 */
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
    // A file that doesn't exist has no old text, so the empty original is right. After any other
    // failure the old text is marked as unknown, lest the file pass for a new one.
    const isNewFile = error instanceof Error && error.message.includes('ENOENT: no such file');
    return { ...change, isOriginalUnknown: !isNewFile };
  }
}

/** What the user is asked to allow, as changes to files; null while their old text is being read. */
function useRequestedChanges(request?: PermissionRequest): FileChange[] | null {
  // Keeps the same array until the request object changes, instead of building one at each render.
  const changes = useMemo(() => (request ? changesOf(request) : []), [request]);
  const isEmpty = changes.length === 0;
  const whole = useAnswerFor(isEmpty ? undefined : changes, (bare) => Promise.all(bare.map(withOldText)));
  return isEmpty ? changes : (whole ?? null);
}

/** The request that the user answers next; a permission goes before a credential. */
export function useStructuredInput(sessionId: string) {
  const { onRespondToPermission, onRespondToCredential } = useAppShellContext();
  const permission = usePendingPermission(sessionId);
  const credential = usePendingCredential(sessionId);
  const changes = useRequestedChanges(permission);
  let state: StructuredInputState | undefined;
  if (permission?.type === 'admin_approval') state = { type: 'admin_approval', data: permission };
  else if (permission) state = { type: 'permission', data: permission, changes };
  else if (credential) state = { type: 'credential', data: credential };

  const respond = (response: StructuredResponse) => {
    let answer: Promise<void> | undefined;
    // An answer whose kind has no pending request falls through all branches, and nothing is sent.
    if (response.type === 'permission' && permission) {
      answer = onRespondToPermission(sessionId, permission.requestId, response.allowed, response.alwaysAllow);
    } else if (response.type === 'admin_approval' && permission) {
      // Always allow is fixed to false here: an administrator's approval is remembered by minutes,
      // if at all.
      const { approved, rememberForMinutes } = response;
      answer = onRespondToPermission(sessionId, permission.requestId, approved, false, { rememberForMinutes });
    } else if (response.type === 'credential' && credential) {
      answer = onRespondToCredential(sessionId, credential.requestId, response);
    }
    // Callers get no promise, so a failed send is reported here instead of ending as an unhandled
    // rejection.
    answer?.catch(reportError);
  };
  return { state, respond, requestKey: permission?.requestId ?? credential?.requestId };
}
