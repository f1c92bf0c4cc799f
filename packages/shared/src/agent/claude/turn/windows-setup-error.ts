import type { AgentEventOf } from '../../backend/events.ts';

/** On Windows the executable needs a folder of skills that no installer makes. */
export function buildWindowsSkillsDirError(errorText: string): AgentEventOf<'typed_error'> | undefined {
  if (!errorText.includes('ENOENT') || !errorText.includes('skills')) return undefined;
  const path = /scandir\s+'([^']+)'/.exec(errorText)?.[1] ?? 'C:\\ProgramData\\ClaudeCode\\.claude\\skills';
  return {
    type: 'typed_error',
    error: {
      code: 'unknown_error',
      title: 'Windows Setup Required',
      message: `The SDK requires a directory that doesn't exist: ${path} — Create this folder in File Explorer, then restart the app.`,
      details: ['PowerShell (run as Administrator):', `New-Item -ItemType Directory -Force -Path "${path}"`],
      actions: [],
      canRetry: true,
      originalError: errorText,
    },
  };
}
