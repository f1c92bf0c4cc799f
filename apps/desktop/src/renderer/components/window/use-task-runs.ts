import type { TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { useStore } from 'jotai';
import { useEffect } from 'react';
import { taskRunsAtom } from '../../atoms/board.ts';
import { isWindowWorkspace } from '../../lib/connection/window-workspace.ts';
import { desktopApi } from '../../lib/desktop-api.ts';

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
