import { tool } from '../claude/sdk.ts';
import { errorText } from '@velto/session-tools-core/response';
import { TOOL_DESCRIPTIONS } from '@velto/session-tools-core/tool-defs';
import { SpawnSessionSchema } from '@velto/session-tools-core/tool-schemas';
import { getSessionScopedToolCallbacks } from '../session-callback-registry.ts';
import { answer, failure } from './sdk-answer.ts';

/** Lets the agent hand work to a session of its own. */
export const createSpawnSessionTool = (sessionId: string) =>
  tool('spawn_session', TOOL_DESCRIPTIONS.spawn_session, SpawnSessionSchema.shape, async (input) => {
    const spawn = getSessionScopedToolCallbacks(sessionId)?.spawnSessionFn;
    if (!spawn) return failure('spawn_session is not available in this context.');
    try {
      return answer(JSON.stringify(await spawn(input), null, 2));
    } catch (error) {
      return failure(`spawn_session failed: ${errorText(error)}`);
    }
  });
