/*
 * Recognises a failed scan of the skills folder in an error text and turns it into a typed error
 * that shows the PowerShell command creating that folder.
 */
import { quote, say, tell } from '../../../i18n/say.ts';
import type { AgentEventOf } from '../../backend/events.ts';

/** On Windows the executable needs a folder of skills that no installer makes. */
export function buildWindowsSkillsDirError(errorText: string): AgentEventOf<'typed_error'> | undefined {
  if (!errorText.includes('ENOENT') || !errorText.includes('skills')) return undefined;
  // From "scandir 'D:\\x\\skills'" the capture takes D:\\x\\skills; a text without a quoted
  // scandir path gets the default folder.
  const path = /scandir\s+'([^']+)'/.exec(errorText)?.[1] ?? 'C:\\ProgramData\\ClaudeCode\\.claude\\skills';
  return {
    type: 'typed_error',
    error: tell({
      code: 'unknown_error',
      title: say('engine.windowsSetup.title'),
      message: say('engine.windowsSetup.message', { path }),
      details: [
        say('engine.windowsSetup.powerShell'),
        quote(['New-Item -ItemType Directory -Force -Path', `"${path}"`].join(' ')),
      ],
      actions: [],
      canRetry: true,
      originalError: errorText,
    }),
  };
}
