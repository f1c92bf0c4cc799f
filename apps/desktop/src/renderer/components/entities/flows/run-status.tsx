/*
 * Shows the state of a flow run, a step or an automation run, as a worded chip or as an icon. Both
 * look the status up in partial tables, so a status that is missing there still gets a fallback.
 */
import type { AutomationRunState } from '@velto/shared/protocol/automations';
import type { FlowRunStatus, FlowStepSnapshotDto } from '@velto/shared/protocol/flows';
import { cn } from '@velto/ui';
import {
  Circle,
  CircleCheck,
  CircleDashed,
  CircleMinus,
  CirclePause,
  CircleX,
  LoaderCircle,
  MessageCircleQuestionMark,
  type LucideIcon,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Info_Badge, type BadgeColor } from '../../info/Info_Badge.tsx';

/**
 * A status without an entry, such as `running`, passes no colour to the badge.
 */
const RUN_STATUS_TONE: Partial<Record<FlowRunStatus, BadgeColor>> = {
  completed: 'success',
  failed: 'destructive',
  paused: 'warning',
  interrupted: 'warning',
};

export function StatusChip({ status }: { status: FlowRunStatus }) {
  const { t } = useTranslation();
  return <Info_Badge color={RUN_STATUS_TONE[status]}>{t(`flows.status.${status}`)}</Info_Badge>;
}

type Status = FlowRunStatus | FlowStepSnapshotDto['state'] | AutomationRunState;

/**
 * The icon and its classes by status. `interrupted` has no entry and gets the faint cross from
 * `RunIcon`.
 */
const GLYPHS: Partial<Record<Status, [LucideIcon, string]>> = {
  pending: [Circle, 'text-faint'],
  running: [LoaderCircle, 'text-accent-ink animate-spin'],
  paused: [CirclePause, 'text-info-ink'],
  completed: [CircleCheck, 'text-success-ink'],
  done: [CircleCheck, 'text-success-ink'],
  failed: [CircleX, 'text-destructive-ink'],
  skipped: [CircleMinus, 'text-faint'],
  waiting: [MessageCircleQuestionMark, 'text-info-ink'],
  forgotten: [CircleDashed, 'text-faint'],
};

/**
 * Only the exceptions: any other status is looked up as `flows.status.` and its own name, so a new
 * one needs a text there or an entry here.
 */
const LABELS: Partial<Record<Status, string>> = {
  done: 'flows.status.completed',
  waiting: 'chat.waitingForYou',
  forgotten: 'automations.runForgotten',
};

/** Of a run or of a step. */
export function RunIcon({ status }: { status: Status }) {
  const { t } = useTranslation();
  const [Glyph, tone] = GLYPHS[status] ?? [CircleX, 'text-faint'];
  return (
    <Glyph
      role="img"
      aria-label={t(LABELS[status] ?? `flows.status.${status}`)}
      className={cn('size-3.5 shrink-0', tone)}
    />
  );
}
