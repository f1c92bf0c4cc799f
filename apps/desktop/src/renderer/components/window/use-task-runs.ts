import { i18n } from '@velto/shared/i18n/instance';
import type { TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { isSameNews, newsOfTaskRun, type TaskRunNews } from '@velto/shared/tasks/run-news';
import { useStore } from 'jotai';
import { useEffect } from 'react';
import { taskRunsAtom } from '../../atoms/board.ts';
import { sessionMetaMapAtom } from '../../atoms/sessions/sessions.ts';
import type { ShowSessionNotification } from '../../hooks/use-notifications.ts';
import { isWindowWorkspace } from '../../lib/connection/window-workspace.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { noteFinishedInBackground } from '../../lib/sessions/session-event-intake.ts';

const NEWS_KEYS: Record<TaskRunNews, string> = {
  completed: 'tasks.nodeStateDone',
  failed: 'tasks.nodeStateFailed',
  stopped: 'tasks.nodeStateCancelled',
  waiting: 'tasks.approvalTitle',
  limit: 'engine.runs.tokenBudget',
};
const CHIPS = { completed: undefined, failed: 'failed', waiting: 'asks', limit: 'asks' } as const;

/** Tells of each run that ends or waits, as long as it goes on without the window's user. */
export function useTaskRunNotices(notify: ShowSessionNotification): void {
  const store = useStore();
  useEffect(() => {
    let known = store.get(taskRunsAtom);
    return store.sub(taskRunsAtom, () => {
      const before = known;
      known = store.get(taskRunsAtom);
      for (const run of Object.values(known)) {
        const { slug, orchestratorSessionId = '', tokensUsed: used, tokenBudget: limit } = run;
        const [news, earlier] = [newsOfTaskRun(run), before[slug]];
        const chat = store.get(sessionMetaMapAtom).get(orchestratorSessionId);
        // What a window finds when it opens is no news.
        if (!news || !chat || !earlier || isSameNews(earlier, run)) continue;
        notify(chat, i18n.t(NEWS_KEYS[news], { used, limit }));
        if (news !== 'stopped') noteFinishedInBackground(store, chat, CHIPS[news]);
      }
    });
  }, [store, notify]);
}

/** Keeps the window told of the runs of tasks: its lists draw what the server says of them, and work out nothing. */
export function useTaskRunSubscription(workspaceId: string): void {
  const store = useStore();
  useEffect(() => {
    const take = (run: TaskRunSnapshotDto) =>
      store.set(taskRunsAtom, (runs) => {
        const { runId = '' } = runs[run.slug] ?? {};
        return runId > run.runId ? runs : { ...runs, [run.slug]: run };
      });
    const readAll = async () => {
      const before = store.get(taskRunsAtom);
      // A server of before has none to tell; after a failure the pushes alone keep the list.
      const runs = await desktopApi()
        .getLatestTaskRuns(workspaceId)
        .catch(() => []);
      // What was pushed meanwhile is newer.
      for (const run of runs) if (store.get(taskRunsAtom)[run.slug] === before[run.slug]) take(run);
    };
    void readAll();
    const stops = [
      desktopApi().onTaskRunUpdated((id, run) => {
        if (id === workspaceId || isWindowWorkspace(id)) take(run);
      }),
      desktopApi().onReconnected(() => void readAll()),
    ];
    return () => {
      stops.forEach((stop) => stop());
      store.set(taskRunsAtom, {});
    };
  }, [store, workspaceId]);
}
