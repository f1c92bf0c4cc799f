import { desktopApi } from '../desktop-api.ts';

const deletedHere = new Set<string>();

/** Deletes a chat that the user has agreed to lose, with what is written in its composer. */
export async function deleteChat(sessionId: string): Promise<void> {
  deletedHere.add(sessionId);
  try {
    await desktopApi().deleteSession(sessionId);
  } catch (error) {
    // The chat stays, and may still be deleted elsewhere.
    deletedHere.delete(sessionId);
    throw error;
  }
}

/** Whether this window's user knows that the chat goes. */
export const isDeletedHere = (sessionId: string): boolean => deletedHere.has(sessionId);
