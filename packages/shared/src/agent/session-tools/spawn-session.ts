import { tool } from '../claude/sdk.ts';
import { SPAWN_SESSION_DESCRIPTION, SpawnSessionSchema } from '@velto/session-tools-core/backend-tools';
import { errorText } from '@velto/session-tools-core/response';
import { getSessionScopedToolCallbacks } from '../session-callback-registry.ts';
import { answer, failure } from './sdk-answer.ts';

/** Lets the agent hand work to a session of its own. */
export const createSpawnSessionTool = (sessionId: string) =>
  tool('spawn_session', SPAWN_SESSION_DESCRIPTION, SpawnSessionSchema.shape, async (input) => {
    const spawn = getSessionScopedToolCallbacks(sessionId)?.spawnSessionFn;
    if (!spawn) return failure('spawn_session is not available in this context.');
    try {
      return answer(JSON.stringify(await spawn(input), null, 2));
    } catch (error) {
      return failure(`spawn_session failed: ${errorText(error)}`);
    }
  });
