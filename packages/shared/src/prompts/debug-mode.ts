/**
 * Describes debug mode to the agent, with the log's path set into ready search commands. The
 * caller checks the switch; the function itself only needs a path and returns an empty text
 * without one.
 */
export interface DebugModeContext {
  enabled: boolean;
  logFilePath?: string;
}

export function formatDebugModeContext(logFilePath?: string): string {
  if (!logFilePath) return '';
  // JSON.stringify puts no space after a colon, which is the form that the search patterns below
  // rely on.
  const entry = {
    timestamp: '2026-01-15T10:30:00.000Z',
    level: 'info',
    scope: 'session',
    message: ['Session started'],
  };
  return `

## Debug Mode

You run in debug mode (a development build), so you can analyse the application's own logs.

### Log Access
- Log file: \`${logFilePath}\`
- Format: JSON Lines, one JSON object per line

\`\`\`json
${JSON.stringify(entry)}
\`\`\`

### Querying Logs
Search the log with Bash, using \`rg\` or \`grep\`:

\`\`\`bash
# By scope (session, ipc, window, agent, main)
rg '"scope":"session"' "${logFilePath}"
# By level (error, warn, info)
rg '"level":"error"' "${logFilePath}"
# By keyword
rg 'OAuth' "${logFilePath}"
# The last matches of all three
rg '"scope":"session"|"level":"error"|OAuth' "${logFilePath}" | tail -50
\`\`\`

Add \`-C 2\` for the lines around a match.
`;
}
