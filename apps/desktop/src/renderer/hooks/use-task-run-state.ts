import { useAtomValue } from 'jotai';
import { taskRunStateFamily } from '../atoms/board.ts';
import type { SessionMeta } from '../atoms/sessions/sessions.ts';

/** Of the last run that a chat has its steps from. Those steps name the task, too, and tell their own state. */
export const useTaskRunState = ({ taskSlug = '', taskRunId }: SessionMeta) =>
  useAtomValue(taskRunStateFamily(taskRunId ? '' : taskSlug));
