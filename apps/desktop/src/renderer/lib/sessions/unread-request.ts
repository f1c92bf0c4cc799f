import { findFocusedField, textIn } from '../focus/aim.ts';

/** As long as the style `no-hasty-clicks` holds off the pointer from "Accept plan". */
const READING_MS = 500;

let interrupting: { id: string; at: number } | undefined;

/** A plan or question has come. Who is writing meanwhile may send that before they have read it. */
export function noteRequest(id: string): void {
  const field = findFocusedField();
  interrupting = field && textIn(field) ? { id, at: performance.now() } : undefined;
}

/** Whether a "yes" that is sent now was begun before its sender could know of this plan or question. */
export const isUnread = ({ id }: { id: string }): boolean =>
  interrupting?.id === id && performance.now() - interrupting.at < READING_MS;
