import { useAppShellContext, usePendingCredential, usePendingPermission } from '../../../context/AppShellContext.tsx';
import { reportError } from '../../../lib/error-reporter.ts';
import { useRequestedChanges } from '../plan/use-requested-changes.ts';
import type { StructuredInputState, StructuredResponse } from './structured-input.ts';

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
    if (response.type === 'permission' && permission) {
      answer = onRespondToPermission(sessionId, permission.requestId, response.allowed, response.alwaysAllow);
    } else if (response.type === 'admin_approval' && permission) {
      const { approved, rememberForMinutes } = response;
      answer = onRespondToPermission(sessionId, permission.requestId, approved, false, { rememberForMinutes });
    } else if (response.type === 'credential' && credential) {
      answer = onRespondToCredential(sessionId, credential.requestId, response);
    }
    answer?.catch(reportError);
  };
  return { state, respond, requestKey: permission?.requestId ?? credential?.requestId };
}
