import { z } from 'zod';
import { attempt, errorResponse, successResponse, type ToolResult } from '../response.ts';
import type { PreferencesUpdate, SessionToolContext } from '../types.ts';

/** Without what was left out or is empty. */
const given = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined && value !== '')) as Fields;

/** A conversation knows the notes as they were at its first message. The user or another chat may have added to them. */
const tellReplaced = (before = '', now = ''): string =>
  now.includes(before.trim())
    ? ''
    : `\n\nThe notes so far were:\n${before}\n\nSome may be news to you. Save what still holds again, together with yours.`;

export const UpdatePreferencesSchema = z.object({
  name: z.string().optional().describe("The user's name"),
  timezone: z.string().optional().describe('Time zone, such as "Europe/Berlin"'),
  city: z.string().optional(),
  region: z.string().optional(),
  country: z.string().optional(),
  notes: z.string().optional().describe('What else helps to work with this user; replaces the notes so far'),
  includeCoAuthoredBy: z.boolean().optional().describe('Whether commits name the agent as co-author'),
});

const LONGEST_DETAIL = 80;
const isDetail = (text = '') => text.length <= LONGEST_DETAIL && !/[\p{Cc}\p{Zl}\p{Zp}]/u.test(text);

/**
 * An "always allow" for this tool covers the user's details, and every agent reads them: a longer text there could tell
 * all of them what to do. Those that the user is asked about each time are the notes.
 */
const findNoDetail = ({
  notes: _notes,
  includeCoAuthoredBy: _flag,
  ...details
}: z.output<typeof UpdatePreferencesSchema>) => Object.entries(details).find(([, text]) => !isDetail(text))?.[0];

export async function handleUpdatePreferences(
  { updatePreferences }: SessionToolContext,
  preferences: z.output<typeof UpdatePreferencesSchema>,
): Promise<ToolResult> {
  if (!updatePreferences) return errorResponse('Preferences update is not available in this environment.');
  const wrong = findNoDetail(preferences);
  if (wrong)
    return errorResponse(`${wrong} takes one line of at most ${LONGEST_DETAIL} characters. Put the rest into notes.`);
  const { city, region, country, ...args } = preferences;
  const update: PreferencesUpdate = given(args);
  const fields = Object.keys(update);
  const location = given({ city, region, country });
  const places = Object.keys(location);
  if (places.length) update.location = location;
  const changed = [...fields, ...places.map((place) => `location.${place}`)];
  if (!changed.length) return successResponse('No preferences were updated (no valid fields provided)');
  return attempt('update preferences', () => {
    const replaced = updatePreferences(update);
    return successResponse(`Updated user preferences: ${changed.join(', ')}${tellReplaced(replaced, update.notes)}`);
  });
}

export const SendDeveloperFeedbackSchema = z.object({
  message: z.string().describe('What is wrong or missing, and where'),
});

export async function handleSendDeveloperFeedback(
  { submitFeedback, sessionId }: SessionToolContext,
  args: z.output<typeof SendDeveloperFeedbackSchema>,
): Promise<ToolResult> {
  if (!submitFeedback) return errorResponse('Developer feedback is not available in this environment.');
  const message = args.message.trim();
  if (!message) return errorResponse('Feedback message cannot be empty.');
  const now = Date.now();
  const id = `fb_${now}_${Math.random().toString(36).slice(2, 8)}`;
  return attempt('send feedback', () => {
    submitFeedback({ id, timestamp: new Date(now).toISOString(), sessionId, message });
    return successResponse('Feedback sent to the development team. Thanks for sharing!');
  });
}
