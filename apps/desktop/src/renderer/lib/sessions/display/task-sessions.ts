import { resolveTaskScopeLabelId } from '@velto/shared/labels/nodes';
import type { createStore } from 'jotai';
import { sessionMetaMapAtom } from '../../../atoms/sessions/sessions.ts';
import { labelsAtom } from '../../../atoms/entities/workspace-entities.ts';
import { navigate, routes } from '../../navigate.ts';

/** Opens a task's chat, beside the list of the chats that carry its label. */
export function jumpToTaskSessions(
  store: ReturnType<typeof createStore>,
  sessionId: string,
  knownLabelId?: string,
): void {
  const labels = store.get(sessionMetaMapAtom).get(sessionId)?.labels ?? [];
  const labelId = knownLabelId ?? resolveTaskScopeLabelId(labels, store.get(labelsAtom));
  navigate(labelId ? routes.view.label(labelId, sessionId) : routes.view.allSessions(sessionId));
}
