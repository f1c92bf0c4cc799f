/**
 * Writes the pieces of context that tell the agent the current time and where it works. Both
 * functions return plain text and leave its placing to the caller; the formatters for dates are
 * the one thing kept between calls.
 */
const DATE_FIELDS = {
  weekday: 'long',
  year: 'numeric',
  month: 'long',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  timeZoneName: 'short',
} as const;

/** By the zone that the machine is in. Making one costs more than the rest of the prompt. */
const dateFormats = new Map<number, Intl.DateTimeFormat>();

function formatDate(now: Date): string {
  // A formatter keeps the time zone it was made in, so a changed offset needs another one. Tokyo,
  // for instance, has the offset -540.
  const zone = now.getTimezoneOffset();
  const format = dateFormats.get(zone) ?? new Intl.DateTimeFormat('en-US', DATE_FIELDS);
  dateFormats.set(zone, format);
  return format.format(now);
}

export function getDateTimeContext(now = new Date()): string {
  return `**USER'S DATE AND TIME: ${formatDate(now)}** - ALWAYS use this as the authoritative current date/time. Ignore any other date information.`;
}

const SESSION_ROOT_CONTEXT = `
This is the session's root folder (the default). It holds the session's files (conversation history, plans, attachments) and is not a code repository.
You can reach every file that the user attaches here.
A user who wants to work on a code project can set a working directory in the interface or hand over files directly.
`;

const EXPLICIT = 'The user explicitly selected this as the working directory for this session.';

/**
 * Without a directory there is no block at all. The session's root folder takes precedence: its
 * text is used even when the shell runs elsewhere.
 */
export function getWorkingDirectoryContext(workingDirectory?: string, isSessionRoot = false, bashCwd?: string): string {
  if (!workingDirectory) return '';
  // An unknown shell directory counts as the same one, so no note is added.
  const isElsewhere = bashCwd !== undefined && bashCwd !== workingDirectory;
  const note = `${EXPLICIT}\n\nNote: The bash shell runs from a different directory (${bashCwd}) because the working directory was changed during the session. Use absolute paths in bash commands to reach the right location.`;
  const context = isSessionRoot ? SESSION_ROOT_CONTEXT : isElsewhere ? note : EXPLICIT;
  return `<working_directory>${workingDirectory}</working_directory>\n\n<working_directory_context>${context}</working_directory_context>`;
}
