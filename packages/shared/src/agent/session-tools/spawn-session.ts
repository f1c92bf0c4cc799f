import { tool } from '../claude/sdk.ts';
import { TOOL_DESCRIPTIONS } from '@velto/session-tools-core/tool-defs';
import { SpawnSessionSchema } from '@velto/session-tools-core/tool-schemas';
import { getSessionScopedToolCallbacks } from '../session-callback-registry.ts';

const answer = (text: string, isError = false) => ({
  content: [{ type: 'text' as const, text }],
  ...(isError ? { isError } : {}),
});

/** Lets the agent hand work to a session of its own. */
export const createSpawnSessionTool = (sessionId: string) =>
  tool('spawn_session', TOOL_DESCRIPTIONS.spawn_session, SpawnSessionSchema.shape, async (input) => {
    const spawn = getSessionScopedToolCallbacks(sessionId)?.spawnSessionFn;
    if (!spawn) return answer('Error: spawn_session is not available in this context.', true);
    try {
      return answer(JSON.stringify(await spawn(input), null, 2));
    } catch (error) {
      return answer(`Error: spawn_session failed: ${error instanceof Error ? error.message : 'Unknown error'}`, true);
    }
  });
