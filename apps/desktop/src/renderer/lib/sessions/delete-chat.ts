import { desktopApi } from '../desktop-api.ts';

const deletedHere = new Set<string>();

/**
 * Deletes a chat that the user has agreed to lose, with what is written in its composer. With `onlyUnused` nobody was
 * asked, and it answers false when the chat stays because something hangs on it.
 */
export async function deleteChat(sessionId: string, onlyUnused = false): Promise<boolean> {
  deletedHere.add(sessionId);
  try {
    const isDeleted = (await desktopApi().deleteSession(sessionId, onlyUnused)) !== false;
    if (!isDeleted) deletedHere.delete(sessionId);
    return isDeleted;
  } catch (error) {
    // The chat stays, and may still be deleted elsewhere.
    deletedHere.delete(sessionId);
    throw error;
  }
}

/** Whether this window's user knows that the chat goes. */
export const isDeletedHere = (sessionId: string): boolean => deletedHere.has(sessionId);
