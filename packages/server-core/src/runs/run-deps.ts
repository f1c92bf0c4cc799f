import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { SessionHost } from '@velto/shared/protocol/sessions';
import type { TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { sessionLogger } from '../sessions/runtime-hooks.ts';

export interface RunDeps {
  host: SessionHost;
  workspaceId: string;
  workspaceRoot: string;
  /** By the connection that will read the summary, or the workspace's own. */
  summarize(text: string, llmConnection: string | undefined): Promise<string>;
  /** A task's run, or a step of it, has another state. */
  onTaskRunUpdate?(run: TaskRunSnapshotDto): void;
}

export const DEFAULT_MAX_PARALLEL = 4;

interface WithMode {
  permissionMode?: PermissionMode;
}

/** Never the workspace's default: that may be "ask", and would stall a session that nobody watches. */
export const permissionModeOf = (spec: { defaults?: WithMode }, step: WithMode): PermissionMode =>
  step.permissionMode ?? spec.defaults?.permissionMode ?? 'allow-all';

export const now = (): string => new Date().toISOString();

/** For calls whose failure changes nothing for the run. */
export function inBackground(work: Promise<unknown>): void {
  work.catch((error: unknown) => sessionLogger().warn('A side effect of a run failed:', error));
}
