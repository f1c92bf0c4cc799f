import { settleKilledScript } from '@velto/session-tools-core/runtime/session-guard';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

/** Never fails: where a repository can't be undone, the session's git stays paused. */
export function clearUpKilledScript({ workspace, id }: ManagedSession): Promise<void> {
  return settleKilledScript(getSessionPath(workspace.rootPath, id)).catch((error: unknown) =>
    sessionLogger().warn(`What a script left in session ${id} was not undone:`, error),
  );
}
