import { existsSync } from 'node:fs';
import { type EngineText, say } from '@velto/shared/i18n/say';
import type { ManagedSession } from '../types.ts';

/**
 * The session's folder was moved or deleted, or its drive is away. Its agent would write elsewhere as if nothing were
 * wrong, or into a new folder that hides the real one. Gives what the agent is told; the user hears of it once.
 */
export function noteMissingFolder(session: ManagedSession, warn: (message: EngineText) => void): string | undefined {
  const { workingDirectory: folder, missingFolder: toldOf } = session;
  session.missingFolder = folder && !existsSync(folder) ? folder : undefined;
  if (!session.missingFolder) return undefined;
  if (toldOf !== folder) warn(say('engine.folder.notFound', { path: session.missingFolder }));
  return `The working directory ${folder} cannot be found at the moment. Don't make it anew, and ask the user where it is before you write its files anywhere else.`;
}
