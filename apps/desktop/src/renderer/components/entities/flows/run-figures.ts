import { i18n } from '@velto/shared/i18n/instance';
import type { FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import { formatDollars, formatTime } from '../../../lib/figures.ts';

/** So that a run of two seconds is still seen. */
const LINGER_MS = 60_000;

interface Figures {
  startedAt?: string;
  settledAt?: string;
  tokensUsed?: number;
  costUsd?: number;
}

export const formatStart = ({ startedAt }: { startedAt: string }): string =>
  startedAt ? new Date(startedAt).toLocaleString(i18n.language, { dateStyle: 'medium', timeStyle: 'short' }) : '—';

function formatDuration({ startedAt = '', settledAt }: Figures, now: number): string | undefined {
  const seconds = Math.max(0, Math.round(((settledAt ? Date.parse(settledAt) : now) - Date.parse(startedAt)) / 1000));
  if (Number.isNaN(seconds)) return undefined;
  return seconds < 90 ? formatTime(seconds, 'second') : formatTime(seconds / 60, 'minute');
}

/** Time, tokens and cost of a run or a step, as far as they are known. */
export function formatFigures(figures: Figures, now = Date.now()): string {
  const { tokensUsed, costUsd } = figures;
  const tokens = tokensUsed && `${tokensUsed.toLocaleString(i18n.language)} tok`;
  const cost = costUsd && formatDollars(costUsd, costUsd < 0.01 ? 4 : 2);
  return [formatDuration(figures, now), tokens, cost].filter(Boolean).join(' · ');
}

export const isUnderWay = ({ status }: { status: string }): boolean => status === 'running' || status === 'paused';

/** A run that was cut off has no end, and would seem to last until now. */
export const formatRunFigures = (run: Figures & { status: string }, now?: number): string =>
  formatFigures(isUnderWay(run) || run.settledAt ? run : { ...run, startedAt: '' }, now);

export const countSettled = ({ steps }: FlowRunSnapshotDto): number =>
  steps.filter(({ state }) => state !== 'pending' && state !== 'running').length;

/** The runs that one chat started and that are under way or just over, oldest first. */
export function runsWithPills(runs: FlowRunSnapshotDto[], sessionId: string, now: number): FlowRunSnapshotDto[] {
  const hasLingered = (run: FlowRunSnapshotDto) =>
    !isUnderWay(run) && now - Date.parse(run.settledAt ?? '') >= LINGER_MS;
  return runs
    .filter((run) => run.invokedBy?.kind === 'session' && run.invokedBy.id === sessionId && !hasLingered(run))
    .toSorted((a, b) => a.startedAt.localeCompare(b.startedAt));
}
