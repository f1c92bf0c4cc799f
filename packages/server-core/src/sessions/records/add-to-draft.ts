import type { StoredAttachment } from '@velto/core/index';
import { getNamedDraft, setSessionDraft } from '@velto/shared/config/drafts';
import type { Ground } from '../ground.ts';

/** Gives back what the user wrote and no agent took, whether or not a window is there. Settles when it is on disk. */
export function addToDraft(
  { events }: Pick<Ground, 'events'>,
  sessionId: string,
  texts: string[],
  files: StoredAttachment[] = [],
): Promise<void> {
  const { text = '', attachments = [] } = getNamedDraft(sessionId) ?? {};
  const saved = setSessionDraft(sessionId, {
    text: [text, ...texts].filter(Boolean).join('\n\n'),
    attachments: [...attachments, ...files.map(({ name, storedPath: path }) => ({ name, path }))],
  });
  events.push('drafts:changed', null, sessionId);
  return saved;
}
