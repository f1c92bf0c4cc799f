import { attempt, errorResponse, successResponse } from '../response.ts';
import type { PreferencesUpdate, ToolHandler } from '../types.ts';

const givenText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** Those of the named arguments that hold some text. */
function pickTexts<Name extends string>(
  args: Record<string, unknown>,
  names: readonly Name[],
): { [Key in Name]?: string } {
  return Object.fromEntries(names.flatMap((name) => (givenText(args[name]) ? [[name, args[name]]] : []))) as {
    [Key in Name]?: string;
  };
}

/** A conversation knows the notes as they were at its first message. The user or another chat may have added to them. */
const tellReplaced = (before = '', now = ''): string =>
  now.includes(before.trim())
    ? ''
    : `\n\nThe notes so far were:\n${before}\n\nSome may be news to you. Save what still holds again, together with yours.`;

export const handleUpdatePreferences: ToolHandler = async ({ updatePreferences }, args) => {
  if (!updatePreferences) return errorResponse('Preferences update is not available in this environment.');
  const update: PreferencesUpdate = pickTexts(args, ['name', 'timezone', 'notes']);
  if (typeof args.includeCoAuthoredBy === 'boolean') update.includeCoAuthoredBy = args.includeCoAuthoredBy;
  const fields = Object.keys(update);
  const location = pickTexts(args, ['city', 'region', 'country']);
  const places = Object.keys(location);
  if (places.length) update.location = location;
  const changed = [...fields, ...places.map((place) => `location.${place}`)];
  if (!changed.length) return successResponse('No preferences were updated (no valid fields provided)');
  return attempt('update preferences', () => {
    const replaced = updatePreferences(update);
    return successResponse(`Updated user preferences: ${changed.join(', ')}${tellReplaced(replaced, update.notes)}`);
  });
};

export const handleSendDeveloperFeedback: ToolHandler = async ({ submitFeedback, sessionId }, args) => {
  if (!submitFeedback) return errorResponse('Developer feedback is not available in this environment.');
  const message = typeof args.message === 'string' ? args.message.trim() : '';
  if (!message) return errorResponse('Feedback message cannot be empty.');
  const now = Date.now();
  const id = `fb_${now}_${Math.random().toString(36).slice(2, 8)}`;
  return attempt('send feedback', () => {
    submitFeedback({ id, timestamp: new Date(now).toISOString(), sessionId, message });
    return successResponse('Feedback sent to the development team. Thanks for sharing!');
  });
};
