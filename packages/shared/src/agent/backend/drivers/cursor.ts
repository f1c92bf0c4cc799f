/*
 * Serves connections to Cursor through its installed program. Listing models and both checks begin
 * by looking for that program; the checks go no further, while the listing then asks it for its
 * models within the caller's time limit.
 */
import { EngineError, say, tellFailure } from '../../../i18n/say.ts';
import { FALLBACK_CONTEXT_WINDOW } from '../../../config/models.ts';
import { CURSOR_INSTALL_PAGE, findCursorAgent, listCursorModels } from '../../cursor/installed-agent.ts';
import type { BackendDriver } from './types.ts';

const NOT_INSTALLED = say('engine.cursor.notInstalled');

/** The installed program keeps its own sign-in, so being installed is being connected. */
export const cursorDriver: BackendDriver = {
  provider: 'cursor',
  // No paths or credentials are handed on from here.
  buildRuntime: () => ({}),
  async fetchModels({ timeoutMs }) {
    const command = findCursorAgent();
    if (!command) throw new EngineError(NOT_INSTALLED);
    const models = await listCursorModels(command, timeoutMs);
    // An empty answer is an error, so a caller that gets a result has at least one model to choose
    // from.
    if (models.length === 0) throw new Error('The Cursor agent reported no models.');
    return {
      models: models.map(({ id, name }) => ({
        id,
        name,
        shortName: name,
        description: '',
        provider: 'cursor',
        contextWindow: FALLBACK_CONTEXT_WINDOW,
        supportsThinking: false,
      })),
    };
  },
  async validateStoredConnection() {
    if (findCursorAgent()) return { success: true };
    return tellFailure(say('engine.cursor.install', { page: CURSOR_INSTALL_PAGE }));
  },
  async testConnection() {
    return findCursorAgent() ? { success: true } : tellFailure(NOT_INSTALLED);
  },
};
