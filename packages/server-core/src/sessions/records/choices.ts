import { fieldsWith } from '@velto/shared/sessions/types';
import type { ManagedSession } from '../types.ts';
import { newSessionFields } from './new-session-fields.ts';

type Choices = Partial<Pick<ManagedSession, ReturnType<typeof fieldsWith<'changedBy'>>[number]>>;

/** All that a user can settle in a chat without a word. Absent, off and an empty list are the same. */
export const choicesIn = (session: Choices): string[] =>
  fieldsWith('changedBy').map((field) => `${field}: ${String(session[field] || '')}`);

/** What is as it was when the chat began, or as it would be in a new one, was not chosen. */
export function isAsBegun(session: ManagedSession): boolean {
  const { begunWith = [], workspace, projectId } = session;
  const fresh = newSessionFields(workspace.rootPath, { projectId });
  const usual = choicesIn({ ...fresh, sessionStatus: 'todo', projectId: undefined });
  return choicesIn(session).every((choice) => begunWith.includes(choice) || usual.includes(choice));
}
