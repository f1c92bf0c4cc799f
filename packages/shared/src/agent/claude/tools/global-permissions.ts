/**
 * Puts a yes-or-no question to the one registered handler and holds the asker's promise until an
 * answer with the same request id arrives. With no handler set, the answer is no at once.
 */
interface GlobalPermissionRequest {
  requestId: string;
  toolName: string;
  command: string;
  description: string;
}

type Handler = (request: GlobalPermissionRequest) => void;

let handler: Handler | null = null;
const pending = new Map<string, (allowed: boolean) => void>();

/** The one place that answers questions which belong to no session. */
export function setGlobalPermissionHandler(next: Handler | null): void {
  handler = next;
}

export async function requestToolPermission(toolName: string, command: string, description: string): Promise<boolean> {
  const ask = handler;
  if (!ask) return false;
  const requestId = `perm-${toolName}-${Date.now()}`;
  return new Promise((resolve) => {
    // Stored before asking, so that a handler which answers immediately finds it.
    pending.set(requestId, resolve);
    ask({ requestId, toolName, command, description });
  });
}

export function resolveGlobalPermission(requestId: string, allowed: boolean): void {
  const resolve = pending.get(requestId);
  // Removed on the first answer, so a second one for this id does nothing.
  pending.delete(requestId);
  resolve?.(allowed);
}

export const clearGlobalPermissions = () => pending.clear();
